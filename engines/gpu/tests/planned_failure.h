#pragma once

// The calls that a test wants to fail.

#include <mutex>
#include <string>

#define EXPORTED extern "C" [[gnu::visibility("default")]]

class PlannedFailure {
public:
    // After so many that succeed, so many fail.
    void plan(const char* name, int after, int times, int status) {
        const std::lock_guard lock(mutex);
        failing = name;
        first = after;
        count = times;
        failure = status;
        seen = 0;
    }

    // 0 for one that is to succeed.
    int getStatus(const char* call) {
        const std::lock_guard lock(mutex);
        if (call != failing) return 0;
        const int number = seen++;
        return number >= first && number - first < count ? failure : 0;
    }

    int countCalls() {
        const std::lock_guard lock(mutex);
        return seen;
    }

private:
    std::mutex mutex;
    std::string failing;
    int first = 0, count = 0, failure = 0, seen = 0;
};
