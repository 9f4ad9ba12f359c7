/*
 * Runs KLRegionData with its fragments, and the pixel conversion and label drawing that it relies
 * on, on regions of a few pixels. The fixture holds a region with a colour and an alpha channel; a
 * test adds further channels before it allocates, then fills fragments or writes pixels directly,
 * and reads the result from the buffers or through getPixels. SumChannel serves as a channel with
 * a simple value whose way through reset, merging and storing can be followed in numbers. Fragment
 * and storePixel coordinates are those of the image, while getPixels and the drawing methods count
 * from the region's corner.
 */
#include "imageio/region/basic_channels.h"
#include "imageio/region/label.h"
#include "imageio/region/pixel_formats.h"
#include "imageio/region/region_data.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstring>

using namespace KUtils;
using testing::ElementsAre;
using testing::FloatEq;

namespace {

// A channel that adds up what samples give it.
struct SumChannel : RegionChannelCallback {
    explicit SumChannel(int alias) : alias(alias) {}
    void clearBuffer(void* elements, int count) override { std::memset(elements, 0, size_t(count) * 4); }
    // Ten times the preset, so that a value tells which preset it was reset to.
    void initValue(void* value, int preset) override { *static_cast<float*>(value) = float(preset) * 10; }
    void copyValue(void* value, const void* source) override { std::memcpy(value, source, 4); }
    // Only red of the weight counts, and nothing is attenuated by what came before, so expected
    // sums stay simple.
    void mergeValue(void* value, const void* other, const Color& w, int, int) override {
        *static_cast<float*>(value) += *static_cast<const float*>(other) * w.r;
    }
    void scaleValue(void* value, const Color& w, int) override { *static_cast<float*>(value) *= w.r; }
    // Dividing by the weight undoes the weighting of the samples. If a test stores weight times
    // tag as the value, the pixel shows the tag of the fragment that was chosen.
    void storePixel(int, int, void* element, Fragment* dominant, Fragment*, float weight,
                    int channel) override {
        if (element && dominant)
            *static_cast<float*>(element) =
                *static_cast<float*>(dominant->getChannelValuePtr(channel)) / weight;
    }
    int getType() override { return channelTypeFloat; }
    int getAlias() override { return alias; }
    const char* getName() override { return "Sum"; }
    AColor getValueColor(const void* value) override {
        return AColor(*static_cast<const float*>(value), 0, 0, 5);
    }
    int alias;
};

struct RegionTest : testing::Test {
    RegionTest() {
        region.addChannel(&rgb);
        region.addChannel(&alpha);
    }
    // The size has to be set first, as allocBuffers takes the pixel count from it. May be called
    // again for another size.
    void allocate(int x0, int y0, int x1, int y1) {
        const int r[] = {x0, y0, x1, y1};
        region.setRegion(r);
        region.allocBuffers();
    }
    // The value is passed as a bare address, so T must be exactly the type that the channel keeps:
    // Color, Vector, float or int.
    template<class T> void set(Fragment* f, int alias, T value) { f->setValue(alias, &value); }
    // getValue leaves its target alone if no value has this alias; the result is then zero.
    template<class T> T get(Fragment* f, int alias) {
        T value{};
        f->getValue(alias, &value);
        return value;
    }

    // The callbacks stand before the region because it only borrows them: members are destroyed in
    // reverse order, so the region goes first. Their channels have indices 0 and 1; what a test
    // adds starts at 2.
    RGBChannelCallback rgb;
    AlphaChannelCallback alpha;
    SumChannel sum{channelUser};
    KLRegionData region;
};

// Two samples, one behind the other, in a region of a single pixel that doesn't start at the
// origin.
TEST_F(RegionTest, SamplesCompositeIntoPixel) {
    allocate(5, 7, 6, 8);
    FragmentList list(&region);
    Fragment* total = list.findOrAdd(FragmentList::total);
    EXPECT_EQ(list.findOrAdd(FragmentList::total), total);
    // Compositing needs a transparent start; a total without transparency would let nothing of the
    // samples through.
    total->reset(presetTransparent);

    Fragment* near = region.newFragment();
    set(near, channelColor, Color(0.2f, 0.1f, 0));
    for (int alias : {channelAlpha, channelTransparency, channelAlphaTransparency})
        set(near, alias, Color(0.5f));
    set(near, channelRenderID, 7);
    Fragment* far = region.newFragment();
    set(far, channelColor, Color(0.4f, 0.8f, 1));
    set(far, channelAlpha, Color::white());
    set(far, channelRenderID, 9);
    // Samples are added from front to back. The near one lets half through, so the colour is {0.2,
    // 0.1, 0} + 0.5 * {0.4, 0.8, 1} = {0.4, 0.5, 0.5} and alpha is 0.5 + 0.5 * 1 = 1. The render
    // ID stays that of the first sample.
    total->add(near, Color::white(), 1);
    total->add(far, Color::white(), 1);
    EXPECT_EQ(get<int>(total, channelRenderID), 7);
    region.storePixel(5, 7, &list);
    region.storePixel(4, 7, &list); // outside: nothing is written

    // 56 bytes of header and 16 for each of the two channels, 12 of them the pixel.
    EXPECT_EQ(region.getBuffer(nullptr, 0), 88);
    uint8_t bytes[4];
    // The corner of the part, the size of the whole region, then the size of the part.
    const int whole[] = {0, 0, 1, 1, 1, 1};
    ASSERT_TRUE(region.getPixels(0, 1, whole, pixelRGBA8, 4, bytes, 0, 0, nullptr));
    EXPECT_THAT(bytes, ElementsAre(102, 128, 128, 255));
}

TEST_F(RegionTest, AlphaSnapsToItsEnds) {
    allocate(0, 0, 1, 1);
    FragmentList list(&region);
    set(list.findOrAdd(0), channelAlpha, Color(0.0000005f, 0.5f, 0.9999995f));
    region.storePixel(0, 0, &list);
    // Compared exactly: what lies half a millionth from 0 or 1 has to become that end itself,
    // while 0.5 stays.
    EXPECT_EQ(*region.getChannel(1)->pixels<Color>(), Color(0, 0.5f, 1));
}

TEST_F(RegionTest, FragmentValuesFollowTheirPresets) {
    region.addChannel(&sum);
    allocate(0, 0, 2, 2);
    Fragment* f = region.newFragment();
    auto value = [&] { return *static_cast<float*>(f->getValuePtr(channelUser)); };
    // The region has three preset blocks, 0 to 2; preset 3 lies beyond them and must still give
    // 30. Starting with 1 and going back to 0 shows that nothing is left over from the preset
    // before.
    for (int preset : {1, 0, 2, 3}) {
        f->reset(preset);
        EXPECT_EQ(value(), preset * 10);
        EXPECT_EQ(get<Color>(f, channelTransparency), Color(preset ? 1.0f : 0.0f));
        EXPECT_EQ(get<int>(f, channelRenderID), -1);
    }
    // Every way to change a value is undone by the next reset, even to the same preset.
    f->reset(presetTransparent);
    // 10 * 0.5 = 5. The reset that follows asks for the preset the fragment already had, so it
    // must not be skipped as needless.
    f->scale(Color(0.5f), mergeSamples);
    EXPECT_EQ(value(), 5);
    f->reset(presetTransparent);
    EXPECT_EQ(value(), 10);

    Fragment* other = region.newFragment();
    other->reset(presetTransparent);
    f->reset(0);
    // f starts at 0 and receives 10 * 0.5.
    f->add(other, Color(0.5f), mergeSamples);
    EXPECT_EQ(value(), 5);
    EXPECT_EQ(get<float>(f, channelCoverage), 0.5f);
    float sample[4];
    f->getSampleValue(sample);
    EXPECT_FLOAT_EQ(sample[3], 5);

    int untouched = 42;
    // None of these aliases has a value here, so the caller's variable must keep what it held.
    for (int alias : {0, 9, 12}) f->getValue(alias, &untouched);
    EXPECT_EQ(untouched, 42);
    // Index 3 is one past the last channel, and no channel has the diffuse alias yet.
    EXPECT_EQ(f->getChannelValuePtr(3), nullptr);
    EXPECT_EQ(f->getValuePtr(channelDiffuse), nullptr);

    // Fragments come back into use, and fit a longer channel list.
    region.resetFragments();
    // After the rewind the pool hands out its fragments in the same order again, so the first one
    // taken is f.
    EXPECT_EQ(region.newFragment(), f);
    SumChannel second(channelDiffuse);
    region.addChannel(&second);
    // Value offsets are as of the last allocBuffers, so a new channel needs this call before
    // fragments can hold its value. f was made for the shorter list, and its reset has to make
    // room for the longer one.
    region.allocBuffers();
    f->reset(2);
    EXPECT_EQ(*static_cast<float*>(f->getValuePtr(channelDiffuse)), 20);
}

// The total and the hidden fragment have the largest weights and the smallest distance, yet
// neither may be chosen. Among the others, tag 3 has more weight (0.6 against 0.3), while tag 4 is
// closer, as depth grows more negative with distance (-3 against -30).
TEST_F(RegionTest, DominantFragmentIsLargestOrClosest) {
    region.addChannel(&sum);
    allocate(0, 0, 1, 1);
    FragmentList list(&region);
    struct {
        int tag;
        float weight, depth, value;
    } fragments[] = {{FragmentList::total, 1, 0, 1},
                     {FragmentList::hidden, 0.9f, 0, 2},
                     {3, 0.6f, -30, 0.6f * 3},
                     {4, 0.3f, -3, 0.3f * 4}};
    for (auto& f : fragments) {
        Fragment* fragment = list.findOrAdd(f.tag);
        set(fragment, channelCoverage, f.weight);
        set(fragment, channelDepth, f.depth);
        set(fragment, channelUser, f.value);
    }
    // The reference stays valid since nothing is allocated between the two calls of storePixel.
    float& pixel = *region.getChannel(2)->pixels<float>();
    region.storePixel(0, 0, &list);
    EXPECT_FLOAT_EQ(pixel, 3);
    region.settings.selectByDepth = 1;
    region.storePixel(0, 0, &list);
    EXPECT_FLOAT_EQ(pixel, 4);
}

// The two samples differ in ID, in normal (dot product 0.6) and in depth (45 apart, with a
// threshold of 10), but not in colour.
TEST_F(RegionTest, SamplesDifferByWhatIsAsked) {
    allocate(0, 0, 1, 1);
    FragmentList a(&region), b(&region);
    set(a.findOrAdd(FragmentList::total), channelRenderID, 1);
    set(a.getFirst(), channelNormal, Vector(0, 0, 1));
    set(a.getFirst(), channelDepth, -5.0f);
    set(b.findOrAdd(FragmentList::total), channelRenderID, 2);
    set(b.getFirst(), channelNormal, Vector(0, 0.8f, 0.6f));
    set(b.getFirst(), channelDepth, -50.0f);
    using S = KLRegionData::Settings;
    // Each check is switched on alone, so one that looks at the wrong value can't hide behind
    // another. With all of them off the samples count as equal, and so does a sample compared with
    // itself.
    for (int S::*check : {&S::checkRenderIDs, &S::checkNormals, &S::checkDepth}) {
        region.settings = {};
        EXPECT_FALSE(region.fragmentsDiffer(&a, &b, 1));
        region.settings.*check = 1;
        EXPECT_TRUE(region.fragmentsDiffer(&a, &b, 1));
        EXPECT_FALSE(region.fragmentsDiffer(&a, &a, 1));
    }
}

// Elements are written as floats; bit_cast puts the bits of an integer into one, and they are
// copied without conversion.
TEST(PixelFormats, ConvertEveryType) {
    struct Case {
        int type;
        std::vector<float> element;
        int format;
        bool bgr;
        std::vector<double> expected;
    };
    const float nan = NAN;
    // Bytes are value * 256, cut off at 255, so 0.999 gives 255; a NaN gives 0. Grey is the mean:
    // 0.25, 0.5 and 0.75 make 0.5, or 32768 in 16 bits. Two-component and vector elements are
    // moved from -1..1 to 0..1, except for the former as grey float. The integer 300 keeps only
    // its low byte in 8 bits, 300 - 256 = 44.
    const Case cases[] = {
        {channelTypeColor, {1, 0.5f, 0}, pixelRGB8, false, {255, 128, 0}},
        {channelTypeColor, {1, 0.5f, 0}, pixelRGB8, true, {0, 128, 255}},
        {channelTypeColor, {-1, 2, nan}, pixelRGBA8, false, {0, 255, 0, 255}},
        {channelTypeColor, {-1, 2, 0.5f}, pixelRGBAFloat, false, {-1, 2, 0.5, 1}},
        {channelTypeColor, {0.25f, 0.5f, 0.75f}, pixelGrey16, false, {32768}},
        {channelTypeFloat, {0.999f}, pixelGrey8, false, {255}},
        {channelTypeFloat, {0.5f}, pixelRGB16, false, {32768, 32768, 32768}},
        {channelTypeFloat2, {0, 0}, pixelRGB8, false, {128, 128, 0}},
        {channelTypeFloat2, {0, 0}, pixelGreyFloat, false, {0}},
        {channelTypeFloat2, {0, 0}, pixelGrey8, false, {128}},
        {channelTypeVector, {0, 0, 1}, pixelRGBFloat, false, {0.5, 0.5, 1}},
        {channelTypeInt, {std::bit_cast<float>(300)}, pixelGrey8, false, {44}},
        {channelTypeInt, {std::bit_cast<float>(300)}, pixelInt, false, {300}},
        {channelTypeInt, {std::bit_cast<float>(1)}, pixelRGB8, false, {128, 0, 0}},
        {channelTypeFloat, {1}, pixelInt, false, {0}}, // no such form
    };
    for (const Case& c : cases) {
        KLRegionData region;
        const int size[] = {0, 0, 1, 1}, rect[] = {0, 0, 1, 1, 1, 1};
        region.setPlainChannels(1);
        // The type must be known before allocBuffers, because it decides how large an element is.
        region.setChannelInfo(0, c.type, -1, "x");
        region.setRegion(size);
        region.allocBuffers();
        std::memcpy(region.getChannel(0)->pixels<float>(), c.element.data(), c.element.size() * 4);
        char out[16] = {};
        EXPECT_TRUE(
            region.getPixels(0, -1, rect, c.format, getPixelFormatSize(c.format), out, c.bgr, 0, nullptr));
        // Bytes a component: 6 / 3 = 2 for pixelRGB16, 12 / 3 = 4 for pixelRGBFloat.
        size_t component = size_t(getPixelFormatSize(c.format)) / c.expected.size();
        bool isFloat = c.format % 100 > 2;
        for (size_t i = 0; i < c.expected.size(); i++) {
            float f;
            std::memcpy(&f, out + i * component, 4 * isFloat);
            uint32_t n = 0;
            // n starts as zero and receives 1, 2 or 4 bytes at its low end, which relies on
            // little-endian order.
            std::memcpy(&n, out + i * component, component);
            EXPECT_EQ(isFloat ? double(f) : double(n), c.expected[i])
                << "type " << c.type << " format " << c.format;
        }
        // A buffer one byte too small is refused.
        EXPECT_FALSE(
            region.getPixels(0, -1, rect, c.format, getPixelFormatSize(c.format) - 1, out, 0, 0, nullptr));
    }
}

TEST_F(RegionTest, ReadersStayInside) {
    allocate(0, 0, 4, 3);
    float out[4 * 3 * 3];
    auto read = [&](std::vector<int> rect) {
        return region.getPixels(0, 1, rect.data(), pixelRGBFloat, sizeof out, out, 0, 0, nullptr);
    };
    // The third and fourth numbers are the size of the region, the last two that of the part. The
    // refused ones have, in turn, a wrong width, a negative corner, a part that leaves at the
    // right (3 + 2 > 4) or at the bottom (2 + 2 > 3), and a negative width.
    EXPECT_TRUE(read({0, 0, 4, 3, 4, 3}));
    for (const auto& rect : std::vector<std::vector<int>>{{0, 0, 5, 3, 4, 3},
                                                          {-1, 0, 4, 3, 1, 1},
                                                          {3, 0, 4, 3, 2, 1},
                                                          {0, 2, 4, 3, 1, 2},
                                                          {0, 0, 4, 3, -1, 1}})
        EXPECT_FALSE(read(rect));
}

TEST_F(RegionTest, FlatFormTravels) {
    region.addChannel(&sum);
    allocate(10, 20, 13, 22);
    // Every pixel gets its own value, with the sign telling the channels apart, so a shifted or
    // swapped channel shows.
    for (int i = 0; i < 6; i++) {
        region.getChannel(0)->pixels<Color>()[i] = Color(float(i));
        region.getChannel(2)->pixels<float>()[i] = float(-i);
    }
    // Without a buffer getBuffer returns the size it needs; with one that is even a byte too small
    // it returns 0.
    std::vector<uint8_t> flat(size_t(region.getBuffer(nullptr, 0)));
    EXPECT_FALSE(region.getBuffer(flat.data(), int(flat.size()) - 1));
    ASSERT_TRUE(region.getBuffer(flat.data(), int(flat.size())));
    EXPECT_EQ(flat[0], 1);
    EXPECT_EQ(flat[3], 0x0F);

    // The receiver has no region yet and one channel more than was sent. It takes size and place
    // from the header, and the extra channel ends up cleared.
    KLRegionData received;
    for (RegionChannelCallback* c : std::initializer_list<RegionChannelCallback*>{&rgb, &alpha, &sum, &sum})
        received.addChannel(c);
    ASSERT_TRUE(received.setBuffer(flat.data(), int(flat.size())));
    int r[8];
    received.getRegion(r);
    EXPECT_THAT(std::vector<int>(r, r + 6), ElementsAre(10, 20, 13, 22, 3, 2));
    EXPECT_EQ(received.getChannel(0)->pixels<Color>()[5], Color(5));
    EXPECT_EQ(received.getChannel(2)->pixels<float>()[5], -5);
    EXPECT_EQ(received.getChannel(3)->pixels<float>()[5], 0);

    // Damaged data changes nothing.
    auto damaged = [&](size_t offset, int value, size_t size) {
        // Cuts the data to size and, unless offset is 0, overwrites four bytes of it.
        std::vector<uint8_t> copy(flat.begin(), flat.begin() + long(size));
        if (offset) std::memcpy(copy.data() + offset, &value, 4);
        return received.setBuffer(copy.data(), int(copy.size()));
    };
    // Byte 44 is x1: 4 bytes of magic, 32 of host name, then x0 and y0.
    EXPECT_FALSE(damaged(44, 5, flat.size()));          // x1 before x0
    EXPECT_FALSE(damaged(44, 1000000, flat.size()));    // more pixels than sent
    EXPECT_FALSE(damaged(44, 0x7fffffff, flat.size())); // more than can be counted
    // Nothing at all, one byte less than a header, an end within the first channel, and an end one
    // byte early.
    for (size_t size : {size_t(0), size_t(55), size_t(58), flat.size() - 1})
        EXPECT_FALSE(damaged(0, 0, size));
    // Old size and pixels must still be there, so the data has to be checked before any of it is
    // taken over.
    received.getRegion(r);
    EXPECT_EQ(r[2], 13);
    EXPECT_EQ(received.getChannel(0)->pixels<Color>()[5], Color(5));
}

TEST_F(RegionTest, BucketShowsWhoRenderedIt) {
    struct : RGBChannelCallback {
        int getAlias() override { return channelDRBucket; }
        const char* getName() override { return "DR"; }
    } label;
    region.addChannel(&label);
    allocate(0, 0, 40, 16);
    std::vector<uint8_t> flat(size_t(region.getBuffer(nullptr, 0)));
    region.getBuffer(flat.data(), int(flat.size()));
    // The host name follows the four bytes of magic; two bytes are the letter and its terminator.
    // setBuffer then labels the bucket with this name.
    std::memcpy(flat.data() + 4, "T", 2);
    ASSERT_TRUE(region.setBuffer(flat.data(), int(flat.size())));
    // Fetched after setBuffer, which may have replaced the buffer.
    const Color* pixels = region.getChannel(2)->pixels<Color>();
    Color background = pixels[0];
    EXPECT_FLOAT_EQ(background.maxComponentValue(), 0.18f);
    // The letter's bar lies in row 2, one blank column from the right edge.
    for (int x = 0; x < 40; x++)
        EXPECT_EQ(pixels[2 * 40 + x], x >= 34 && x < 39 ? Color::white() : background) << x;
}

// Signs without a glyph are spelled with others, accents are dropped, and a letter with no
// likeness becomes a question mark. Bytes that are not valid UTF-8 vanish, even a lead byte at the
// very end.
TEST(Label, SpellsWhatHasNoGlyph) {
    EXPECT_EQ(drawText("© Müller, ½ Café Ж", 1000).cells, drawText("(C) Muller,  1/2  Cafe ?", 1000).cells);
    EXPECT_EQ(drawText("no\xFF UTF-8\xC3", 1000).cells, drawText("no UTF-8", 1000).cells);
}

TEST(Label, Wraps) {
    // Two letters take 11 columns, so the third A of the wrapped text goes to a second line. That
    // line starts 10 rows down, which makes the height 10 + 8 = 18, and row 16 is the left foot of
    // its A.
    TextBitmap line = drawText("Ab", 1000), wrapped = drawText("AAA", 11), none = drawText("", 1000);
    EXPECT_EQ(line.width, 11);
    EXPECT_EQ(line.height, 8);
    EXPECT_EQ(wrapped.width, 11);
    EXPECT_EQ(wrapped.height, 18);
    EXPECT_TRUE(wrapped.isSet(0, 16));
    EXPECT_EQ(none.width, 1);
}

TEST_F(RegionTest, CopiesWhereBothHavePixels) {
    allocate(0, 0, 4, 4);
    KLRegionData bucket;
    bucket.addChannel(&rgb);
    // The bucket is 4 x 2 and sticks out above and to the right; the two share only columns 2 and
    // 3 of row 0.
    const int r[] = {2, -1, 6, 1};
    bucket.setRegion(r);
    bucket.allocBuffers();
    std::fill_n(bucket.getChannel(0)->pixels<Color>(), 8, Color(3));
    region.copyFrom(bucket);
    const float row[] = {1, 2, 3, 4};
    region.copyChannelRect(row, 4, 0, 0, 1, 2, 2); // floats do not fit colours
    const Color colors[] = {Color(5), Color(6), Color(7), Color(8)};
    // Only column 3 lies inside. Source rows are still two elements long, so 5 and 7 arrive, not 5
    // and 6.
    region.copyChannelRect(colors, 12, 0, 3, 2, 2, 2);
    std::vector<float> red;
    for (int i = 0; i < 16; i++) red.push_back(region.getChannel(0)->pixels<Color>()[i].r);
    EXPECT_THAT(red, ElementsAre(0, 0, 3, 3, 0, 0, 0, 0, 0, 0, 0, 5, 0, 0, 0, 7));

    // Clipped to columns 0 and 1 of row 3.
    region.fillRect(-5, 3, 2, 9, Color(9), Color(1), 0, 1);
    const AColor pixels[] = {AColor(1, 1, 1, 0.25f), AColor(2, 2, 2, 0.5f), AColor(3, 3, 3, 1)};
    // The first pixel falls outside, so columns 0 and 1 get 2 and 3. The pattern then blackens
    // columns 0 and 2, but alpha keeps its 0.5 as only the colour channel is overlaid.
    region.setRowPixels(-1, 0, 3, pixels, 0, 1);
    region.overlayPattern(0, 0, 4, 1, KLRegionData::checkeredWithBlack);
    red.clear();
    for (int i : {0, 1, 2, 3, 12, 13, 14}) red.push_back(region.getChannel(0)->pixels<Color>()[i].r);
    EXPECT_THAT(red, ElementsAre(0, 3, 0, 3, 9, 9, 0));
    EXPECT_EQ(region.getChannel(1)->pixels<Color>()[0], Color(0.5f));
}

TEST_F(RegionTest, ChannelAddedLaterGetsPixels) {
    allocate(0, 0, 4, 4);
    region.addChannel(&sum);
    EXPECT_FALSE(region.getChannel(2)->buffer);
    // A smaller size, for which the old buffers would do; the new channel must get one all the
    // same.
    allocate(0, 0, 2, 2);
    EXPECT_TRUE(region.getChannel(2)->buffer);
    EXPECT_EQ(region.findChannelByAlias(channelUser), 2);
    EXPECT_EQ(region.findChannelByName("rgb COLOR"), 0);
    EXPECT_EQ(region.findChannelByAlias(channelZDepth), -1);
    // The name has room for 63 bytes and a terminator. After 62 letters only the first byte of the
    // two-byte letter would fit, so it is left out whole.
    region.setChannelInfo(2, channelTypeFloat, channelUser, (std::string(62, 'x') + "\xC3\x84").c_str());
    EXPECT_EQ(region.getChannel(2)->name, std::string(62, 'x')) << "no half letter";
}

} // namespace
