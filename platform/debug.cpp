#include "platform/debug.h"

#include "platform/environment.h"

#include <array>
#include <atomic>
#include <cstdio>

namespace platform {

// Every library has its own copy of this code; the file is where they meet. It is open for a line at a time:
// a script may load and unload libraries for days.
static void toTraceFile(const char* line) {
    using Path = std::array<char, 4096>; // needs no end: threads may trace while the process ends
    static const Path path = [] {
        Path text{};
        getEnvironment("KELO_TRACE").value_or("").copy(text.data(), text.size() - 1);
        return text;
    }();
    if (!path[0]) return;
    std::FILE* file = std::fopen(path.data(), "a");
    std::fputs(line, file ? file : stderr);
    if (file) std::fclose(file);
}

static std::atomic<DebugOutput> output = toTraceFile;

void setDebugOutput(DebugOutput replacement) { output = replacement ? replacement : toTraceFile; }

void debugOutput(const char* line) { output.load()(line); }

} // namespace platform
