/*
 * Builds test files as byte vectors that are joined with + and repeated with *. Numbers keep only
 * the low bits of their width.
 */
#pragma once

// Files put together by hand: le16(3) + text("PICT") + Bytes{1, 2}

#include <cstdint>
#include <cstring>
#include <vector>

using Bytes = std::vector<uint8_t>;

inline Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}
inline Bytes& operator+=(Bytes& a, const Bytes& b) { return a = a + b; }
inline Bytes operator*(const Bytes& a, int count) {
    Bytes all;
    while (count-- > 0) all += a;
    return all;
}
// The ending zero is not copied.
inline Bytes text(const char* characters) { return Bytes(characters, characters + std::strlen(characters)); }
inline Bytes zeros(size_t count) { return Bytes(count); }
inline Bytes le16(uint32_t v) { return {uint8_t(v), uint8_t(v >> 8)}; }
// The low half goes first: 0x01020304 gives 4, 3, 2, 1.
inline Bytes le32(uint32_t v) { return le16(v) + le16(v >> 16); }
inline Bytes be16(uint32_t v) { return {uint8_t(v >> 8), uint8_t(v)}; }
inline Bytes be32(uint32_t v) { return be16(v >> 16) + be16(v); }
