#pragma once

// A narrow string that is shared until somebody writes into it. Its counts are plain integers: a string and
// all copies that share its text belong to one thread at a time.

#include <cstdlib>
#include <cstring>
#include <utility>

namespace KUtils {

class CharStringBuf {
public:
    explicit CharStringBuf(int size) { resize(size); }
    virtual char* resize(int size);
    virtual ~CharStringBuf() { std::free(text); }

    char* text = nullptr;
    int references = 1;
};

class CharString {
public:
    CharString() = default;
    CharString(const char* text) { *this = text; }
    CharString(const CharString& other) : buffer(other.buffer) {
        if (buffer) buffer->references++;
    }
    CharString(CharString&& other) noexcept : buffer(std::exchange(other.buffer, nullptr)) {}
    ~CharString() { release(); }

    CharString& operator=(const char* text);
    CharString& operator=(CharString other) noexcept {
        std::swap(buffer, other.buffer);
        return *this;
    }

    // Room for n characters and the terminator; keep copies the old text into it.
    void resize(int n, bool keep);
    // The text for writing, its own copy first where it was shared; null for the null string.
    char* writable();

    const char* c_str() const { return buffer ? buffer->text : nullptr; }
    const char* orEmpty() const { return c_str() ? c_str() : ""; }
    int length() const { return c_str() ? int(std::strlen(c_str())) : 0; }
    bool empty() const { return length() == 0; }
    explicit operator bool() const { return c_str(); }
    bool operator==(const char* text) const { return std::strcmp(orEmpty(), text ? text : "") == 0; }
    bool operator==(const CharString& other) const { return *this == other.c_str(); }

private:
    void release();

    CharStringBuf* buffer = nullptr;
};

} // namespace KUtils
