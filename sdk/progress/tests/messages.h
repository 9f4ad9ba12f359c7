#pragma once

// Remembers all that is said, by whatever thread.

#include "sdk/progress/simplified_progress.h"

struct Messages : SimplifiedProgressCallback {
    void WriteLine(const char* line) override {
        std::lock_guard lock(mutex);
        text += line;
    }
    std::mutex mutex;
    std::string text;
};
