/*
 * Replaces text patterns in one pass and compares bounded strings. The buffer variants work on a
 * std::string copy and cut the result to size, so input and output may be the same buffer.
 */
#include "sdk/text/replace.h"

#include "sdk/text/format.h"

namespace KUtils {

bool replaceAll(std::string& text, const std::string& pattern, const std::string& replacement, bool dot) {
    // An empty pattern would be found at done again and again, and the loop would not end.
    if (pattern.empty()) return false;
    std::string result;
    size_t done = 0;
    for (size_t at; (at = text.find(pattern, done)) != std::string::npos; done = at + pattern.size()) {
        result.append(text, done, at - done);
        if (dot && !result.empty() && result.back() != '.') result += '.';
        result += replacement;
    }
    // A match moves done past a pattern of at least one character, so 0 means that nothing was
    // found.
    if (done == 0) return false;
    text = result.append(text, done);
    return true;
}

int replacePattern(char* out, int size, const char* text, const char* pattern, const char* replacement,
                   bool dot) {
    std::string result = text;
    bool replaced = replaceAll(result, pattern, replacement, dot);
    copyString(out, result.c_str(), size);
    return replaced || int(result.size()) >= size;
}

void replaceAllInPlace(char* text, int size, const char* pattern, const char* replacement) {
    replacePattern(text, size, text, pattern, replacement, false);
}

int strCompareN(const char* a, const char* b, int n) {
    for (; n > 0; n--, a++, b++)
        if (*a != *b || !*a) return int(static_cast<signed char>(*a)) - static_cast<signed char>(*b);
    return 0;
}

} // namespace KUtils
