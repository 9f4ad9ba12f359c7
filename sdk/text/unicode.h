#pragma once

// UTF-8 to UTF-16 and back without loss: a byte that is no UTF-8 becomes U+100000 plus its value, and a byte
// again. Lengths are returned without the terminator, which is written where there is room; a null output
// only counts.

int utf8ToUtf16(const char* text, char16_t* out, int count);
int utf16ToUtf8(const char16_t* text, char* out, int count);

namespace KUtils {

int codePointToUtf16(unsigned code, char16_t* out);          // units written, -1 above U+10FFFF
int utf16ToCodePoint(const char16_t* units, unsigned& code); // units read, -1 for half a pair

} // namespace KUtils
