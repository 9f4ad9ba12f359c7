#pragma once

// One character at a time between UTF-8 and code points.

#include <string>
#include <string_view>

namespace KUtils {

constexpr char32_t badCharacter = 0xFFFFFFFF;

// Takes the next character off a text that is not empty. Where it is no valid UTF-8: badCharacter, and one
// byte is taken.
char32_t takeUtf8(std::string_view& text);

// What is no character, such as half a surrogate pair, becomes U+FFFD.
void appendUtf8(std::string& text, char32_t character);

} // namespace KUtils
