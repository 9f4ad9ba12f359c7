#pragma once

namespace platform {

// Where trace lines go: standard error unless somebody listens. Null brings standard error back.
using DebugOutput = void (*)(const char* line);
void setDebugOutput(DebugOutput);
void debugOutput(const char* line);

} // namespace platform
