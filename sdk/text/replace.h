#pragma once

#include <string>

namespace KUtils {

// Every occurrence of a pattern, found from left to right and never in what was put in. With dot, a '.' comes
// before each replacement that has none before it and is not at the start. True when something was replaced.
bool replaceAll(std::string& text, const std::string& pattern, const std::string& replacement,
                bool dot = false);

// replaceAll for buffers; 1 also when the output had to be cut.
int replacePattern(char* out, int size, const char* text, const char* pattern, const char* replacement,
                   bool dot);
void replaceAllInPlace(char* text, int size, const char* pattern, const char* replacement);

// Compares at most n characters. Returns the difference of the first two that differ, or 0.
int strCompareN(const char* a, const char* b, int n);

} // namespace KUtils

using KUtils::strCompareN;
