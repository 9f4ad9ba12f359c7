#pragma once

namespace platform {

// Where trace lines go: to the file that KELO_TRACE names, which may be /dev/stderr, else nowhere,
// unless somebody listens. Null brings that back.
using DebugOutput = void (*)(const char* line);
void setDebugOutput(DebugOutput);
void debugOutput(const char* line);

} // namespace platform
