#pragma once

#include <cstdint>
#include <string>

namespace platform {

std::string hostName(); // in lower case; empty when the system tells none
std::string systemDescription();

struct Memory {
    uint64_t physical, withSwap;
    uint64_t available; // what programs may still take, the system's caches included
};
Memory memory(); // in bytes

bool consoleSize(int& width, int& height); // false when standard output is no console

} // namespace platform
