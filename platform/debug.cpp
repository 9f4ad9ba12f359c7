#include "platform/debug.h"

#include <atomic>
#include <cstdio>

namespace platform {

static void toStandardError(const char* line) { std::fputs(line, stderr); }

static std::atomic<DebugOutput> output = toStandardError;

void setDebugOutput(DebugOutput replacement) { output = replacement ? replacement : toStandardError; }

void debugOutput(const char* line) { output.load()(line); }

} // namespace platform
