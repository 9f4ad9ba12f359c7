#pragma once

#include <string>

namespace platform {

// A library with globals of its own: no other library sees its symbols. The handle is null when it could not
// be loaded, and the error then says why.
void* loadLibrary(const std::string& path, std::string& error);
void* findSymbol(void* library, const char* name); // null when the library has no such export
bool unloadLibrary(void* library);
void* libraryAt(const void* address);   // the one that holds this function or variable; it stays loaded
std::string libraryPath(void* library); // as the system knows it; empty when it does not

} // namespace platform
