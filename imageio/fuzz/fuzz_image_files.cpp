// Feeds damaged files to the image readers. ./run FORMAT builds and starts it.
//
//   --format=tga       the name's extension, hence the reader that is tried first
//   --seeds=FOLDER     writes a first file of the format there instead

#include "imageio/codec/tile_loaders.h"
#include "imageio/files/image_files.h"
#include "imageio/files/tests/psd_builder.h"
#include "imageio/files/tests/test_images.h"

#include <cstdlib>
#include <string>
#include <unistd.h>

// Refuses more than 1 << 20 = 1048576 pixels, so 1024 by 1024 still passes. The product is made in
// 64 bits, as damaged sizes could overflow an int.
struct SmallImage : LoadedImage {
    int allocate() override { return int64_t(width) * height <= 1 << 20 ? LoadedImage::allocate() : 0; }
};

static std::string format = "x", fileName;

// Returns 0 on success, since the result becomes the exit status of the process.
static int writeSeed(const std::string& path) {
    if (format == "psd") { // has no writer
        TestLayer lower = {{204, 102, 51}}, upper = {{1, 2, 3}, "diss", 100};
        lower.compression = 3;
        upper.compression = 1;
        upper.clipped = true;
        upper.mask = {{1, 3, {255, 128}}};
        Bytes file = layered({end, lower, end, upper, group("inner", "pass"), group()});
        std::FILE* out = std::fopen(path.c_str(), "wb");
        // fclose counts as well, because buffered bytes may reach the file only then.
        return !out || std::fwrite(file.data(), 1, file.size(), out) < file.size() || std::fclose(out);
    }
    // y / 5 divides whole numbers: rows 0 to 4 give 0, rows 5 to 9 give 0.5 and row 10 gives 1, so
    // neighbouring rows repeat.
    PixelSource source(19, 11, [](int x, int y) { return AColor(x / 18.0f, y / 5 / 2.0f, 0.5f, x / 18.0f); });
    return SaveImageFile(path.c_str(), &source, 0, 1, -1).getErrorCode();
}

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
    for (int i = 1; i < *count; i++) {
        std::string argument = (*arguments)[i];
        if (argument.starts_with("--format=")) format = argument.substr(9);
        // Writes at once and exits, so --format has to stand before --seeds.
        if (argument.starts_with("--seeds=")) std::exit(writeSeed(argument.substr(8) + "/own." + format));
    }
    // The process number keeps fuzzers that run side by side out of each other's file.
    fileName = "/dev/shm/kelo_fuzz_" + std::to_string(getpid()) + "." + format;
    return 0;
}

// OpenEXR takes gigabytes for damaged lengths and never touches them, but the address sanitizer does.
static void* allocateLittle(size_t size) {
    // The limit is 256 MiB. Beyond it the caller gets the bad_alloc of a machine without memory.
    void* memory = size < 256 << 20 ? std::malloc(size) : nullptr;
    return memory ? memory : throw std::bad_alloc();
}
void* operator new(size_t size) { return allocateLittle(size); }
void* operator new[](size_t size) { return allocateLittle(size); }
// Memory from the operators above comes from malloc but is released by the usual delete, which the
// sanitizer would report as a mismatch.
extern "C" const char* __asan_default_options() { return "alloc_dealloc_mismatch=0"; }

// The last tile of every level.
template<class Loader> static void loadTiles(ErrorCode (*loadHeader)(const char*, MipMapTileLoaderParams*)) {
    Loader loader;
    loader.fileName = fileName.c_str();
    if (loadHeader(loader.fileName, &loader).error()) return;
    for (int i = 0; i < loader.levelCount(); i++) {
        const auto level = loader.getLevel(i);
        SmallImage image;
        image.setSize(level.width, level.height);
        // The last tile is the one that may reach beyond both edges. Levels too large for
        // SmallImage are skipped.
        if (image.allocate()) loader.loadTile(level.tilesAcross - 1, level.tilesDown - 1, i, &image);
    }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::FILE* file = std::fopen(fileName.c_str(), "wb");
    std::fwrite(data, 1, size, file);
    std::fclose(file);

    SmallImage image;
    IMGINFO info;
    // Results are ignored, as damaged files may well fail; what counts is a crash or a sanitizer
    // report. The image is loaded even when the header was refused.
    LoadImageHeader(fileName.c_str(), &info);
    LoadImageFile(fileName.c_str(), nullptr, nullptr, &image, &info);
    if (format == "psd") LoadImageFile(fileName.c_str(), "Group", "Default", &image, &info);
    if (format == "tif") loadTiles<TIFTileLoaderParams>(LoadTIFTileHeader);
    if (format == "exr") loadTiles<EXRTileLoaderParams>(LoadEXRTileHeader);
    std::remove(fileName.c_str());
    return 0;
}
