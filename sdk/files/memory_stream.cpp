/*
 * Reads and writes memory through a position that both directions share. PBufStream copies within
 * one buffer and cuts off what does not fit. PMemStream adds blocks of equal size as needed, and
 * visitBlocks() splits each transfer at the block ends. Its position never passes its size, so old
 * bytes in reused blocks cannot be read before they are written again.
 */
#include "sdk/files/memory_stream.h"

#include <algorithm>
#include <cstring>

void PBufStream::allocate(int64_t newSize) {
    own = std::make_unique<char[]>(size_t(newSize));
    buffer = own.get();
    size = newSize;
    position = 0;
}

int PBufStream::setBuffer(void* data, int64_t newSize) {
    // Frees the stream's own buffer, if any. The position stays, so open() or seek() is needed to
    // start at the front.
    own = nullptr;
    buffer = static_cast<char*>(data);
    size = newSize;
    return 0;
}

int PBufStream::open() {
    openCount++;
    position = 0;
    return 0;
}

int PBufStream::write(const void* data, unsigned length, unsigned& written) {
    // A short write is no error: with size 10 and position 8, five bytes give a count of 2.
    written = unsigned(std::clamp<int64_t>(size - position, 0, length));
    if (written) std::memcpy(buffer + position, data, written);
    position += written;
    return 0;
}

int PBufStream::read(void* data, unsigned length, unsigned& count) {
    count = 0;
    // At the end the read fails, where PMemStream::read() returns 0 with a count of 0.
    if (eof()) return -1;
    count = unsigned(std::min<int64_t>(size - position, length));
    std::memcpy(data, buffer + position, count);
    position += count;
    return 0;
}

int PBufStream::seek(int64_t newPosition) {
    if (newPosition < 0 || newPosition > size) return -1;
    position = newPosition;
    return 0;
}

int PBufStream::seekEnd(int64_t offset) {
    if (offset < 0 || offset > size) return -1;
    return seek(size - offset - 1);
}

int PMemStream::open() {
    if (opened) return -1;
    opened = true;
    position = 0;
    return 0;
}

// Hands out the pieces of the next length bytes, each with the bytes that came before it.
template<class Visit> void PMemStream::visitBlocks(unsigned length, Visit visit) {
    // With blocks of 4 bytes, position 3 and length 6, the pieces are 1, 4 and 1 bytes long. The
    // blocks have to exist: write() adds them first, and read() stays within the size.
    for (unsigned done = 0; done < length;) {
        unsigned offset = unsigned(position % blockSize), chunk = std::min(blockSize - offset, length - done);
        visit(blocks[size_t(position / blockSize)].get() + offset, done, chunk);
        position += chunk;
        done += chunk;
    }
}

int PMemStream::write(const void* data, unsigned length, unsigned& written) {
    while (int64_t(blocks.size()) * blockSize < position + length)
        blocks.push_back(std::make_unique<char[]>(blockSize));
    visitBlocks(length, [&](char* block, unsigned done, unsigned chunk) {
        std::memcpy(block, static_cast<const char*>(data) + done, chunk);
    });
    // Writing over earlier bytes must not shorten the stream.
    size = std::max(size, position);
    written = length;
    return 0;
}

int PMemStream::read(void* buffer, unsigned length, unsigned& count) {
    count = unsigned(std::min<int64_t>(size - position, length));
    visitBlocks(count, [&](char* block, unsigned done, unsigned chunk) {
        std::memcpy(static_cast<char*>(buffer) + done, block, chunk);
    });
    return 0;
}

int PMemStream::seek(int64_t newPosition) {
    if (newPosition < 0 || newPosition > size) return -1;
    position = newPosition;
    return 0;
}

void PMemStream::reset(bool free) {
    if (free) blocks.clear();
    size = position = 0;
}

int PMemStream::writeTo(PStream& stream) {
    for (int64_t done = 0; done < size; done += blockSize) {
        // Takes the blocks directly, so the position stays. Size 10 with blocks of 4 gives pieces
        // of 4, 4 and 2.
        auto chunk = unsigned(std::min<int64_t>(size - done, blockSize));
        unsigned written = 0;
        if (int error = stream.write(blocks[size_t(done / blockSize)].get(), chunk, written)) return error;
        if (written != chunk) return -1;
    }
    return 0;
}
