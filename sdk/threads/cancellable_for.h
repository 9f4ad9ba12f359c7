#pragma once

// A parallelFor that the user can cancel.

#include "sdk/progress/progress_callback.h"
#include "sdk/threads/thread_manager.h"

namespace KUtils {

// False: the rest has been left out, because the callback says stop.
template<class Work>
bool cancellableFor(ThreadManager* manager, int count, const Work& work, ProgressCallback* callback) {
    std::atomic<bool> cancelled = false;
    parallelFor(manager, count, [&](int i) {
        if (callback && callback->GetAbort()) cancelled = true;
        if (!cancelled) work(i);
    });
    return !cancelled;
}

} // namespace KUtils
