#pragma once

// Bounded formatting and copying: whatever the text, the buffer ends in a terminator.

#include <cstdarg>
#include <cstddef>

namespace KUtils {

// At most size - 1 characters; the characters copied plus 1, or 0 when there is no room at all.
int copyString(char* destination, const char* source, int size);
int boundedLength(const char* text, int n);
int appendString(char* destination, const char* text, int size);

// The length written; -1 when the text had to be cut; 0 when size <= 0.
[[gnu::format(printf, 3, 4)]] int safeSprintf(char* buffer, int size, const char* format, ...);
int safeVsprintf(char* buffer, int size, const char* format, va_list arguments);

// A trace line of at most 511 characters: "[Component] What happened.\n"
[[gnu::format(printf, 1, 2)]] void debugPrintf(const char* format, ...);

} // namespace KUtils
