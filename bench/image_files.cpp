// What the image codecs cost beside the libraries that they stand on: the counter "ratio" is our time over
// theirs.

#include "imageio/codec/codecs.h"
#include "imageio/codec/writer_settings.h"
#include "imageio/files/tests/test_images.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <filesystem>
#include <functional>

#include <ImfChannelList.h>
#include <ImfFrameBuffer.h>
#include <ImfHeader.h>
#include <ImfInputFile.h>
#include <ImfOutputFile.h>
#include <jpeglib.h>
#include <png.h>
#include <tiffio.h>

namespace {

constexpr int width = 3000, height = 2000;

// The image is a static object, so all benchmarks share one source. The grain takes 17 steps from
// 0 to 16/500 = 0.032 and keeps the rows from being plain ramps, which compress unusually well. It
// lifts red slightly above 1 at the right edge, so the 8-bit formats have values to clamp.
const PixelSource& image() {
    static const PixelSource source(width, height, [](int x, int y) {
        const float grain = float((x * 7919 + y * 104729) % 17) / 500;
        return AColor(x / 3000.0f + grain, y / 2000.0f, 0.5f + 0.4f * std::sin(x * y * 1e-5f) + grain, 1);
    });
    return source;
}

// An image in memory, as textures keep it: Pixel is a packed word, or an AColor of floats.
template<class Pixel> struct Image : ImgBuffer {
    std::vector<Pixel> pixels;
    int width = 0, height = 0;

    void setSize(int w, int h) override {
        width = w;
        height = h;
    }
    // Uses the size given to setSize, which therefore has to come first. Resizing to the same size
    // keeps the memory, so repeated loads into one buffer don't allocate again.
    int allocate() override {
        pixels.resize(size_t(width) * size_t(height));
        return 1;
    }
    // Keeps the pixels, so that their memory can serve the next load.
    void freeData() override {}
    void setPixelPacked(int x, int y, uint32_t argb) override { setPixelsPacked(x, y, 1, &argb); }
    void setPixel(int x, int y, const AColor& color) override { setPixels(x, y, 1, &color); }
    // Each kind of image takes only its own kind of pixel and ignores the other. An image of
    // packed words stays unchanged when floats arrive, so the type has to suit what the codec
    // delivers.
    void setPixelsPacked(int x, int y, int count, const uint32_t* argb) override {
        if constexpr (std::is_same_v<Pixel, uint32_t>) std::copy_n(argb, count, at(x, y));
    }
    void setPixels(int x, int y, int count, const AColor* colors) override {
        if constexpr (std::is_same_v<Pixel, AColor>) std::copy_n(colors, count, at(x, y));
    }
    // Rows follow each other without gaps: at a width of 3000, pixel (5, 2) has the index 6005.
    // Nothing checks the bounds, and the size has to be allocated before.
    Pixel* at(int x, int y) { return &pixels[size_t(y) * size_t(width) + size_t(x)]; }
};

// Both sides run once untimed, so that first-time costs such as allocation and a cold file cache
// don't count. Then they take turns within each iteration, which lets slow phases of the machine
// hit both alike.
void compare(benchmark::State& state, const std::function<void()>& library,
             const std::function<void()>& ours) {
    using Clock = std::chrono::steady_clock;
    std::chrono::duration<double> libraryTime{}, ourTime{};
    library();
    ours();
    for (auto _ : state) {
        const auto start = Clock::now();
        library();
        const auto middle = Clock::now();
        ours();
        const auto end = Clock::now();
        libraryTime += middle - start;
        ourTime += end - middle;
        // The benchmark reports only our time. This needs UseManualTime, which main sets for all
        // of them.
        state.SetIterationTime(std::chrono::duration<double>(end - middle).count());
    }
    // Dividing two durations gives a plain number: 3 s of ours over 2 s of the library's is 1.5.
    state.counters["ratio"] = ourTime / libraryTime;
}

template<class Pixel> void load(benchmark::State& state, const char* name, void (*library)(const char*)) {
    Image<Pixel> buffer;
    // A copy, because SaveImageFile is given a pointer that isn't const while image() returns a
    // const reference. The file is written once, before anything is timed, and both sides read
    // this same file.
    PixelSource source = image();
    SaveImageFile(name, &source, 0, 1, -1);
    compare(
        state, [&] { library(name); },
        [&] {
            if (LoadImageBuffer(name, &buffer, nullptr).error()) state.SkipWithError("not loaded");
        });
    std::filesystem::remove(name);
}

// Where the functions below put the pixels that the bare libraries read. It is allocated beforehand, so that
// only reading counts.
std::vector<AColor> memory(size_t(width) * height);

void readPNG(const char* name) {
    std::FILE* file = std::fopen(name, "rb");
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    png_init_io(png, file);
    png_read_info(png, info);
    auto* row = reinterpret_cast<png_bytep>(memory.data());
    // A row advances by four bytes per pixel, enough for RGBA with 8 bits. All rows together take
    // 24 MB of the 96 MB in memory.
    for (int y = 0; y < height; y++, row += size_t(width) * 4) png_read_row(png, row, nullptr);
    png_destroy_read_struct(&png, &info, nullptr);
    std::fclose(file);
}

void readJPEG(const char* name) {
    std::FILE* file = std::fopen(name, "rb");
    jpeg_decompress_struct codec;
    jpeg_error_mgr errors;
    // The error manager has to be in place before the decompressor is created, since creating it
    // can already report errors through it.
    codec.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&codec);
    jpeg_stdio_src(&codec, file);
    jpeg_read_header(&codec, TRUE);
    jpeg_start_decompress(&codec);
    auto* pixels = reinterpret_cast<uint8_t*>(memory.data());
    while (codec.output_scanline < codec.output_height) {
        uint8_t* row = &pixels[size_t(codec.output_scanline) * width * 3];
        jpeg_read_scanlines(&codec, &row, 1);
    }
    jpeg_finish_decompress(&codec);
    jpeg_destroy_decompress(&codec);
    std::fclose(file);
}

void readTIFF(const char* name) {
    // The "m" turns off memory mapping, so that libtiff really reads the file into its buffers.
    TIFF* tiff = TIFFOpen(name, "rm");
    // One call fills a whole row of AColors, 3000 x 16 bytes, because main has the files written
    // with interleaved 32-bit samples. With separate planes, sample 0 would be red alone.
    for (uint32_t y = 0; y < height; y++) TIFFReadScanline(tiff, &memory[size_t(y) * width], y, 0);
    TIFFClose(tiff);
}

void readEXR(const char* name) {
    Imf::InputFile file(name);
    Imf::FrameBuffer frame;
    frame.insert(
        "R", Imf::Slice::Make(Imf::FLOAT, &memory[0].color.r, file.header().dataWindow(), sizeof(AColor)));
    frame.insert(
        "G", Imf::Slice::Make(Imf::FLOAT, &memory[0].color.g, file.header().dataWindow(), sizeof(AColor)));
    frame.insert(
        "B", Imf::Slice::Make(Imf::FLOAT, &memory[0].color.b, file.header().dataWindow(), sizeof(AColor)));
    // Make derives the distance between rows from the data window when it is 0. The last argument
    // fills alpha with 1 if the file has no such channel.
    frame.insert("A", Imf::Slice::Make(Imf::FLOAT, &memory[0].alpha, file.header().dataWindow(),
                                       sizeof(AColor), 0, 1, 1, 1));
    file.setFrameBuffer(frame);
    // Both ends of the range are included, hence the last row is height - 1.
    file.readPixels(0, height - 1);
}

// Hands out rows that were converted beforehand, so that only writing counts, the library's and ours.
struct ReadySource : PixelSource {
    std::vector<uint8_t> rows, line;

    // Format 200 takes 3 bytes per pixel and the other one 16, so a line has 9000 or 48000 bytes.
    // The rows are converted once, here, before any clock runs.
    ReadySource(int format, int alphaChannel)
        : PixelSource(image()), line(size_t(width) * (format == 200 ? 3 : 16)) {
        const int all[] = {0, 0, width, height, width, height};
        rows.resize(line.size() * height);
        // The base class has to be named. A plain call would reach the override below, even from
        // the constructor, and that one only copies from the rows that are still to be filled.
        PixelSource::getPixels(0, alphaChannel, all, format, int(rows.size()), rows.data(), 0, 0, nullptr);
    }
    // Looks at nothing but r[1], the first row asked for, and copies exactly one full line.
    // Callers therefore have to ask for single whole rows in the format given to the constructor;
    // row 10 of format 200 starts at byte 90000.
    int getPixels(int, int, const int r[6], int, int, void* buffer, int, int,
                  KUtils::PixelFilter**) override {
        std::memcpy(buffer, &rows[size_t(r[1]) * line.size()], line.size());
        return 1;
    }
    // Takes the same way through getPixels as our writers, so the library's side also pays for the
    // copy. The result points into line and holds only until the next call.
    uint8_t* row(int y) {
        const int rectangle[] = {0, y, width, y + 1, width, 1};
        getPixels(0, 0, rectangle, 0, 0, line.data(), 0, 0, nullptr);
        return line.data();
    }
};

void save(benchmark::State& state, const char* name, int format, void (*library)(const char*, ReadySource&)) {
    // Format 200 has no room for alpha, so no alpha channel is asked for. The same value goes to
    // the conversion and to SaveImageFile.
    const int alphaChannel = format == 200 ? -1 : 1;
    ReadySource source(format, alphaChannel);
    compare(
        state, [&] { library(name, source); },
        [&] {
            if (SaveImageFile(name, &source, 0, alphaChannel, -1).error()) state.SkipWithError("not saved");
        });
    std::filesystem::remove(name);
}

void writePNG(const char* name, ReadySource& source) {
    std::FILE* file = std::fopen(name, "wb");
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    png_init_io(png, file);
    // The same level as in our writer's settings, since the effort of compression decides much of
    // the time.
    png_set_compression_level(png, imageWriterSettings.pngCompression);
    png_set_IHDR(png, info, width, height, 8, PNG_COLOR_TYPE_RGB, 0, 0, 0);
    png_write_info(png, info);
    for (int y = 0; y < height; y++) png_write_row(png, source.row(y));
    png_write_end(png, nullptr);
    png_destroy_write_struct(&png, &info);
    std::fclose(file);
}

void writeJPEG(const char* name, ReadySource& source) {
    std::FILE* file = std::fopen(name, "wb");
    jpeg_compress_struct codec;
    jpeg_error_mgr errors;
    codec.err = jpeg_std_error(&errors);
    jpeg_create_compress(&codec);
    jpeg_stdio_dest(&codec, file);
    codec.image_width = width;
    codec.image_height = height;
    // jpeg_set_defaults derives its choices from the colour space of the input, so these fields
    // come before it. The quality comes after it, because the defaults would overwrite it.
    codec.input_components = 3;
    codec.in_color_space = JCS_RGB;
    jpeg_set_defaults(&codec);
    jpeg_set_quality(&codec, 85, TRUE);
    jpeg_start_compress(&codec, TRUE);
    for (int y = 0; y < height; y++) {
        uint8_t* row = source.row(y);
        jpeg_write_scanlines(&codec, &row, 1);
    }
    jpeg_finish_compress(&codec);
    jpeg_destroy_compress(&codec);
    std::fclose(file);
}

void writeTIFF(const char* name, ReadySource& source) {
    TIFF* tiff = TIFFOpen(name, "w");
    for (auto [tag, value] : {std::pair(TIFFTAG_IMAGEWIDTH, width),
                              {TIFFTAG_IMAGELENGTH, height},
                              {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB},
                              {TIFFTAG_SAMPLESPERPIXEL, 4},
                              {TIFFTAG_BITSPERSAMPLE, 32},
                              {TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_IEEEFP},
                              {TIFFTAG_PLANARCONFIG, PLANARCONFIG_SEPARATE},
                              {TIFFTAG_ROWSPERSTRIP, 1}})
        TIFFSetField(tiff, ttag_t(tag), value);
    std::vector<float> plane(width);
    // The rows come interleaved and are split into planes: green of pixel 2 is row[4 * 2 + 1], the
    // tenth float. With one row per strip, each scanline is a strip of its own, so changing planes
    // never returns to a strip that is partly filled.
    for (int y = 0; y < height; y++) {
        const auto* row = reinterpret_cast<const float*>(source.row(y));
        for (int sample = 0; sample < 4; sample++) {
            for (int x = 0; x < width; x++) plane[size_t(x)] = row[4 * x + sample];
            TIFFWriteScanline(tiff, plane.data(), uint32_t(y), uint16_t(sample));
        }
    }
    TIFFClose(tiff);
}

void writeEXR(const char* name, ReadySource& source) {
    Imf::Header header(width, height);
    Imf::FrameBuffer frame;
    for (int i = 0; i < 4; i++) {
        const std::string channel(1, "RGBA"[i]);
        header.channels().insert(channel, Imf::Channel(Imf::FLOAT));
        // A row stride of 0 makes each row of the image come from the same line buffer. Within it,
        // green of pixel 5 lies at byte 5 x 16 + 4 = 84.
        frame.insert(channel,
                     Imf::Slice(Imf::FLOAT, reinterpret_cast<char*>(source.line.data()) + i * 4, 16, 0));
    }
    Imf::OutputFile file(name, header);
    file.setFrameBuffer(frame);
    for (int y = 0; y < height; y++) {
        // Refills the buffer that the slices point to. It has to happen before each
        // writePixels(1), or the row before would be written again.
        source.row(y);
        file.writePixels(1);
    }
}

void loadPNG(benchmark::State& state) { load<uint32_t>(state, "bench.png", readPNG); }
void loadJPEG(benchmark::State& state) { load<uint32_t>(state, "bench.jpg", readJPEG); }
void loadTIFF(benchmark::State& state) { load<AColor>(state, "bench.tif", readTIFF); }
void loadEXR(benchmark::State& state) { load<AColor>(state, "bench.exr", readEXR); }
void savePNG(benchmark::State& state) { save(state, "bench.png", 200, writePNG); }
void saveJPEG(benchmark::State& state) { save(state, "bench.jpg", 200, writeJPEG); }
void saveTIFF(benchmark::State& state) { save(state, "bench.tif", 303, writeTIFF); }
void saveEXR(benchmark::State& state) { save(state, "bench.exr", 303, writeEXR); }

} // namespace

int main(int count, char** arguments) {
    // readTIFF depends on both settings: it reads whole rows of four floats straight into memory.
    // They are global, so they have to be set before the benchmarks run.
    imageWriterSettings.tiffBits = 32;
    imageWriterSettings.tiffInterleaved = true;
    using Run = void (*)(benchmark::State&);
    // The first entry spells out its type because the type of the list is deduced from it; the
    // entries in bare braces can't contribute to that.
    for (auto [name, run] : {std::pair<const char*, Run>("loadPNG", loadPNG),
                             {"loadJPEG", loadJPEG},
                             {"loadTIFF", loadTIFF},
                             {"loadEXR", loadEXR},
                             {"savePNG", savePNG},
                             {"saveJPEG", saveJPEG},
                             {"saveTIFF", saveTIFF},
                             {"saveEXR", saveEXR}})
        benchmark::RegisterBenchmark(name, run)->UseManualTime()->Unit(benchmark::kMillisecond);
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}
