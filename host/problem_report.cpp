/*
 * Sends a message to the debug output, then to the listener or, without one, to standard error if
 * it is serious enough.
 */
#include "host/problem_report.h"

#include "platform/debug.h"

#include <cstdio>
#include <string_view>

using namespace KUtils;

void ProblemReport::WriteMessage(int level, const char* text) {
    platform::debugOutput(text);
    if (listener) return listener->WriteMessage(level, text);
    if (level > messageWarning) return;
    // For blanks alone, npos plus 1 wraps to a length of 0.
    const int length = int(std::string_view(text).find_last_not_of(" \r\n") + 1);
    std::fprintf(stderr, "%s: %.*s\n", level <= messageError ? "error" : "warning", length, text);
}
