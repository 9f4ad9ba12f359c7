/*
 * Builds counted strings on a stream's own read and write, and copies blocks from one stream to
 * another. The counts of a counted string include its two length bytes. Errors of the underlying
 * streams are passed on unchanged.
 */
#include "sdk/files/stream.h"

#include <algorithm>
#include <cstring>
#include <vector>

int PStream::writeString(const char* text) {
    unsigned written;
    return write(text, unsigned(std::strlen(text)), written);
}

// Lengths are stored with the low byte first.
int PStream::writeString16(const void* data, uint16_t length, unsigned& written) {
    unsigned char prefix[2] = {uint8_t(length), uint8_t(length >> 8)};
    if (int error = write(prefix, 2, written)) return error;
    if (written != 2) return -1;
    if (length == 0) return 0;
    int error = write(data, length, written);
    written += 2;
    return error;
}

static int readLength(PStream& stream, uint16_t& length, unsigned& count) {
    unsigned char prefix[2];
    length = 0;
    if (int error = stream.read(prefix, 2, count)) return error;
    if (count != 2) return -1;
    // The bytes 2 and 1 give 2 + 256 = 258.
    length = uint16_t(prefix[0] | prefix[1] << 8);
    return 0;
}

static int readBody(PStream& stream, void* buffer, uint16_t length, unsigned& count) {
    unsigned read = 0;
    int error = length ? stream.read(buffer, length, read) : 0;
    count += read;
    // A body that ends early is an error even if the stream reported none; count already includes
    // what arrived.
    return error ? error : read == length ? 0 : -1;
}

int PStream::readString16(void* buffer, uint16_t& length, unsigned& count) {
    uint16_t stored;
    length = 0;
    if (int error = readLength(*this, stored, count)) return error;
    if (int error = readBody(*this, buffer, stored, count)) return error;
    length = stored;
    return 0;
}

int PStream::readString16z(char* buffer, uint16_t& capacityThenLength, unsigned& count) {
    uint16_t capacity = capacityThenLength, length;
    if (int error = readLength(*this, length, count)) return error;
    // The terminator needs one byte more than the text. The length has been consumed by now, so
    // another try must first seek back two bytes.
    if (length >= capacity) return -1;
    if (int error = readBody(*this, buffer, length, count)) return error;
    buffer[length] = 0;
    capacityThenLength = length;
    return 0;
}

int copyStream(PStream& destination, PStream& source, int64_t count, int64_t& totalRead,
               int64_t& totalWritten, int bufferSize) {
    totalRead = totalWritten = 0;
    if (count <= 0) return 0;
    // A block is at most 32 MiB, and no larger than the whole count.
    int64_t room = std::min(bufferSize <= 0 ? 32768 : bufferSize, 32 << 20);
    std::vector<char> buffer(size_t(std::min(room, count)));
    while (count > 0) {
        auto wanted = unsigned(std::min<int64_t>(count, int64_t(buffer.size())));
        unsigned read = 0, written = 0;
        if (int error = source.read(buffer.data(), wanted, read)) return error;
        totalRead += read;
        if (read == 0) return 0;
        int error = destination.write(buffer.data(), read, written);
        totalWritten += written;
        if (error) return error;
        // The totals are updated before this check, so after a failure they show how many bytes
        // were read but not written.
        if (written != read) return -1;
        // A short read counts as the end of the source and is not tried again.
        if (read < wanted) return 0;
        count -= read;
    }
    return 0;
}
