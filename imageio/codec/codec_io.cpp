#include "imageio/codec/codec_io.h"

#include "imageio/region/mapped_image.h"

#include <kelo/fragment.h>

#include <cerrno>
#include <chrono>
#include <climits>
#include <cmath>
#include <cstring>
#include <thread>

int retryDelayMs() {
    using namespace std::chrono;
    auto ticks = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
    return int((5000000 - ticks % 1000 * 4700) / 1000);
}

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
    std::setvbuf(file.get(), nullptr, _IONBF, 0);
}

void FileReader::refill() {
    bufferStart += int64_t(filled);
    next = 0;
    filled = std::fread(buffer.data(), 1, buffer.size(), file.get());
    if (!filled) throw std::ferror(file.get()) ? ImgErrorCode::read : atEnd;
}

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
    if (position >= bufferStart && position <= bufferStart + int64_t(filled)) {
        next = size_t(position - bufferStart);
        return;
    }
    if (fseeko(file.get(), position, SEEK_SET)) throw ImgErrorCode::read;
    bufferStart = position;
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
    bool failed = std::ferror(file.get());
    if (std::fclose(file.release()) || failed) throw ImgErrorCode::write;
    place.replace();
}

void readPixelRow(KUtils::PixelBufferInterface* pixels, int colorChannel, int alphaChannel, int y, int format,
                  bool bgr, void* row, size_t bytes, KUtils::PixelFilter* filter) {
    int width = pixels->getWidth();
    const int rect[6] = {0, y, width, y + 1, width, 1};
    if (!pixels->getPixels(colorChannel, alphaChannel, rect, format, int(bytes), row, bgr, filter != nullptr,
                           &filter))
        throw ErrorCode(nullptr, int(ImgErrorCode::write), "%s", "");
}

StraightColors::StraightColors(KUtils::PixelBufferInterface* pixels, int colorChannel, int alphaChannel)
    : pixels(pixels), colorChannel(colorChannel), alphaChannel(alphaChannel) {
    if (alphaChannel < 0 || colorChannel != pixels->findChannelByAlias(KUtils::channelRGBColor)) return;
    auto* mapped = queryInterface<MappedImageInterface>(pixels->getPlugin());
    power = mapped ? mapped->getCoveragePower() : 0;
    if (power == 0) return;
    rgba.resize(size_t(pixels->getWidth()) * 4);
    for (int y = 0; y < pixels->getHeight(); y++) {
        readFloats(y);
        for (size_t i = 0; i < rgba.size(); i += 4) {
            if (rgba[i + 3] > 0) continue;
            divides = rgba[i] == 0 && rgba[i + 1] == 0 && rgba[i + 2] == 0;
            if (!divides) return;
        }
    }
}

void StraightColors::readFloats(int y) {
    readPixelRow(pixels, colorChannel, alphaChannel, y, 303, false, rgba.data(), rgba.size() * sizeof(float));
    next = 0;
}

void StraightColors::readRow(int y, int format, bool bgr, void* row, size_t bytes) {
    if (divides) readFloats(y);
    readPixelRow(pixels, colorChannel, alphaChannel, y, format, bgr, row, bytes, divides ? this : nullptr);
}

void StraightColors::apply(KUtils::Color* colors, int count, int) {
    for (int i = 0; i < count; i++, next++)
        if (const float alpha = rgba[next * 4 + 3]; alpha > 0 && alpha < 1)
            colors[i] /= power == 1 ? alpha : std::pow(alpha, power);
}

void allocateImage(ImgBuffer* buffer, int64_t width, int64_t height) {
    if (width < 0 || height < 0 || width > INT_MAX || height > INT_MAX) throw ImgErrorCode::format;
    buffer->setSize(int(width), int(height));
    if (!buffer->allocate()) throw ImgErrorCode::memory;
}
