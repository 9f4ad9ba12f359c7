/*
 * Saves an image of 20 million pixels as EXR and as TIFF, loads each file again and limits how
 * much the memory of the process may grow meanwhile. The source makes up its pixels on request and
 * the buffer just counts those it gets, so neither holds the image and the growth is mainly that
 * of the loader. The peak has to be reset after saving, or the writer's use would hide the
 * reader's.
 */
#include "imageio/formats/tests/codec_fixture.h"

namespace {

// A grey image that takes no memory itself, whatever its size.
struct GreySource : PixelSource {
    GreySource(int w, int h) : PixelSource(0, 0) {
        width = w;
        height = h;
    }
    int getPixels(int, int, const int*, int, int size, void* buffer, int, int,
                  KUtils::PixelFilter**) override {
        // As a half 0x3C3C is about 1.06 and as a float 0x3C3C3C3C is about 0.011, so the one byte
        // gives ordinary finite values in either.
        std::memset(buffer, 0x3C, size_t(size)); // in floats and halves too
        return 1;
    }
};

struct CountingBuffer : ImgBuffer {
    int64_t pixels = 0;
    void setSize(int, int) override {}
    int allocate() override { return 1; }
    void freeData() override {}
    void setPixelPacked(int, int, uint32_t) override { pixels++; }
    void setPixel(int, int, const AColor&) override { pixels++; }
    void setPixels(int, int, int count, const AColor*) override { pixels += count; }
};

int64_t peakMemory() { // kilobytes
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:")) return std::stoll(line.substr(6));
    return 0;
}

} // namespace

TEST_F(Codecs, LargeImagesPassThroughSmallBuffers) {
    constexpr int w = 20000, h = 1000; // 320 MB as floats
    GreySource source(w, h);
    imageWriterSettings.exrCompression = 2;
    for (const char* name : {"a.exr", "a.tif"}) {
        ASSERT_EQ(SaveImageFile(name, &source, 0, 1, -1).getErrorCode(), 0);
        // The stream is a temporary, so it is flushed and closed before the next line reads the
        // peak.
        std::ofstream("/proc/self/clear_refs") << 5; // forgets the peak
        const int64_t before = peakMemory();
        CountingBuffer buffer;
        ASSERT_EQ(LoadImageBuffer(name, &buffer, nullptr).getErrorCode(), 0);
        EXPECT_EQ(buffer.pixels, int64_t(w) * h);
        // The limit is 64 MB in kilobytes, about a fifth of the image as floats, so a loader that
        // gathers all pixels as floats first fails.
        EXPECT_LT(peakMemory() - before, 64 << 10) << name;
    }
}
