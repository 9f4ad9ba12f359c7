#pragma once

// Work that splits itself: a task may add tasks, and the run ends when none is left.

#include "sdk/threads/thread_manager.h"

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

namespace KUtils::raytree {

template<class Task> class TaskPool : public MultiThreaded {
public:
    // Handles one task. thread is below threadCount; without a thread manager it is 0. An exception ends the
    // run and reaches the caller of run(), which returns false after an abort.
    using Work = std::function<void(const Task&, int thread)>;

    bool run(ThreadManager* threadManager, int threadCount, ProgressCallback* callback, const Task& first,
             Work function) {
        work = std::move(function);
        tasks = {first};
        open = 1;
        failed = false;
        int unused = 0;
        if (threadManager && threadCount > 1) return threadManager->run(threadCount, this, callback, 0) == 0;
        run(&unused, &unused, 0, 1);
        return true;
    }

    void add(const Task& task) {
        std::lock_guard lock(mutex);
        tasks.push_back(task);
        open++;
        wake.notify_one();
    }

private:
    int run(int* abort, int*, int thread, int) override {
        std::unique_lock lock(mutex);
        while (true) {
            wake.wait(lock, [this] { return !tasks.empty() || open == 0 || failed; });
            if (tasks.empty() || failed) return 0;
            Task task = tasks.front();
            tasks.pop_front();
            lock.unlock();
            try {
                if (!isAborted(abort)) work(task, thread);
            } catch (...) {
                lock.lock();
                failed = true;
                wake.notify_all();
                throw;
            }
            lock.lock();
            if (--open == 0) wake.notify_all();
        }
    }

    Work work;
    std::mutex mutex;
    std::condition_variable wake;
    std::deque<Task> tasks;
    int open = 0; // tasks that wait or run
    bool failed = false;
};

} // namespace KUtils::raytree
