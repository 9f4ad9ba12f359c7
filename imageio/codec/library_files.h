#pragma once

// Files that a format's own library reads.

#include "imageio/codec/codec_io.h"
#include "platform/paths.h"

#include <algorithm>
#include <filesystem>

inline FileHandle openForReading(const char* fileName) {
    FileHandle file(openFileRetry(fileName, "rb"));
    if (!file) throw makeOpenError();
    return file;
}

constexpr int deflateRatio = 1032; // the best: two bits for a run of 258 bytes

// The libraries and image buffers take memory for whatever size a header tells. This throws when the file is
// too short to hold so many bytes, compressed at best 1 : ratio.
inline void requireData(const char* fileName, double bytes, double ratio) {
    std::error_code error;
    const auto length = std::filesystem::file_size(platform::nativePath(fileName), error);
    if (!error && bytes > double(length) * ratio) throw ImgErrorCode::format;
}

// Throws for tiles much larger than the image: a library takes memory for whole tiles.
inline void requireFittingTile(double tileBytes, double imageBytes) {
    constexpr double harmless = 1 << 26;
    if (tileBytes > std::max(harmless, 4 * imageBytes)) throw ImgErrorCode::format;
}
