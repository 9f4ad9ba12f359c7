#pragma once

namespace platform {

// debugOutput writes a trace line to the file that KELO_TRACE names (/dev/stderr is one), or nowhere without
// it. setDebugOutput sends the lines to a function instead; null undoes that.
using DebugOutput = void (*)(const char* line);
void setDebugOutput(DebugOutput);
void debugOutput(const char* line);

} // namespace platform
