/*
 * Tests texture buffers that read tiles of a file when somebody looks at them, next to files that
 * are read whole. Test images carry their own coordinates and level as colours, so a lookup
 * reveals where its pixel came from. The usual path is to write a file, create the buffer that
 * suits it, load it, call initFiltering and then look colours up, while the resource manager's
 * memory use shows which tiles are held. Further tests cover many threads under a small memory
 * limit, a file that is cut short and an image with a crop window.
 */
#include "bitmaps/buffers/tests/tiled_files.h"

#include "bitmaps/buffers/buffer_kinds.h"
#include "bitmaps/buffers/klimg_buffer.h"
#include "imageio/files/tests/file_test.h"
#include "platform/environment.h"
#include "sdk/threads/thread_manager.h"

#include <kelo/resource.h>

#include <ImfRgbaFile.h>

#include <thread>

using namespace KUtils;
namespace fs = std::filesystem;

namespace {

class TiledTexture : public FileTest {
protected:
    // The buffer was created with both managers, so it goes before them.
    ~TiledTexture() override {
        buffer.reset();
        deleteDefaultResourceManager(resources);
        deleteDefaultThreadManager(threads);
    }
    // The kind of buffer depends on the file, so the file must exist before this call. A failed
    // ASSERT leaves only this method, not the test.
    void load(const std::string& name, bool filtered = true) {
        buffer = createTextureBuffer(resources, threads, path(name).c_str());
        ASSERT_FALSE(buffer->load(path(name).c_str(), nullptr, nullptr, nullptr, 1).error());
        if (filtered) buffer->initFiltering(1);
    }

    ThreadManager* threads = newDefaultThreadManager();
    ResourceManager* resources = newDefaultResourceManager();
    std::unique_ptr<MipMapBmpFloatBuf> buffer;
};

// Tells its place and its level.
AColor getPlace(int x, int y, int level) {
    // The numbers survive 8 bits a channel: x and y are whole steps of 1/255, and level / 15 is
    // level * 17 / 255. Places repeat every 256 pixels, so x = 500 is stored as 244.
    return AColor(float(x % 256) / 255, float(y % 256) / 255, float(level) / 15, 1);
}

// Rounding removes the small error of half floats. Expected values go through getPlace as well, so
// that both sides wrap at 256.
struct Place {
    int x, y, level;
    explicit Place(const AColor& c)
        : x(int(std::lround(c.color.r * 255))),
          y(int(std::lround(c.color.g * 255))),
          level(int(std::lround(c.color.b * 15))) {}
    auto operator<=>(const Place&) const = default;
};

} // namespace

TEST_F(TiledTexture, SuitsTheFile) {
    PixelSource pixels(4, 4);
    for (const char* name : {"a.png", "a.exr", "a.tif", "a.hdr", "a.sgi"})
        ASSERT_FALSE(SaveImageFile(path(name).c_str(), &pixels, 0, -1, -1).error());
    convert("a.png -depth 16 -define png:bit-depth=16 deep.png");
    convert("a.png -depth 16 -define tiff:bits-per-sample=16 deep.tif");
    writeTiledTIFF(path("tiled3.tif"), 64, 64, 3, getPlace);
    writeTiledTIFF(path("tiled4.tif"), 64, 64, 4, getPlace);
    writeTiledEXR(path("half.exr"), 64, 64, getPlace);
    // The same extension gives different kinds by bit depth and by tiling. The last file is not
    // written here: a missing one still gets a kind.
    const std::pair<const char*, int> kinds[] = {
        {"a.png", kindRGB32},      {"deep.png", kindRGB64},   {"a.tif", kindRGB32},
        {"deep.tif", kindRGB64},   {"a.hdr", kindRGBE32},     {"a.sgi", kindRGB32},
        {"a.exr", kindEXR},        {"half.exr", kindHalfEXR}, {"tiled3.tif", kindTIF24},
        {"tiled4.tif", kindTIF32}, {"none.png", kindRGB32}};
    for (const auto& [name, kind] : kinds) EXPECT_EQ(getTextureBufferKind(path(name).c_str()), kind) << name;
    platform::setEnvironment("KELO_TEXTURES_LOAD_16BIT_AS_8BIT", "1");
    // The variable takes effect although the same files were asked about before, so the answer
    // isn't kept from the first call.
    for (const char* name : {"deep.png", "deep.tif"})
        EXPECT_EQ(getTextureBufferKind(path(name).c_str()), kindRGB32);
    platform::setEnvironment("KELO_TEXTURES_LOAD_16BIT_AS_8BIT", nullptr);
}

TEST_F(TiledTexture, ReadsWhatIsLookedAt) {
    resources->init(9, 0, nullptr, threads);
    writeTiledEXR(path("down.exr"), 1000, 600, getPlace);
    writeTiledEXR(path("up.exr"), 1000, 600, getPlace, Imf::ROUND_UP);
    writeTiledTIFF(path("a.tif"), 1000, 600, 3, getPlace);
    const std::tuple<const char*, int, int> files[] = {
        {"down.exr", 10, 8}, {"up.exr", 11, 8}, {"a.tif", 10, 3}};
    for (const auto& [name, levels, pixelSize] : files) {
        const int64_t before = resources->getMemUsage();
        load(name, false);
        // The centre of the pixel (500, 100), with v turned round as row 0 is at the top.
        const float uv[] = {500.5f / 1000, 1 - 100.5f / 600};
        EXPECT_EQ(buffer->getNearestColor(uv, 0), AColor()) << "not prepared yet";
        buffer->initFiltering(1);
        EXPECT_TRUE(buffer->isLoadedOnDemand());
        EXPECT_EQ(buffer->getNumLevels(), levels) << name;
        // Neither loading nor preparing takes memory from the manager; the first lookup does.
        EXPECT_EQ(resources->getMemUsage(), before);
        EXPECT_EQ(Place(buffer->getNearestColor(uv, 0)), Place(getPlace(500, 100, 0)));
        // 1000 x 600 pixels need 16 x 10 tiles of 64, each with 32 bytes of bookkeeping, and the
        // pixels of the one tile that was read.
        EXPECT_EQ(resources->getMemUsage(), before + 16 * 10 * 32 + 64 * 64 * pixelSize) << "one tile";
        for (int level = 0; level < levels; level++)
            for (int y = 0; y < buffer->getLevelHeights()[level]; y += 17)
                for (int x = 0; x < buffer->getLevelWidths()[level]; x += 13)
                    ASSERT_EQ(Place(buffer->getLevelPixel(x, y, level)), Place(getPlace(x, y, level)))
                        << x << " " << y << " " << level;
        EXPECT_EQ(buffer->getLevelPixel(0, 0, levels), AColor());
        // A side of 4 * sqrt(2) pixels falls exactly on level 2, so no other level is mixed in and
        // the blue channel still names it.
        const float coarse[] = {4.0f / 1000 * 1.41421f, 4.0f / 600 * 1.41421f}; // level 2
        EXPECT_EQ(Place(buffer->getFilteredColor(uv, coarse, 0)).level, 2);
        buffer->freeMem();
        EXPECT_EQ(resources->getMemUsage(), before) << "nothing is left behind";
        EXPECT_EQ(buffer->getNearestColor(uv, 0), AColor());
    }
}

TEST_F(TiledTexture, AnswersTheSameUnderPressure) {
    writeTiledEXR(path("a.exr"), 512, 512, getPlace);
    writeTiledTIFF(path("a.tif"), 512, 512, 3, getPlace);
    PixelSource pixels(512, 512, [](int x, int y) { return getPlace(x, y, 0); });
    ASSERT_FALSE(SaveImageFile(path("a.png").c_str(), &pixels, 0, -1, -1).error());

    struct Job : MultiThreadedFor {
        void iteration(int i, int*, int, int) override {
            for (int n = 0; n < 200; n++) {
                // Scatters the lookups but gives the same ones in each run. Nine bits each for x
                // and y make 0..511.
                const unsigned random = unsigned(i * 200 + n) * 2654435761u;
                const int x = int(random >> 4 & 511), y = int(random >> 16 & 511);
                const float uv[] = {(float(x) + 0.5f) / 512, 1 - (float(y) + 0.5f) / 512};
                wrong += Place(buffer->getNearestColor(uv, tileBoth)) != Place(getPlace(x, y, 0));
                const float size[] = {1 / 64.0f, 1 / 64.0f};
                // The image is opaque, so an alpha below 1 would mean that a tile was missing from
                // the mix.
                wrong += std::fabs(buffer->getFilteredColor(uv, size, tileBoth).alpha - 1) > 1e-5;
                most = std::max(most.load(), resources->getMemUsage());
            }
        }
        BmpFloatBuf* buffer;
        ResourceManager* resources;
        std::atomic<int> wrong = 0;
        std::atomic<int64_t> most = 0;
    };
    const auto lookUp = [&](BmpFloatBuf& image, const char* name, int tileBytes) {
        Job job;
        job.buffer = &image;
        job.resources = resources;
        // A thread that the manager did not start.
        std::thread foreign([&] { job.iteration(1000, nullptr, 0, 1); });
        job.run(threads, 64, 8, nullptr, 0); // more threads than slots
        // The job lives on this stack frame and its counters are read next, so the thread has to
        // end first.
        foreign.join();
        EXPECT_EQ(job.wrong, 0) << name;
        // Nine threads: the eight of the run and the foreign one. With tiles of 32768 bytes the
        // bound is 300000 + 72 * 32768 = 2659296.
        EXPECT_LE(job.most, 300000 + 9 * 8 * tileBytes)
            << name << ": eight tiles a thread at most beside the limit";
    };
    resources->init(4, 300000, nullptr, threads);
    for (const char* name : {"a.exr", "a.tif", "a.png"}) {
        load(name);
        lookUp(*buffer, name, 64 * 64 * 8);
    }
    auto copy = newKLImgBmpBuffer(resources, threads);
    ASSERT_FALSE(copy->load(path("a.png").c_str(), nullptr, nullptr, nullptr, 1).error());
    copy->initFiltering(1);
    lookUp(*copy, "a.png.klimg", 128 * 128 * 16);
}

TEST_F(TiledTexture, ReadsUntiledFilesWhole) {
    PixelSource pixels(64, 32, [](int x, int y) { return AColor(float(x) / 64, float(y) / 32, 0, 1); });
    ASSERT_FALSE(SaveImageFile(path("a.exr").c_str(), &pixels, 0, 1, -1).error());
    load("a.exr");
    EXPECT_FALSE(buffer->isLoadedOnDemand());
    EXPECT_EQ(buffer->getMemUsage(), 0u);
    EXPECT_EQ(buffer->setPixels(pixels.pixels.data(), 64, 32, 0).getErrorCode(), 3);
    // 64 x 32 halves until the smaller side is 1: 32, 16, 8, 4, 2, 1 are six levels.
    EXPECT_EQ(buffer->getNumLevels(), 6);
    const float uv[] = {0.5f, 0.5f}, all[] = {1, 1};
    // The exact mean is 63 / 128 = 0.492, as red runs from 0 to 63/64.
    EXPECT_NEAR(buffer->getFilteredColor(uv, all, tileBoth).color.r, 0.5, 0.02);

    // A file that has lost its end: what cannot be read is transparent.
    writeTiledEXR(path("b.exr"), 512, 512, getPlace);
    load("b.exr");
    // The file is cut only after loading, so the buffer already knows its size and tiles and fails
    // just when it reads one. The place looked at is in the last tile of level 0.
    fs::resize_file(path("b.exr"), fs::file_size(path("b.exr")) / 3);
    const float last[] = {0.99f, 0.01f};
    EXPECT_EQ(buffer->getNearestColor(last, 0), AColor());
}

TEST_F(TiledTexture, PutsCroppedImagesWhereTheyWere) {
    {
        // The display window is 64 x 32 and starts at (4, -2); the data window holds 10 x 4 pixels
        // from (10, 5). The first stored pixel thus belongs at (6, 7) of the shown image.
        Imf::RgbaOutputFile file(path("a.exr").c_str(), Imath::Box2i({4, -2}, {67, 29}),
                                 Imath::Box2i({10, 5}, {19, 8}));
        std::vector<Imf::Rgba> pixels(40, Imf::Rgba(1, 1, 1, 1));
        pixels[0] = Imf::Rgba(2, 0.5f, 0.25f, 1);
        // The library addresses pixels by their absolute coordinates, so the pointer is moved back
        // until x = 10, y = 5 meets the first element. Leaving the block closes the file before it
        // is loaded.
        file.setFrameBuffer(pixels.data() - 5 * 10 - 10, 1, 10);
        file.writePixels(4);
    }
    load("a.exr");
    const float place[] = {6.5f / 64, 1 - 7.5f / 32}, outside[] = {0.01f, 0.99f};
    const float nextTile[] = {place[0] + 1, place[1] - 2};
    EXPECT_EQ(buffer->getNearestColor(place, tileNone), AColor(2, 0.5f, 0.25f, 1));
    EXPECT_EQ(buffer->getNearestColor(place, tileBoth), AColor(2, 0.5f, 0.25f, 1));
    EXPECT_EQ(buffer->getNearestColor(nextTile, tileBoth), AColor(2, 0.5f, 0.25f, 1));
    EXPECT_EQ(buffer->getNearestColor(outside, 0), AColor());
    EXPECT_EQ(buffer->getInterpolatedColor(outside, tileBoth), AColor());
    // With the windows off, the 10 x 4 stored pixels fill the whole unit square, and the first one
    // has its centre at (0.5 / 10, 1 - 0.5 / 4).
    ASSERT_FALSE(buffer->load(path("a.exr").c_str(), nullptr, nullptr, nullptr, 0).error());
    const float first[] = {0.05f, 0.875f};
    EXPECT_EQ(buffer->getNearestColor(first, 0), AColor(2, 0.5f, 0.25f, 1));
}
