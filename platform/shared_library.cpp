#include "platform/shared_library.h"

#include <dlfcn.h>

namespace platform {

void* loadLibrary(const std::string& path, std::string& error) {
    void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) {
        const char* reason = dlerror();
        error = reason ? reason : "Unknown error";
    }
    return library;
}

void* findSymbol(void* library, const char* name) { return dlsym(library, name); }

bool unloadLibrary(void* library) { return dlclose(library) == 0; }

} // namespace platform
