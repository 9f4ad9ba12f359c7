#pragma once

// The render's messages. Without a ProgressCallback nothing is printed.

#include "sdk/progress/progress_callback.h"

namespace KUtils::gpu {

struct Log {
    template<class... Args> void info(const char* format, Args... args) const {
        if (progress) progress->InfoMsg(format, args...);
    }
    template<class... Args> void detail(const char* format, Args... args) const {
        if (progress) progress->DetailMsg(format, args...);
    }
    // There is nothing worse than a warning: what fails on a device is rendered by the processor.
    template<class... Args> void warn(const char* format, Args... args) const {
        if (progress) progress->WarningMsg(format, args...);
    }
    bool isCancelled() const { return progress && progress->CheckForAbort(); }

    ProgressCallback* progress = nullptr;
};

} // namespace KUtils::gpu
