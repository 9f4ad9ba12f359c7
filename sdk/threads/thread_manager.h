#pragma once

// The pool of worker threads: a job runs on n threads at once while its caller waits and keeps the user
// interface alive, a procedure runs on one worker while its caller goes on. Both may be called from workers,
// nested, and never queue behind busy ones.

#include <atomic>

namespace KUtils {

class ProgressCallback;

// How a running job looks at its abort flag and counts finished work; other threads use both at the same
// time.
inline int isAborted(int* abort) { return std::atomic_ref(*abort).load(std::memory_order_relaxed); }
inline void addProgress(int* progress, int units = 1) {
    std::atomic_ref(*progress).fetch_add(units, std::memory_order_relaxed);
}

class MultiThreaded {
public:
    // One call on each of threadCount workers at the same time. An exception aborts the job and reaches the
    // caller.
    virtual int run(int* abort, int* progress, int threadIndex, int threadCount) = 0;
    virtual const char* getThreadName() { return nullptr; }

    int done = 0, abort = 0;
};

class ThreadProcedure {
public:
    virtual int run(void* parameter) = 0;
    virtual const char* getThreadName() { return nullptr; }
};

class ThreadManager {
public:
    virtual void terminateThreads(bool force) = 0;
    // threadCount 0: the default count. The job's abort value, 0 when it came to its end.
    virtual int run(int threadCount, MultiThreaded*, ProgressCallback*, int reportProgress) = 0;
    virtual void setLowPriority(bool) = 0;
    virtual int startThread(ThreadProcedure*, void* parameter) = 0;
    virtual void setStackSize(unsigned size) = 0;
    virtual int getThreadIndex() = 0; // -1 on a thread that is no worker
};

// Iterations are handed out one at a time, in increasing order.
class MultiThreadedFor : public MultiThreaded {
public:
    int run(int* abort, int* progress, int threadIndex, int threadCount) override;
    virtual void iteration(int index, int* abort, int threadIndex, int threadCount) = 0;

    int run(ThreadManager*, int iterations, int threadCount, ProgressCallback*, int reportProgress);

private:
    std::atomic<int> next = 0;
    int iterations = 0;
};

// work(i) for every i below count, on as many workers as there are processors; without a manager on this
// thread.
template<class Work> void parallelFor(ThreadManager* manager, int count, const Work& work) {
    struct Job final : MultiThreadedFor {
        explicit Job(const Work& work) : work(work) {}
        void iteration(int i, int*, int, int) override { work(i); }
        const Work& work;
    } job(work);
    static_cast<MultiThreadedFor&>(job).run(count > 1 ? manager : nullptr, count, 0, nullptr, 0);
}

ThreadManager* newDefaultThreadManager();
void deleteDefaultThreadManager(ThreadManager*);

// KELO_NUM_THREADS when that is a positive number, else the processors; read once when the library loads.
int getDefaultNumThreads();

} // namespace KUtils

using KUtils::deleteDefaultThreadManager;
using KUtils::getDefaultNumThreads;
using KUtils::newDefaultThreadManager;
