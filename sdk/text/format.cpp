/*
 * Copies, appends and formats text within a given buffer size that includes the terminator.
 * Appending goes through copyString, and both printf forms go through safeVsprintf.
 */
#include "sdk/text/format.h"

#include "platform/debug.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace KUtils {

int copyString(char* destination, const char* source, int size) {
    if (size <= 0) return 0;
    int length = boundedLength(source, size - 1);
    // Source and destination may overlap.
    std::memmove(destination, source, size_t(length));
    destination[length] = 0;
    return length + 1;
}

int boundedLength(const char* text, int n) { return n > 0 ? int(strnlen(text, size_t(n))) : 0; }

int appendString(char* destination, const char* text, int size) {
    // A destination without a terminator within size gives length == size, which leaves copyString
    // no room, so nothing is written.
    int length = boundedLength(destination, size);
    return copyString(destination + length, text, size - length);
}

int safeVsprintf(char* buffer, int size, const char* format, va_list arguments) {
    if (size <= 0) return 0;
    int length = std::vsnprintf(buffer, size_t(size), format, arguments);
    if (length < 0) buffer[0] = 0;
    // vsnprintf returns the length of the uncut text, so length == size is already a cut: "abcdef"
    // in 6 bytes gives -1.
    return length < size ? length : -1;
}

int safeSprintf(char* buffer, int size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    int length = safeVsprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

void debugPrintf(const char* format, ...) {
    char line[512];
    va_list arguments;
    va_start(arguments, format);
    safeVsprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    platform::debugOutput(line);
}

} // namespace KUtils
