/*
 * Gives image codecs their file and pixel access: opening with retries, buffered reading, writing
 * under a provisional path, fetching rows and allocating images. Failures are thrown, mostly as
 * ImgErrorCode, so callers have no results to check. A written file gets its final name only
 * through replace, which FileWriter calls in finish after closing the file.
 */
#include "imageio/codec/codec_io.h"

#include "imageio/region/pixel_formats.h"

#include <kelo/fragment.h>

#include <cerrno>
#include <chrono>
#include <climits>
#include <cmath>
#include <cstring>
#include <thread>

// The wait follows from the clock's milliseconds within the second: 5000 ms at 0, 2650 at 500 and
// 304 at 999.
int retryDelayMs() {
    using namespace std::chrono;
    auto ticks = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
    return int((5000000 - ticks % 1000 * 4700) / 1000);
}

// Only EINVAL is worth another try; other errors return at once. Ten waits can block the caller
// for up to about 50 seconds.
std::FILE* openFileRetry(const char* fileName, const char* mode) {
    for (int attempt = 0; attempt < 10; attempt++) {
        if (std::FILE* file = fopenUtf8(fileName, mode)) return file;
        if (errno != EINVAL) return nullptr;
        std::this_thread::sleep_for(std::chrono::milliseconds(retryDelayMs()));
    }
    return nullptr;
}

FileReader::FileReader(const char* fileName, ImgErrorCode atEnd)
    : atEnd(atEnd), file(openFileRetry(fileName, "rb")) {
    if (!file) throw makeOpenError();
    if (fseeko(file.get(), 0, SEEK_END) || (fileSize = ftello(file.get())) < 0 ||
        fseeko(file.get(), 0, SEEK_SET))
        throw ImgErrorCode::read;
    // The reader has a buffer of its own, so a second one in stdio would only add a copy.
    std::setvbuf(file.get(), nullptr, _IONBF, 0);
}

// Drops what the buffer holds, so call it only when all is read. bufferStart stays the file offset
// of the buffer's first byte.
void FileReader::refill() {
    bufferStart += int64_t(filled);
    next = 0;
    filled = std::fread(buffer.data(), 1, buffer.size(), file.get());
    if (!filled) throw std::ferror(file.get()) ? ImgErrorCode::read : atEnd;
}

// Large requests are met in parts. If the file ends early, refill throws and data is left partly
// filled.
void FileReader::read(void* data, size_t bytes) {
    auto* out = static_cast<uint8_t*>(data);
    while (bytes) {
        if (next == filled) refill();
        size_t part = std::min(bytes, filled - next);
        std::memcpy(out, &buffer[next], part);
        next += part;
        out += part;
        bytes -= part;
    }
}

void FileReader::seek(int64_t position) {
    if (position < 0 || position > fileSize) throw atEnd;
    // The buffer's end counts as inside: the file itself stands there, so the next read simply
    // refills.
    if (position >= bufferStart && position <= bufferStart + int64_t(filled)) {
        next = size_t(position - bufferStart);
        return;
    }
    if (fseeko(file.get(), position, SEEK_SET)) throw ImgErrorCode::read;
    bufferStart = position;
    // An empty buffer makes the next read refill, and adds nothing to bufferStart there.
    next = filled = 0;
}

NewFile::NewFile(const char* fileName) {
    if ((errno = file.create(fileName))) throw makeOpenError();
}

void NewFile::replace() {
    if (file.replace()) throw ImgErrorCode::write;
}

FileWriter::FileWriter(const char* fileName) : place(fileName), file(openFileRetry(place.path(), "wb")) {
    if (!file) throw makeOpenError();
}

void FileWriter::finish() {
    // Must be asked before fclose, which frees the stream and can itself fail on the last buffered
    // bytes. After either failure the file doesn't get its final name.
    bool failed = std::ferror(file.get());
    if (std::fclose(file.release()) || failed) throw ImgErrorCode::write;
    place.replace();
}

void readPixelRow(KUtils::PixelBufferInterface* pixels, int colorChannel, int alphaChannel, int y, int format,
                  bool bgr, void* row, size_t bytes) {
    int width = pixels->getWidth();
    const int rect[6] = {0, y, width, y + 1, width, 1};
    if (!pixels->getPixels(colorChannel, alphaChannel, rect, format, int(bytes), row, bgr, 0, nullptr))
        throw ErrorCode(nullptr, int(ImgErrorCode::write), "%s", "");
}

void readStraightRow(KUtils::PixelBufferInterface* pixels, int colorChannel, int alphaChannel, int y,
                     int bits, bool bgr, void* row) {
    const int width = pixels->getWidth();
    std::vector<uint16_t> wide(size_t(width) * 4);
    readPixelRow(pixels, colorChannel, alphaChannel, y, pixelRGBA16, bgr, wide.data(),
                 wide.size() * sizeof(uint16_t));
    const bool isPicture = colorChannel == pixels->findChannelByAlias(KUtils::channelRGBColor);
    for (size_t i = 0; isPicture && i < wide.size(); i += 4) {
        const uint32_t alpha = wide[i + 3];
        // Divides colour by alpha: 0x4000 at alpha 0x8000 becomes 0x8000. Alpha 0 can't divide and
        // full alpha changes nothing; colour at or above alpha is capped at 0xFFFF.
        for (size_t c = i; c < i + 3 && alpha && alpha < 0xFFFF; c++)
            wide[c] = uint16_t(std::min<uint64_t>((uint64_t(wide[c]) << 16) / alpha, 0xFFFF));
    }
    if (bits == 16)
        std::memcpy(row, wide.data(), wide.size() * sizeof(uint16_t));
    else
        std::ranges::transform(wide, static_cast<uint8_t*>(row), [](uint16_t value) { return value >> 8; });
}

void allocateImage(ImgBuffer* buffer, int64_t width, int64_t height) {
    // Sizes come in 64 bits so that too large ones are refused before the casts to int could
    // change them.
    if (width < 0 || height < 0 || width > INT_MAX || height > INT_MAX) throw ImgErrorCode::format;
    buffer->setSize(int(width), int(height));
    if (!buffer->allocate()) throw ImgErrorCode::memory;
}
