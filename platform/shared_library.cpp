/*
 * Wraps the dynamic loader, whose handles pass through as plain pointers and whose failures become
 * null, false or an empty string.
 */
#include "platform/shared_library.h"

#include <dlfcn.h>
#include <link.h>

namespace platform {

void* loadLibrary(const std::string& path, std::string& error) {
    // RTLD_NOW makes a missing function fail here, with a reason, and not at its first call.
    void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) {
        const char* reason = dlerror();
        error = reason ? reason : "Unknown error";
    }
    return library;
}

void* findSymbol(void* library, const char* name) { return dlsym(library, name); }

bool unloadLibrary(void* library) { return dlclose(library) == 0; }

void* libraryAt(const void* address) {
    Dl_info found;
    // RTLD_NOLOAD loads nothing: it returns the handle of a library already in memory and counts
    // one more user.
    return dladdr(address, &found) ? dlopen(found.dli_fname, RTLD_LAZY | RTLD_NOLOAD) : nullptr;
}

std::string libraryPath(void* library) {
    link_map* map = nullptr;
    return dlinfo(library, RTLD_DI_LINKMAP, &map) == 0 && map ? map->l_name : "";
}

} // namespace platform
