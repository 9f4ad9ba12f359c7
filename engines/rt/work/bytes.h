#pragma once

// Plain values in blocks of bytes that cross the network: unaligned, and never read beyond the block's end.

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace KUtils {

using Bytes = std::span<const std::byte>;

template<class T> void appendValues(std::vector<std::byte>& block, std::span<const T> values) {
    const Bytes bytes = std::as_bytes(values);
    block.insert(block.end(), bytes.begin(), bytes.end());
}
template<class T> void appendValue(std::vector<std::byte>& block, const T& value) {
    appendValues(block, std::span(&value, 1));
}

// These take from the front of the bytes. False, and nothing is taken: there are not so many.
inline bool takeBytes(Bytes& bytes, uint64_t count, Bytes& out) {
    if (count > bytes.size()) return false;
    out = bytes.first(count);
    bytes = bytes.subspan(count);
    return true;
}
template<class T> bool takeValue(Bytes& bytes, T& out) {
    Bytes taken;
    if (!takeBytes(bytes, sizeof out, taken)) return false;
    std::memcpy(&out, taken.data(), sizeof out);
    return true;
}
template<class T> bool takeValues(Bytes& bytes, uint64_t count, std::vector<T>& out) {
    if (count > bytes.size() / sizeof(T)) return false;
    out.resize(count);
    for (T& value : out) takeValue(bytes, value);
    return true;
}

} // namespace KUtils
