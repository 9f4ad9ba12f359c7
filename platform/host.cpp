#include "platform/host.h"

#include <climits>
#include <unistd.h>

namespace platform {

std::string hostName() {
    char name[HOST_NAME_MAX + 1] = "";
    if (gethostname(name, sizeof name) != 0) return {};
    name[HOST_NAME_MAX] = 0;
    std::string lower(name);
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return lower;
}

} // namespace platform
