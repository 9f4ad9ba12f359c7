#include "host/problem_report.h"

#include "platform/debug.h"

#include <cstdio>

using namespace KUtils;

void ProblemReport::WriteMessage(int level, const char* text) {
    platform::debugOutput(text);
    if (listener)
        listener->WriteMessage(level, text);
    else if (level <= messageWarning)
        std::fprintf(stderr, "%s: %s", level <= messageError ? "error" : "warning",
                     PrepareLine(text).c_str());
}
