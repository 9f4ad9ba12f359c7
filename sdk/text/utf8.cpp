/*
 * Reads a character from the front of a view, which it shortens, and appends one to a string. Both
 * directions share isCharacter, so surrogates and values above 0x10FFFF are neither returned as
 * characters nor written.
 */
#include "sdk/text/utf8.h"

namespace KUtils {

static bool isCharacter(char32_t c) { return c < 0xD800 || (c > 0xDFFF && c <= 0x10FFFF); }

char32_t takeUtf8(std::string_view& text) {
    auto first = static_cast<unsigned char>(text[0]);
    size_t length = first < 0x80   ? 1
                    : first < 0xC0 ? 0
                    : first < 0xE0 ? 2
                    : first < 0xF0 ? 3
                    : first < 0xF8 ? 4
                                   : 0;
    char32_t character = length == 1 ? first : first & (0x7F >> length);
    // A length beyond the end counts as bad before any further byte is read.
    bool good = length > 0 && length <= text.size();
    for (size_t i = 1; good && i < length; i++) {
        good = (text[i] & 0xC0) == 0x80;
        character = character << 6 | (text[i] & 0x3F);
    }
    // the smallest code point that needs so many bytes
    constexpr char32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
    // C0 AF decodes to 0x2F, below the 0x80 that two bytes need, so it is refused.
    good = good && character >= smallest[length] && isCharacter(character);
    // After a bad start only one byte goes, since the next may begin a valid character.
    text.remove_prefix(good ? length : 1);
    return good ? character : badCharacter;
}

void appendUtf8(std::string& text, char32_t c) {
    if (!isCharacter(c)) c = 0xFFFD;
    auto continuation = [&](int shift) { text += char(0x80 | (c >> shift & 0x3F)); };
    if (c < 0x80) {
        text += char(c);
    } else if (c < 0x800) {
        text += char(0xC0 | c >> 6);
        continuation(0);
    } else if (c < 0x10000) {
        text += char(0xE0 | c >> 12);
        continuation(6);
        continuation(0);
    } else {
        text += char(0xF0 | c >> 18);
        continuation(12);
        continuation(6);
        continuation(0);
    }
}

} // namespace KUtils
