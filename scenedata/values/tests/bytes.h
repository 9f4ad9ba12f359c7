#pragma once

// Stored bytes put together by hand, with none of the code that writes records.

#include "sdk/archive/quick_archive.h"

#include <string>
#include <type_traits>

// Bytes(version(1), 8, 0.5f, true, "name"): every value takes as many bytes as its type; a text has its
// length before it.
class Bytes {
public:
    Bytes() = default;
    template<class... Values> explicit Bytes(const Values&... values) { (append(values), ...); }

    template<class... Values> Bytes with(const Values&... values) const { return Bytes(*this, values...); }
    Bytes when(bool condition) const { return condition ? *this : Bytes(); }
    Bytes times(size_t count) const {
        Bytes all;
        while (count--) all.append(*this);
        return all;
    }
    OrlKeloCore::QuickArchive archive() const { return {text.data(), unsigned(text.size())}; }

    std::string text;

private:
    void append(const Bytes& more) { text += more.text; }
    void append(const char* string) { append(std::string(string)); }
    void append(const std::string& string) {
        append(uint32_t(string.size()));
        text += string;
    }
    template<class T> void append(T number) requires std::is_arithmetic_v<T> {
        text.append(reinterpret_cast<const char*>(&number), sizeof number);
    }
};

constexpr uint32_t version(uint32_t number, uint32_t tag = 0) { return number * 0x10000 + tag; }

inline Bytes shiftedBy(float x) { return Bytes(1.f, 0.f, 0.f, 0.f, 1.f, 0.f, 0.f, 0.f, 1.f, x, 0.f, 0.f); }

// True only when the object has taken all the bytes.
inline bool readsWhole(OrlKeloCore::OrlithSerializable& object, const Bytes& bytes) {
    auto archive = bytes.archive();
    return object.deserialize(archive) && archive.bytesLeft() == 0 && !archive.ranOut();
}

inline bool refuses(OrlKeloCore::OrlithSerializable& object, const Bytes& bytes) {
    auto archive = bytes.archive();
    return !object.deserialize(archive);
}

inline std::string storedForm(OrlKeloCore::OrlithSerializable& object) {
    OrlKeloCore::QuickArchive archive;
    if (!object.serialize(archive)) return "refused";
    std::string bytes(archive.bytesLeft(), 0);
    archive.readBytes(bytes.data(), bytes.size());
    return bytes;
}
