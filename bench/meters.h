#pragma once

// Clocks and a gauge of memory for the benchmarks.

#include <chrono>
#include <ctime>
#include <fstream>
#include <string>

inline double processorTime(clockid_t of = CLOCK_THREAD_CPUTIME_ID) {
    timespec now;
    clock_gettime(of, &now);
    return double(now.tv_sec) + double(now.tv_nsec) * 1e-9;
}

inline double wallTime() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// The most memory that the process has held, for earlier benchmarks too: run one alone to measure it.
inline double peakMegabytes() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:")) return std::atof(line.c_str() + 6) / 1024;
    return 0;
}
