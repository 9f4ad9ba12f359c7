// Textures that are read piece by piece from render image files, as the manager hands them out.

#include "bitmaps/manager/bitmap_manager.h"
#include "imageio/files/tests/file_test.h"
#include "imageio/klimg/ri_file.h"
#include "sdk/progress/simplified_progress.h"
#include "sdk/threads/thread_manager.h"

#include <kelo/resource.h>

#include <gmock/gmock.h>

#include <chrono>
#include <unistd.h>

using namespace KUtils;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

struct Messages : SimplifiedProgressCallback {
    void WriteLine(const char* line) override { text += std::string(line) + "\n"; }
    std::string text;
};

// Tests read images through load(), which holds one handle at a time, so a buffer from it must not
// be used after the next call.
class KLImgTexture : public FileTest {
protected:
    // The manager goes first, as its buffers still need the resources, and the threads last, as
    // the resources were given them.
    ~KLImgTexture() override {
        deleteDefaultBmpManager(manager);
        deleteDefaultResourceManager(resources);
        deleteDefaultThreadManager(threads);
    }
    void SetUp() override { resources->init(2, 1 << 20, nullptr, threads); }

    // Column 0 has this value, the others are black.
    void writeImage(float value, int width = 200, int height = 100) {
        PixelSource pixels(width, height, [&](int x, int) {
            const float v = x == 0 ? value : 0;
            return AColor(v, v, v, 1);
        });
        ASSERT_FALSE(SaveImageFile(path("a.png").c_str(), &pixels, 0, -1, -1).error());
    }
    BmpFloatBuf* load(const std::string& name, int bufferKind = bufferTileCache, int colorSpace = 0) {
        BitmapLoadParams params;
        params.fileName = name.c_str();
        params.bufferKind = bufferKind;
        params.colorSpace = colorSpace;
        // Drops the last user, so the manager unloads the image and a second load of the same name
        // looks at the files again.
        if (handle) manager->releaseBitmapHandle(handle);
        handle = manager->getBitmapHandle(&params);
        messages.text.clear();
        manager->loadBitmap(handle, resources, threads, &messages);
        return manager->getBitmapBuffer(handle);
    }
    // In a folder that nobody may write to.
    BmpFloatBuf* loadWriteProtected(const std::string& name, int colorSpace) {
        // Permissions don't stop root, so the test gives up root's rights for the load. It can
        // take them back afterwards, because seteuid leaves the saved user id alone.
        fs::permissions(path(""), fs::perms(0555));
        const bool root = geteuid() == 0; // who may write everywhere
        EXPECT_TRUE(!root || !seteuid(65534));
        BmpFloatBuf* buffer = load(name, bufferTileCache, colorSpace);
        EXPECT_TRUE(!root || !seteuid(0));
        fs::permissions(path(""), fs::perms(0755));
        return buffer;
    }

    Messages messages;
    ThreadManager* threads = newDefaultThreadManager();
    ResourceManager* resources = newDefaultResourceManager();
    BmpManager* manager = newDefaultBmpManager();
    BitmapHandle* handle = nullptr;
};

int countFiles(const std::string& folder) {
    return int(std::distance(fs::directory_iterator(folder), fs::directory_iterator()));
}

} // namespace

TEST_F(KLImgTexture, IsConvertedOnceWithAllItsLevels) {
    writeImage(1);
    BmpFloatBuf* buffer = load(path("a.png"));
    ASSERT_TRUE(buffer);
    EXPECT_TRUE(buffer->isLoadedOnDemand());
    // Both sizes in one number: 200 * 1000 + 100.
    EXPECT_EQ(buffer->getWidth() * 1000 + buffer->getHeight(), 200100);

    RIFile file;
    ASSERT_FALSE(file.Open(path("a.png.klimg").c_str()).error());
    ASSERT_EQ(file.ReadInfoTags(), 0);
    int tags = 0, bytes = 0;
    std::string sizes;
    for (int i = -1; (i = file.findNextRegionTag(i)) >= 0;) {
        const KLImgTagHeader& tag = file.getTagInfo(i)->tag;
        if (tag.p[6] == 0) continue;
        tags++;
        bytes += tag.size;
        if (tag.p[0] == 126) sizes += std::to_string(tag.p[3]) + "x" + std::to_string(tag.p[4]) + " ";
    }
    EXPECT_EQ(tags, 14);
    EXPECT_LT(bytes, 161456 / 10) << "packed";
    // Each side is halved and rounded up, as 25 to 13 and 13 to 7. Seven levels of type 126 among
    // 14 tags leave seven tags of another type.
    EXPECT_EQ(sizes, "100x50 50x25 25x13 13x7 7x4 4x2 2x1 ");

    // The middle of the last of 13 columns, with a filter about as large as one pixel of the 13x7
    // level (1/13 = 0.077, 1/7 = 0.143). Column 0 is white, so any wrapping would brighten it.
    const float uv[] = {12.5f / 13, 0.5f}, size[] = {0.08f, 0.16f};
    const AColor edge = buffer->getFilteredColor(uv, size, tileNone);
    EXPECT_NEAR(edge.color.r, 0, 1e-6) << "nothing comes from the other edge";
    EXPECT_NEAR(edge.alpha, 1, 1e-6);

    const auto written = fs::last_write_time(path("a.png.klimg"));
    load(path("a.png"));
    EXPECT_EQ(fs::last_write_time(path("a.png.klimg")), written);
    writeImage(0.5f);
    // The image is now older than its copy, so a mere test for a newer image would miss the
    // change. 0.5 is stored in 8 bits as 128 / 255 = 0.50196.
    fs::last_write_time(path("a.png"), written - std::chrono::hours(1));
    const float first[] = {0, 0.5f};
    EXPECT_NEAR(load(path("a.png"))->getNearestColor(first, tileNone).color.r, 0.50196f, 1e-5)
        << "an older file, as an archive leaves it, has taken its place";
    EXPECT_EQ(countFiles(path("")), 2);
}

TEST_F(KLImgTexture, LooksUpColours) {
    // Red tells the column and green the row, so a colour times 255 says which pixel it came from,
    // and 0.1 is a tenth of a pixel.
    PixelSource pixels(300, 200, [](int x, int y) { return AColor(x / 255.0f, y / 255.0f, 0, 0.5f); });
    ASSERT_FALSE(SaveImageFile(path("a.exr").c_str(), &pixels, 0, 1, -1).error());
    BmpFloatBuf* buffer = load(path("a.exr"));
    // x = 130 is the border of pixels 129 and 130: the nearest is 130, the blend 129.5. x = 450
    // lies outside unless u repeats, when it becomes 450 - 300 = 150. With tileBoth, x = 0 blends
    // columns 299 and 0 into 149.5.
    struct {
        float x, y; // from the top left, in pixels
        int tiling;
        float nearestX, x2, y2; // -1: transparent
    } cases[] = {
        {0.5f, 0.5f, tileNone, 0, 0, 0},        {130, 150.5f, tileNone, 130, 129.5f, 150},
        {300, 100.5f, tileNone, 299, 299, 100}, {0, 0, tileNone, 0, 0, 0},
        {450, 100.5f, tileNone, -1, -1, -1},    {450, 100.5f, tileU, 150, 149.5f, 100},
        {450, 100.5f, tileV, -1, -1, -1},       {0, 200.5f, tileBoth, 0, 149.5f, 0},
    };
    for (const auto& c : cases) {
        const float uv[] = {c.x / 300, 1 - c.y / 200};
        const AColor nearest = buffer->getNearestColor(uv, c.tiling),
                     between = buffer->getInterpolatedColor(uv, c.tiling);
        EXPECT_NEAR(nearest.color.r * 255, std::max(c.nearestX, 0.0f), 0.1) << c.x << " " << c.tiling;
        EXPECT_NEAR(between.color.r * 255, std::max(c.x2, 0.0f), 0.1) << c.x << " " << c.tiling;
        EXPECT_NEAR(between.color.g * 255, std::max(c.y2, 0.0f), 0.1) << c.x << " " << c.tiling;
        EXPECT_EQ(between.alpha, c.x2 < 0 ? 0 : 0.5f);
    }
    const AColor pixel = buffer->getPixel(130, 150);
    EXPECT_NEAR(pixel.color.r * 255, 130, 0.1);
    EXPECT_NEAR(pixel.color.g * 255, 150, 0.1);
}

TEST_F(KLImgTexture, FallsBackToMemoryWhereNothingCanBeWritten) {
    writeImage(1);
    BmpFloatBuf* buffer = loadWriteProtected(path("a.png"), 0);
    ASSERT_TRUE(buffer);
    EXPECT_FALSE(buffer->isLoadedOnDemand());
    EXPECT_THAT(messages.text, HasSubstr("Cannot write"));
    EXPECT_EQ(countFiles(path("")), 1);

    ASSERT_TRUE(load(path("a.png")));
    constexpr int sRGB = 2;
    buffer = loadWriteProtected(path("a.png.klimg"), sRGB);
    ASSERT_TRUE(buffer);
    const float left[] = {0.5f / 200, 0.5f}, all[] = {1, 1};
    // The filter spans the whole image, of which column 0 is 1 in 200, so the result is small;
    // without levels the white pixel itself could show.
    EXPECT_LT(buffer->getFilteredColor(left, all, tileNone).color.r, 0.1f) << "the levels that it has";
}

TEST_F(KLImgTexture, LeavesNothingBehindWhenItIsCancelledOrBroken) {
    writeImage(1, 200, 2000);
    for (int rows : {10, 1990, 2005}) { // the last one while the levels are made
        struct : Messages {
            // Says no rows + 1 times, then yes: with left = 10 the twelfth call is the first to
            // abort.
            int GetAbort() override { return left-- < 0; }
            int left;
        } canceller;
        canceller.left = rows;
        BitmapLoadParams params;
        params.fileName = "";
        const std::string name = path("a.png");
        params.fileName = name.c_str();
        params.bufferKind = bufferTileCache;
        BitmapHandle* cancelled = manager->getBitmapHandle(&params);
        EXPECT_FALSE(manager->loadBitmap(cancelled, resources, threads, &canceller).error());
        EXPECT_EQ(manager->getBitmapBuffer(cancelled), nullptr) << rows;
        EXPECT_EQ(canceller.text, "");
        EXPECT_EQ(countFiles(path("")), 1);
        // Unloads the handle. The next round gets the same one from the map, and loadBitmap would
        // return at once if the attempt still counted.
        manager->releaseBitmapHandle(cancelled);
    }
    Bytes bytes = readBytes(path("a.png"));
    bytes.resize(bytes.size() / 2);
    writeBytes(path("a.png"), bytes);
    load(path("a.png"));
    EXPECT_THAT(messages.text, HasSubstr("failed to load"));
    EXPECT_EQ(countFiles(path("")), 1);
}

TEST_F(KLImgTexture, ReadsRendersWhoseBucketsLieAnyhow) {
    // Buckets of 40 x 30 that begin at (10, 5), without alpha; bad tags among them.
    {
        RIFile file;
        ASSERT_FALSE(file.Create(path("r.klimg").c_str()).error());
        file.WriteHeader(0);
        file.WTResolution(100, 80, 1);
        // Columns start at 10, 50 and 90, rows at 5, 35 and 65; the last ones are cut to 10 wide
        // and 15 high. Each pixel holds its own x and y, and 1 as blue.
        for (int y = 5; y < 80; y += 30)
            for (int x = 10; x < 100; x += 40) {
                const int w = std::min(40, 100 - x), h = std::min(30, 80 - y);
                std::vector<float> pixels;
                for (int i = 0; i < w * h; i++)
                    pixels.insert(pixels.end(), {float(x + i % w), float(y + i / w), 1});
                EXPECT_FALSE(file.WT3Float(pixels.data(), 126, x, y, w, h, 0, 0, 0).error());
            }
        // The tags below lie right of the image, left of it, have no height, or are of a type
        // other than 126. Their 9s must not show up in a lookup.
        const float one[3] = {9, 9, 9};
        file.WT3Float(one, 126, 200, 0, 1, 1, 0, 0, 0);
        file.WT3Float(one, 126, -1, 0, 1, 1, 0, 0, 0);
        file.WT3Float(one, 126, 0, 0, 1, 0, 0, 0, 0);
        file.WT3Float(one, 17, 0, 0, 1, 1, 0, 0, 0);
        ASSERT_FALSE(file.Close().error());
    }
    BmpFloatBuf* buffer = load(path("r.klimg"));
    EXPECT_THAT(messages.text, HasSubstr("No alpha information in file"));
    for (int y = 0; y < 80; y += 3)
        for (int x = 0; x < 100; x++) {
            const float uv[] = {(x + 0.5f) / 100, 1 - (y + 0.5f) / 80};
            // Left of and above the first bucket nothing was written: black, but with the alpha 1
            // that a file without alpha gets.
            const AColor expected = x < 10 || y < 5 ? AColor(0, 0, 0, 1) : AColor(float(x), float(y), 1, 1);
            ASSERT_EQ(buffer->getNearestColor(uv, tileNone), expected) << x << ", " << y;
        }
    const float uv[] = {0.5f, 0.5f}, all[] = {1, 1};
    // Blue is 1 in the buckets only, which cover 90 of 100 columns and 75 of 80 rows.
    EXPECT_NEAR(buffer->getFilteredColor(uv, all, tileBoth).color.b, 0.9 * 0.9375, 1e-4)
        << "the levels were added";
    // The first load has added its levels to this file, and a second one must not add more.
    const auto size = fs::file_size(path("r.klimg"));
    load(path("r.klimg"));
    EXPECT_EQ(fs::file_size(path("r.klimg")), size);

    writeImage(1);
    // Written after a.png, so it counts as newer and is taken despite its other size.
    fs::copy_file(path("r.klimg"), path("a.png.klimg"));
    EXPECT_EQ(load(path("a.png"))->getWidth(), 100) << "it may be a copy that another program has made";
    fs::last_write_time(path("a.png.klimg"), fs::last_write_time(path("a.png")) - std::chrono::hours(1));
    EXPECT_EQ(load(path("a.png"))->getWidth(), 200);
    {
        RIFile begun;
        ASSERT_FALSE(begun.Create(path("a.png.klimg").c_str()).error());
        begun.WriteHeader(0);
        begun.WTResolution(100, 80, 1);
        const float pixel[3] = {};
        // One pixel of 100 x 80, so the file closes properly but lacks nearly all of its image.
        begun.WT3Float(pixel, 126, 0, 0, 1, 1, 0, 0, 0);
        ASSERT_FALSE(begun.Close().error());
    }
    EXPECT_EQ(load(path("a.png"))->getWidth(), 200) << "the other program may have ended amid its work";

    const Bytes whole = readBytes(path("r.klimg"));
    // Any result will do for a file cut short, even null, as long as the lookup comes back.
    for (size_t length : {size_t(0), size_t(50), size_t(100), whole.size() / 2, whole.size() - 10}) {
        writeBytes(path("r.klimg"), Bytes(whole.begin(), whole.begin() + std::ptrdiff_t(length)));
        buffer = load(path("r.klimg"));
        if (buffer) buffer->getFilteredColor(uv, all, tileBoth);
    }
}
