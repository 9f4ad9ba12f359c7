#pragma once

// Records to and from a stream or a block of bytes. After the first failure `good` is false, and nothing more
// is read or written.

#include "sdk/files/stream.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <span>
#include <string>
#include <vector>

namespace KUtils {

class RecordWriter {
public:
    explicit RecordWriter(PStream& stream) : stream(stream) {}

    void putBytes(const void* data, uint64_t size) {
        unsigned written = 0;
        require(size <= INT_MAX);
        if (good && size) require(stream.write(data, unsigned(size), written) == 0 && written == size);
    }
    template<class T> void put(const T& record) { putBytes(&record, sizeof record); }
    template<class T> void putAll(const std::vector<T>& records) {
        putBytes(records.data(), records.size() * sizeof(T));
    }
    uint64_t tell() { return uint64_t(stream.tell()); }
    void seek(uint64_t position) { require(good && stream.seek(int64_t(position)) == 0); }
    void flush() { require(good && stream.flush() == 0); }
    void require(bool condition) { good = good && condition; }

    bool good = true;

private:
    PStream& stream;
};

// Never takes more memory than the stream has bytes.
class RecordReader {
public:
    RecordReader(PStream& stream, uint64_t position)
        : stream(stream), size(uint64_t(std::max<int64_t>(stream.getSize(), 0))) {
        seek(position);
    }

    uint64_t getSize() const { return size; }
    uint64_t tell() const { return position; }
    bool holds(uint64_t bytes) const { return good && bytes <= size - position; }
    void seek(uint64_t place) {
        good = good && place <= size && (place == size || stream.seek(int64_t(place)) == 0);
        position = place;
    }
    void skip(uint64_t bytes) {
        good = holds(bytes);
        seek(position + bytes);
    }
    bool takeBytes(void* data, uint64_t bytes) {
        unsigned count = 0;
        good = holds(bytes) && bytes <= INT_MAX &&
               (!bytes || (stream.read(data, unsigned(bytes), count) == 0 && count == bytes));
        position += bytes;
        return good;
    }
    template<class T> T take() {
        T record{};
        return takeBytes(&record, sizeof record) ? record : T{};
    }
    template<class T> std::vector<T> takeAll(uint32_t count) {
        good = holds(uint64_t(count) * sizeof(T));
        std::vector<T> records(good ? count : 0);
        if (!takeBytes(records.data(), records.size() * sizeof(T))) records.clear();
        return records;
    }

    bool good = true;

private:
    PStream& stream;
    uint64_t size, position = 0;
};

// Reads the words and texts that some channels are made of. A text is a word with its length, then its bytes.
class BlockReader {
public:
    explicit BlockReader(std::span<const std::byte> block) : rest(block) {}

    uint32_t takeWord() {
        uint32_t word = 0;
        if (const std::byte* bytes = take(sizeof word)) std::memcpy(&word, bytes, sizeof word);
        return word;
    }
    // The text up to its first zero byte.
    std::string takeText() {
        const uint32_t length = takeWord();
        const auto* text = reinterpret_cast<const char*>(take(length));
        return text ? std::string(text, std::find(text, text + length, 0)) : std::string();
    }

    bool good = true;

private:
    const std::byte* take(size_t bytes) {
        good = good && bytes <= rest.size();
        if (!good) return nullptr;
        const std::byte* first = rest.data();
        rest = rest.subspan(bytes);
        return first;
    }

    std::span<const std::byte> rest;
};

} // namespace KUtils
