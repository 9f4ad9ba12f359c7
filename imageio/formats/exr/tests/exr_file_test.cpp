/*
 * Writes images through ExrFile into a test folder and reads them back, partly with the OpenEXR
 * library itself and partly with the program's own loader. The fixture offers seven channels of
 * different types, and fill gives their pixels values that follow from the position, so a shifted
 * or swapped pixel shows up. The tests cover tiles, the whole image cropped to its alpha, and
 * calls that come too early or fail. They also check when the file appears under its name.
 */
#include "imageio/formats/exr/exr_file.h"

#include "imageio/files/tests/file_test.h"
#include "imageio/formats/exr/exr.h"
#include "imageio/region/basic_channels.h"
#include "imageio/region/region_data.h"

#include <ImfBoxAttribute.h>
#include <ImfChannelList.h>
#include <ImfFrameBuffer.h>
#include <ImfInputFile.h>
#include <ImfStringAttribute.h>
#include <ImfTiledInputFile.h>
#include <ImfVecAttribute.h>
#include <gmock/gmock.h>

using namespace KUtils;

namespace {

// Keeps only the pointer to its name, so pass a literal or something else that outlives it.
struct TestChannel : RegionChannelCallback {
    int type, alias;
    const char* name;
    TestChannel(int type, int alias, const char* name) : type(type), alias(alias), name(name) {}
    int getType() override { return type; }
    int getAlias() override { return alias; }
    const char* getName() override { return name; }
};

// Every pixel of every channel tells its place in the image.
void fill(KLRegionData& region, int x0, int y0, int x1, int y1) {
    // Left, top, right and bottom; the last two are just outside. pixel starts at 0 for each
    // channel, so it counts within the region and not within the image.
    const int rectangle[] = {x0, y0, x1, y1};
    region.setRegion(rectangle);
    region.allocBuffers();
    for (int i = 0; i < region.getNumChannels(); i++) {
        KLRegionData::Channel& channel = *region.getChannel(i);
        for (int y = y0, pixel = 0; y < y1; y++)
            for (int x = x0; x < x1; x++, pixel++) switch (channel.type) {
                case channelTypeFloat:
                    channel.pixels<float>()[pixel] = float(x + y);
                    break;
                case channelTypeInt:
                    channel.pixels<int>()[pixel] = x * 100000 + y;
                    break;
                case channelTypeFloat2:
                    channel.pixels<float>()[pixel * 2] = float(x);
                    // The minus sign tells the second component from the first even where x equals
                    // y.
                    channel.pixels<float>()[pixel * 2 + 1] = float(-y);
                    break;
                default:
                    // Channel 1 is the alpha of the fixture. Its third component is 0, so the mean
                    // of the three is (x + y) / 3.
                    channel.pixels<Color>()[pixel] = Color(float(x), float(y), i == 1 ? 0 : 0.5f);
                }
    }
}

// The list and the region work with pointers to the channel members, which live as long as the
// fixture.
class ExrOutput : public FileTest {
protected:
    ExrOutput() {
        // The order counts: the tests take channel 0 for colour and channel 1 for alpha, and so
        // does fill.
        for (RegionChannelCallback* channel : std::initializer_list<RegionChannelCallback*>{
                 &color, &alpha, &depth, &velocity, &id, &normal, &light})
            list.append(channel);
        region.setChannels(list);
    }

    std::string name = path("a.exr");
    RGBChannelCallback color;
    AlphaChannelCallback alpha;
    TestChannel depth{channelTypeFloat, channelZDepth, "Depth"},
        velocity{channelTypeFloat2, channelVelocity, "Velocity"}, id{channelTypeInt, channelNodeID, "Node"},
        normal{channelTypeVector, channelNormals, "Normals"}, light{channelTypeColor, channelUser, "Light"};
    Table<RegionChannelCallback*> list;
    KLRegionData region;
};

// A channel list is sorted by name, so the expected names stand in alphabetical order and not in
// that of the fixture.
std::vector<std::string> channelNames(const Imf::Header& header) {
    std::vector<std::string> names;
    for (auto i = header.channels().begin(); i != header.channels().end(); ++i) names.push_back(i.name());
    return names;
}

std::string textOf(const ErrorCode& error) {
    char text[1024];
    error.getErrorString(text, sizeof text);
    return text;
}

} // namespace

TEST_F(ExrOutput, BucketsBecomeTiles) {
    ExrFile file(true);
    file.Create(name.c_str());
    file.WriteHeader(32);
    file.WTResolution(50, 40, 1);
    file.WTTileInfo(16, 16, 0);
    // The part is 40 wide and 30 high, so it ends before x = 48 and y = 34.
    const int part[] = {1, 8, 4, 40, 30}; // of the image, from (8, 4) on
    file.WTRenderRegion(part);
    ASSERT_FALSE(file.WTChannelInfo(&list).error());
    ASSERT_FALSE(file.WTExtraAttributes("n = 5").error());
    // Three columns and two rows of buckets. The grid starts at the corner of the part, so the
    // last column is 8 wide and the last row 14 high.
    for (int y = 4; y < 34; y += 16)
        for (int x = 8; x < 48; x += 16) {
            fill(region, x, y, std::min(x + 16, 48), std::min(y + 16, 34));
            ASSERT_FALSE(file.WTRegion(&region, 0, 0, 0).error());
        }
    // One pixel to the right of the grid: the message has to name both this region and the tile
    // that was expected.
    fill(region, 9, 4, 25, 20);
    EXPECT_THAT(
        textOf(file.WTRegion(&region, 0, 0, 0)),
        testing::HasSubstr("Region data ((9, 4)-(25, 20)) and tile size ((8, 4)-(24, 20)) do not match"));
    EXPECT_FALSE(std::filesystem::exists(name));
    ASSERT_FALSE(file.Close().error());

    Imf::TiledInputFile back(name.c_str());
    EXPECT_TRUE(back.isComplete());
    EXPECT_THAT(channelNames(back.header()),
                testing::ElementsAre("A", "B", "G", "Light.B", "Light.G", "Light.R", "Node", "Normals.X",
                                     "Normals.Y", "Normals.Z", "R", "Velocity.X", "Velocity.Y", "Z"));
    std::vector<float> z(40 * 30), y(40 * 30), a(40 * 30);
    std::vector<unsigned> node(40 * 30);
    Imf::FrameBuffer frame;
    // Slice::Make takes the window's corner into account, so element 0 of each vector is pixel (8,
    // 4).
    const Imath::Box2i& window = back.header().dataWindow();
    frame.insert("Z", Imf::Slice::Make(Imf::FLOAT, z.data(), window));
    frame.insert("Velocity.Y", Imf::Slice::Make(Imf::FLOAT, y.data(), window));
    frame.insert("A", Imf::Slice::Make(Imf::FLOAT, a.data(), window));
    frame.insert("Node", Imf::Slice::Make(Imf::UINT, node.data(), window));
    back.setFrameBuffer(frame);
    back.readTiles(0, 2, 0, 1);
    // Row 33 - 4 = 29 and column 39 = 47 - 8. The pixel's depth is 47 + 33 = 80 and its id 47 *
    // 100000 + 33.
    const size_t last = 29 * 40 + 39; // (47, 33)
    EXPECT_EQ(z[last], 80);
    EXPECT_EQ(y[last], -33);
    // Alpha was filled with (47, 33, 0), and the file holds the mean of the three in its single
    // channel.
    EXPECT_NEAR(a[last], 80 / 3.0f, 1e-4f);
    EXPECT_EQ(node[last], 4700033u);
}

TEST_F(ExrOutput, TheWholeImageCroppedToItsAlpha) {
    fill(region, 0, 0, 64, 32);
    // Only rows 5 to 8 and columns 10 to 19 get an alpha, which makes a crop of 10 x 4 pixels at
    // (10, 5).
    std::fill_n(region.getChannel(1)->pixels<Color>(), 64 * 32, Color());
    for (int y = 5; y < 9; y++)
        std::fill_n(region.getChannel(1)->pixels<Color>() + y * 64 + 10, 10, Color(1.0f));
    // The first pixel of the crop. Its red of 2 shows that values above 1 survive, and halves hold
    // all three numbers exactly.
    region.getChannel(0)->pixels<Color>()[5 * 64 + 10] = Color(2, 0.5f, 0.25f);

    ExrFile file(false);
    file.setCropToAlpha(true);
    file.Create(name.c_str());
    file.WriteHeader(16);
    file.WTResolution(64, 32, 1);
    ASSERT_FALSE(file.WTChannelInfo(&list).error());
    // One text, one box of four ints and one pair that has to become floats because of the 0.5.
    file.WTExtraAttributes("n='a'; b=(1,2,3,4); m=(1,0.5)");
    KLRegionData bucket;
    // Without tiles, a region that does not cover the whole image is passed over without an error,
    // and no file appears.
    fill(bucket, 0, 0, 16, 16);
    EXPECT_FALSE(file.WTRegion(&bucket, 0, 0, 0).error()); // ignored
    EXPECT_FALSE(std::filesystem::exists(name));
    ASSERT_FALSE(file.WTRegion(&region, 0, 0, 0).error());
    ASSERT_FALSE(file.Close().error());

    IMGINFO info;
    ASSERT_FALSE(LoadImageHeader(name.c_str(), &info).error());
    EXPECT_EQ(info.width, 10);
    EXPECT_EQ(info.height, 4);
    EXPECT_EQ(info.dataX, 10);
    EXPECT_EQ(info.dataY, 5);
    EXPECT_EQ(info.displayWidth, 64);
    EXPECT_EQ(info.displayHeight, 32);
    EXPECT_EQ(info.bitsPerPixel, 16);
    LoadedImage image;
    ASSERT_FALSE(LoadImageBuffer(name.c_str(), &image, nullptr).error());
    EXPECT_EQ(image.at(0, 0), AColor(2, 0.5f, 0.25f, 1));
    // Pixel (9, 3) of the crop is (19, 8) of the image, and fill wrote x and y as red and green.
    EXPECT_EQ(image.at(9, 3), AColor(19, 8, 0.5f, 1));
    const Imf::InputFile back(name.c_str());
    EXPECT_EQ(back.header().typedAttribute<Imf::StringAttribute>("n").value(), "a");
    EXPECT_EQ(back.header().typedAttribute<Imf::Box2iAttribute>("b").value(), Imath::Box2i({1, 2}, {3, 4}));
    EXPECT_EQ(back.header().typedAttribute<Imf::V2fAttribute>("m").value(), Imath::V2f(1, 0.5f));

    // Nothing visible at all: the whole image. Two depths keep their names.
    TestChannel second(channelTypeFloat, channelZDepth, "Second depth");
    list.append(&second);
    region.setChannels(list);
    fill(region, 0, 0, 64, 32);
    // With an alpha of 0 everywhere there is no rectangle to crop to, so the data window has to
    // equal the display window.
    std::fill_n(region.getChannel(1)->pixels<Color>(), 64 * 32, Color());
    // The same object writes a second file after Close(), with the name, size and crop setting it
    // already has.
    ASSERT_FALSE(file.WTChannelInfo(&list).error());
    ASSERT_FALSE(file.WTRegion(&region, 0, 0, 0).error());
    // Opened without another Close(): the whole image is written and in its place as soon as
    // WTRegion returns.
    const Imf::InputFile whole(name.c_str());
    EXPECT_EQ(whole.header().dataWindow(), whole.header().displayWindow());
    EXPECT_THAT(channelNames(whole.header()), testing::IsSupersetOf({"Depth", "Second depth"}));
}

TEST_F(ExrOutput, WrongOrderAndFailuresKeepTheOldFile) {
    // These three bytes stand for the old file and have to be there unchanged at the end.
    writeBytes(name, {1, 2, 3});
    fill(region, 0, 0, 16, 16);
    ExrFile file(true);
    file.Create(name.c_str());
    // The channels need the resolution first, and the camera needs the channels; each early call
    // has its own code.
    EXPECT_EQ(file.WTChannelInfo(&list).getErrorCode(), -2);
    EXPECT_EQ(file.WTCameraInfo({}).getErrorCode(), -3);
    EXPECT_THAT(textOf(file.WTRegion(&region, 0, 0, 0)), testing::HasSubstr("Header not created yet"));
    file.WTResolution(16, 16, 1);
    // The variable size is accepted here. It is reported only by the first region, because that is
    // when the file is created.
    file.WTTileInfo(16, 16, 1);
    // The cast picks one of the two overloads, as a bare nullptr would fit both.
    EXPECT_EQ(file.WTChannelInfo(static_cast<Table<RegionChannelCallback*>*>(nullptr)).getErrorCode(), -1);
    EXPECT_FALSE(file.WTChannelInfo(&list).error());
    const std::string text = textOf(file.WTRegion(&region, 0, 0, 0));
    EXPECT_THAT(text, testing::HasSubstr("Error creating OpenExr file"));
    EXPECT_THAT(text, testing::HasSubstr("Tiled OpenExr does not support variable bucket size"));
    // The failure was already told by WTRegion, so Close() does not report it again.
    EXPECT_FALSE(file.Close().error());
    EXPECT_EQ(file.Open(name.c_str()).getErrorCode(), -1);
    EXPECT_EQ(readBytes(name), Bytes({1, 2, 3}));

    // A folder that does not exist goes unnoticed until the first region too, so Create and
    // WTChannelInfo still succeed.
    ExrFile nowhere(false);
    nowhere.Create(path("no/such/folder.exr").c_str());
    nowhere.WTResolution(16, 16, 1);
    EXPECT_FALSE(nowhere.WTChannelInfo(&list).error());
    EXPECT_THAT(textOf(nowhere.WTRegion(&region, 0, 0, 0)),
                testing::HasSubstr("Error creating OpenExr file"));
}
