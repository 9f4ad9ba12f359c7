/*
 * Asks the system about the machine and the console. The functions share no state, and each deals
 * with failure in its own way: an empty name, a general description, or false.
 */
#include "platform/host.h"

#include <climits>
#include <fstream>
#include <sys/ioctl.h>
#include <sys/sysinfo.h>
#include <sys/utsname.h>
#include <unistd.h>

namespace platform {

std::string hostName() {
    char name[HOST_NAME_MAX + 1] = "";
    if (gethostname(name, sizeof name) != 0) return {};
    // A name that was cut short may come without its final zero.
    name[HOST_NAME_MAX] = 0;
    std::string lower(name);
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return lower;
}

std::string systemDescription() {
    utsname system;
    if (uname(&system) != 0) return "Generic Linux";
    return std::string(system.sysname) + ", version " + system.release + ", " + system.machine;
}

Memory memory() {
    struct sysinfo info = {};
    sysinfo(&info);
    // sysinfo counts in units of mem_unit bytes. Free memory stands in as available until
    // /proc/meminfo gives a better number.
    Memory memory = {info.totalram * info.mem_unit, (info.totalram + info.totalswap) * info.mem_unit,
                     info.freeram * info.mem_unit};
    std::ifstream file("/proc/meminfo");
    // Reads word by word up to the label; the number after it is in kilobytes, so 2048 becomes
    // 2097152 bytes.
    for (std::string word; file >> word;)
        if (uint64_t kilobytes; word == "MemAvailable:" && file >> kilobytes)
            memory.available = kilobytes << 10;
    return memory;
}

bool consoleSize(int& width, int& height) {
    winsize size;
    if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) != 0) return false;
    width = size.ws_col;
    height = size.ws_row;
    return true;
}

} // namespace platform
