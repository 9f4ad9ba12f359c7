/*
 * Collects small writes in one buffer and serves small reads from blocks loaded into it. write()
 * and read() work on the buffer, while writePending() and load() exchange it with the inner
 * stream. In writing mode, seeking, measuring, flushing and closing first send out the pending
 * bytes, since these belong at the inner stream's present position.
 */
#include "sdk/files/buffered_stream.h"

#include <algorithm>
#include <cstring>

void PBufferedStream::setup(int newMode, PStream* newInner, unsigned bufferSize) {
    mode = newMode;
    inner = newInner;
    buffer.resize(bufferSize);
    base = position = length = 0;
}

int PBufferedStream::writePending() {
    if (mode != writing || length == 0) return 0;
    unsigned pending = length, written = 0;
    // Cleared before the write, so bytes that fail are dropped and not sent a second time.
    length = 0;
    int error = inner->write(buffer.data(), pending, written);
    return error ? error : written == pending ? 0 : -1;
}

int PBufferedStream::write(const void* data, unsigned size, unsigned& written) {
    written = 0;
    if (!inner || mode != writing) return -1;
    while (written < size) {
        if (length == buffer.size())
            if (int error = writePending()) return error;
        unsigned chunk = std::min(unsigned(buffer.size()) - length, size - written);
        // Reached only with a buffer of size zero, where the loop would never end.
        if (chunk == 0) break;
        std::memcpy(buffer.data() + length, static_cast<const char*>(data) + written, chunk);
        length += chunk;
        written += chunk;
    }
    return 0;
}

// Fills the buffer with the block that holds the position.
int PBufferedStream::load() {
    length = 0;
    // Blocks start at multiples of the buffer's size: with 4 bytes, position 10 loads from 8.
    base = position - position % int64_t(buffer.size());
    if (int error = inner->seek(base)) return error;
    int error = inner->read(buffer.data(), unsigned(buffer.size()), length);
    if (error) length = 0;
    return error;
}

int PBufferedStream::read(void* target, unsigned size, unsigned& count) {
    count = 0;
    if (!inner || mode != reading) return -1;
    while (count < size && !buffer.empty()) {
        if (position < base || position >= base + length)
            if (int error = load()) return error;
        // load() brought nothing at the position, so the read ends with a smaller count and no
        // error.
        if (position >= base + length) break; // the end
        unsigned offset = unsigned(position - base), chunk = std::min(length - offset, size - count);
        std::memcpy(static_cast<char*>(target) + count, buffer.data() + offset, chunk);
        position += chunk;
        count += chunk;
    }
    return 0;
}

int PBufferedStream::seek(int64_t newPosition) {
    if (!inner || newPosition < 0) return -1;
    if (mode == writing) {
        // The pending bytes have to go out before the inner stream moves, or they would land at
        // the new place.
        int flushError = writePending(), error = inner->seek(newPosition);
        return flushError ? flushError : error;
    }
    position = newPosition;
    return 0;
}

int PBufferedStream::seekEnd(int64_t offset) {
    if (!inner) return -1;
    int flushError = writePending(), error = inner->seekEnd(offset);
    position = std::max<int64_t>(inner->tell(), 0);
    return flushError ? flushError : error;
}

int64_t PBufferedStream::getSize() {
    if (!inner) return 0;
    return writePending() ? -1 : inner->getSize();
}

int64_t PBufferedStream::tell() {
    if (!inner) return -1;
    if (mode == reading) return position;
    int64_t start = inner->tell();
    // With the inner stream at 100 and 6 bytes pending, the next byte goes to 106.
    return start < 0 ? -1 : start + length;
}

int PBufferedStream::eof() {
    if (!inner) return -1;
    // A position inside the block cannot be the end, which saves asking for the size.
    bool buffered = mode == reading && position >= base && position < base + length;
    return !buffered && tell() >= getSize();
}

int PBufferedStream::open() {
    if (!inner) return -1;
    base = position = length = 0;
    return inner->open();
}

int PBufferedStream::close() {
    if (!inner) return -1;
    int flushError = writePending(), error = inner->close();
    length = 0;
    return flushError || error;
}

int PBufferedStream::flush() {
    if (!inner) return -1;
    int flushError = writePending(), error = inner->flush();
    // In reading mode this drops the block, so the next read() loads it afresh.
    length = 0;
    return flushError || error;
}
