#pragma once

#include "kelo/ray.h"
#include "sdk/progress/progress_callback.h"
#include "sdk/threads/thread_manager.h"

namespace KUtils {

// What every ray tree answers to its owner.
class GeomTreeBase {
public:
    virtual ~GeomTreeBase() = default;
    virtual void freeMem() = 0;
    virtual int64_t getMemUsage() = 0;
    // threadCount 0: the default count. Without a thread manager the calling thread builds.
    virtual void build(ProgressCallback*, ThreadManager*, int threadCount, int freeWorkersAfter) = 0;
};

} // namespace KUtils
