#include "platform/debug.h"

#include "platform/environment.h"

#include <atomic>
#include <cstdio>

namespace platform {

// Every library has its own copy of this code; the file is where they meet.
static void toTraceFile(const char* line) {
    static std::FILE* const file = []() -> std::FILE* {
        const auto name = getEnvironment("KELO_TRACE");
        if (!name || name->empty()) return nullptr;
        std::FILE* opened = std::fopen(name->c_str(), "a");
        return opened ? opened : stderr;
    }();
    if (!file) return;
    std::fputs(line, file);
    std::fflush(file);
}

static std::atomic<DebugOutput> output = toTraceFile;

void setDebugOutput(DebugOutput replacement) { output = replacement ? replacement : toTraceFile; }

void debugOutput(const char* line) { output.load()(line); }

} // namespace platform
