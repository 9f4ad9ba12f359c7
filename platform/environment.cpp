#include "platform/environment.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <unistd.h>

namespace platform {

std::optional<std::string> getEnvironment(const char* name) {
    const char* value = std::getenv(name);
    return value ? std::optional<std::string>(value) : std::nullopt;
}

// Each list of variables that setEnvironment makes points to the one before: leak checkers then see them as
// in use.
static std::atomic<char**> newestList = nullptr;

// setenv moves and frees the list of variables while other threads, and other libraries without our locks,
// read it. Here every change makes a new list and leaves the old ones as they are.
void setEnvironment(const char* name, const char* value) {
    std::string start = std::string(name) + "=";
    char* variable = value ? strdup((start + value).c_str()) : nullptr;
    char** old = __atomic_load_n(&environ, __ATOMIC_ACQUIRE);
    while (true) {
        size_t count = 0, kept = 0;
        while (old && old[count]) count++;
        char** list = new char*[count + 3];
        char** variables = list + 1;
        for (size_t i = 0; i < count; i++)
            if (std::strncmp(old[i], start.c_str(), start.size()) != 0) variables[kept++] = old[i];
        if (variable) variables[kept++] = variable;
        variables[kept] = nullptr;
        if (__atomic_compare_exchange_n(&environ, &old, variables, false, __ATOMIC_ACQ_REL,
                                        __ATOMIC_ACQUIRE)) {
            list[0] = reinterpret_cast<char*>(newestList.exchange(list));
            return;
        }
        delete[] list;
    }
}

} // namespace platform
