#pragma once

// What the codecs read and write their files with. Every failure is thrown (see image_error.h).

#include "imageio/codec/image_info.h"
#include "sdk/files/paths.h"
#include "sdk/files/replacement_file.h"

#include <kelo/pixels.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <vector>

std::FILE* openFileRetry(const char* fileName, const char* mode);
int retryDelayMs();

// Reads a file of which nothing is believed: a read past the end throws, and require() compares what a header
// promises with what the file holds before memory is taken for it.
class FileReader {
public:
    explicit FileReader(const char* fileName, ImgErrorCode atEnd = ImgErrorCode::read);

    int64_t size() const { return fileSize; }
    int64_t tell() const { return bufferStart + int64_t(next); }
    int64_t remaining() const { return fileSize - tell(); }
    void require(uint64_t bytes) const {
        if (bytes > uint64_t(remaining())) throw atEnd;
    }

    void seek(int64_t position); // within the file
    void skip(uint64_t bytes) {
        require(bytes);
        seek(tell() + int64_t(bytes));
    }
    void read(void* data, size_t bytes);
    uint8_t readByte() {
        if (next == filled) refill();
        return buffer[next++];
    }
    uint16_t readLE16() { return readLE<uint16_t>(); }
    uint32_t readLE32() { return readLE<uint32_t>(); }
    uint16_t readBE16() { return readBE<uint16_t>(); }
    uint32_t readBE32() { return readBE<uint32_t>(); }

    ImgErrorCode atEnd; // thrown when the file is too short

private:
    template<class T> T readLE() {
        T value = 0;
        for (size_t i = 0; i < sizeof(T); i++) value |= T(T(readByte()) << 8 * i);
        return value;
    }
    template<class T> T readBE() {
        T value = 0;
        for (size_t i = 0; i < sizeof(T); i++) value = T(value << 8 | readByte());
        return value;
    }
    void refill();

    FileHandle file;
    int64_t fileSize = 0, bufferStart = 0;
    size_t next = 0, filled = 0;
    std::array<uint8_t, 16384> buffer; // small, as planar files make it jump from row to row
};

// A file that takes its name only when it is whole: see ReplacementFile.
class NewFile {
public:
    explicit NewFile(const char* fileName);
    const char* path() const { return file.path(); } // for libraries that open by name
    void replace();

private:
    KUtils::ReplacementFile file;
};

class FileWriter {
public:
    explicit FileWriter(const char* fileName);

    std::FILE* stream() { return file.get(); }
    void write(const void* data, size_t bytes) {
        if (std::fwrite(data, 1, bytes, file.get()) != bytes) throw ImgErrorCode::write;
    }
    void putByte(int value) {
        if (putc_unlocked(value, file.get()) == EOF) throw ImgErrorCode::write;
    }
    void writeLE16(uint16_t value) {
        putByte(value & 255);
        putByte(value >> 8);
    }
    void writeLE32(uint32_t value) {
        writeLE16(uint16_t(value));
        writeLE16(uint16_t(value >> 16));
    }
    void writeBE16(uint16_t value) {
        putByte(value >> 8);
        putByte(value & 255);
    }
    void writeBE32(uint32_t value) {
        writeBE16(uint16_t(value >> 16));
        writeBE16(uint16_t(value));
    }
    void finish(); // the last call: everything is on the disk and the file has its name

private:
    NewFile place;
    FileHandle file;
};

// One row of a frame buffer. bytes is the size of the row in the format, see PixelBufferInterface::getPixels.
void readPixelRow(KUtils::PixelBufferInterface* pixels, int colorChannel, int alphaChannel, int y, int format,
                  bool bgr, void* row, size_t bytes);

// A row with alpha, for formats whose colours are not multiplied by it. A render's picture is, and a program
// that opens such a file would multiply it once more. Other channels than the picture stay as they are: they
// are data for programs, and not all are multiplied. bits: 8 or 16 a component.
void readStraightRow(KUtils::PixelBufferInterface* pixels, int colorChannel, int alphaChannel, int y,
                     int bits, bool bgr, void* row);

// Sizes the buffer and takes its memory, or throws.
void allocateImage(ImgBuffer* buffer, int64_t width, int64_t height);
