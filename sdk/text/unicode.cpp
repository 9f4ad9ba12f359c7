/*
 * Decodes zero-terminated text one code point at a time and encodes each in the other form.
 * utf8ToUtf16 takes what readSequence accepts and turns a refused byte into an escape; utf16ToUtf8
 * recognises the escapes and writes single bytes again. Both pass whole characters to Output,
 * which stores them or, for a null buffer, adds up their length.
 */
#include "sdk/text/unicode.h"

#include <bit>

namespace {

constexpr unsigned escapedByte = 0x100000;

// These 256 code points belong to the escapes alone, so readSequence refuses their real UTF-8. The
// bytes F4 80 80 80, which spell U+100000, therefore become four escapes and come back as the same
// four bytes.
bool isEscapedByte(unsigned code) { return code >= escapedByte && code <= escapedByte + 0xFF; }

// The number of bytes of the next code point; 0 when they are not its shortest UTF-8.
int readSequence(const char* text, unsigned& code) {
    auto start = static_cast<unsigned char>(*text);
    code = start;
    if (start < 0x80) return 1;
    int length = std::countl_one(start);
    if (length < 2 || length > 4) return 0;
    code &= 0x7Fu >> length;
    for (int i = 1; i < length; i++) {
        // A terminating zero fails this test too, so a sequence cut off by the end is never read
        // past it.
        if ((text[i] & 0xC0) != 0x80) return 0;
        code = code << 6 | (text[i] & 0x3F);
    }
    static constexpr unsigned largestOfShorter[] = {0, 0, 0x7F, 0x7FF, 0xFFFF};
    return code > largestOfShorter[length] && code <= 0x10FFFF && !isEscapedByte(code) ? length : 0;
}

// Writes characters into a buffer as long as whole ones fit.
template<class Unit> class Output {
public:
    Output(Unit* out, int room) : out(out), room(room) {}

    template<class... Units> void put(Units... units) {
        // Once a character has not fitted, full stays set: a shorter one cannot slip in later, and
        // the output remains an unbroken start of the text.
        if (out && (full |= length + int(sizeof...(units)) > room)) return;
        if (out)
            ((out[length++] = Unit(units)), ...);
        else
            length += int(sizeof...(units));
    }
    int finish() {
        if (out && length < room) out[length] = 0;
        return length;
    }

private:
    Unit* out;
    int room, length = 0;
    bool full = false;
};

} // namespace

int utf8ToUtf16(const char* text, char16_t* out, int count) {
    Output output(out, count);
    while (*text) {
        unsigned code;
        int length = readSequence(text, code);
        if (length == 0) code = escapedByte + static_cast<unsigned char>(*text);
        char16_t units[2];
        if (KUtils::codePointToUtf16(code, units) == 1)
            output.put(units[0]);
        else
            output.put(units[0], units[1]);
        text += length ? length : 1;
    }
    return output.finish();
}

int utf16ToUtf8(const char16_t* text, char* out, int count) {
    Output output(out, count);
    while (*text) {
        unsigned code;
        // Half a pair gives -1 but leaves its value in code, so it is taken as one unit and
        // written as three bytes.
        text += KUtils::utf16ToCodePoint(text, code) == 2 ? 2 : 1;
        auto tail = [&](int shift) { return 0x80 | (code >> shift & 0x3F); };
        // The cast to char in put keeps the low eight bits: 0x1000E9 gives byte E9.
        if (code < 0x80 || isEscapedByte(code))
            output.put(code);
        else if (code < 0x800)
            output.put(0xC0 | code >> 6, tail(0));
        else if (code < 0x10000)
            output.put(0xE0 | code >> 12, tail(6), tail(0));
        else
            output.put(0xF0 | code >> 18, tail(12), tail(6), tail(0));
    }
    return output.finish();
}

namespace KUtils {

int codePointToUtf16(unsigned code, char16_t* out) {
    if (code > 0x10FFFF) return -1;
    if (code < 0x10000) {
        out[0] = char16_t(code);
        return 1;
    }
    out[0] = char16_t(0xD800 + ((code - 0x10000) >> 10));
    out[1] = char16_t(0xDC00 + (code & 0x3FF));
    return 2;
}

int utf16ToCodePoint(const char16_t* units, unsigned& code) {
    code = units[0];
    if (code < 0xD800 || code > 0xDFFF) return 1;
    if (code >= 0xDC00 || units[1] < 0xDC00 || units[1] > 0xDFFF) return -1;
    code = 0x10000 + ((code - 0xD800) << 10) + (units[1] - 0xDC00u);
    return 2;
}

} // namespace KUtils
