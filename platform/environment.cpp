#include "platform/environment.h"

#include <cstdlib>
#include <cstring>
#include <unistd.h>

namespace platform {

std::optional<std::string> getEnvironment(const char* name) {
    const char* value = std::getenv(name);
    return value ? std::optional<std::string>(value) : std::nullopt;
}

// setenv moves and frees the list of variables while other threads, and other libraries without our locks,
// read it. Here every change makes a new list and leaves the old one as it is; its first entry keeps the old
// one known.
void setEnvironment(const char* name, const char* value) {
    size_t nameLength = std::strlen(name);
    char* variable = nullptr;
    if (value) {
        std::string text = std::string(name) + "=" + value;
        variable = strdup(text.c_str());
    }
    char** old = __atomic_load_n(&environ, __ATOMIC_ACQUIRE);
    while (true) {
        size_t count = 0;
        while (old && old[count]) count++;
        char** block = new char*[count + 3];
        char** entries = block + 1;
        block[0] = reinterpret_cast<char*>(old);
        size_t kept = 0;
        for (size_t i = 0; i < count; i++) {
            bool same = std::strncmp(old[i], name, nameLength) == 0 && old[i][nameLength] == '=';
            if (!same) entries[kept++] = old[i];
        }
        if (variable) entries[kept++] = variable;
        entries[kept] = nullptr;
        if (__atomic_compare_exchange_n(&environ, &old, entries, false, __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE))
            return;
        delete[] block;
    }
}

} // namespace platform
