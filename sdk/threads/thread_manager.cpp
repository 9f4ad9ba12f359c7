/*
 * Keeps a growing pool of worker threads and lends them to jobs and procedures. run takes idle
 * workers, starts new ones when there are too few, posts one Task to each and then waits on a Run
 * object on its own stack, reporting progress and passing on aborts about every 200 ms.
 * startThread posts a single Task and returns at once. A worker copies its Task, carries it out,
 * marks itself idle and only then tells the Run. Exceptions from a job are kept in the Run and
 * rethrown to the caller once all its workers are done.
 */
#include "sdk/threads/thread_manager.h"

#include "platform/environment.h"
#include "platform/events.h"
#include "platform/threads.h"
#include "sdk/progress/progress_callback.h"
#include "sdk/text/format.h"

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <exception>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace KUtils {

namespace {

using namespace std::chrono_literals;

// One call of ThreadManager::run, shared by its caller and its workers.
class Run {
public:
    Run(MultiThreaded& job, int threadCount)
        : job(job), progress(size_t(threadCount)), working(threadCount) {}

    void execute(int index) {
        // A job aborted before this worker got going is skipped here; the worker still calls
        // finishOne, so the caller's count comes out right.
        if (isAborted(&job.abort)) return;
        try {
            if (const char* name = job.getThreadName()) platform::setThreadName(name);
            job.run(&job.abort, &progress[size_t(index)].done, index, int(progress.size()));
        } catch (...) {
            fail();
        }
    }

    // Aborts the job with the exception that is being handled.
    void fail() {
        std::lock_guard lock(mutex);
        if (!failure) failure = std::current_exception();
        setAbort(1);
    }

    // Once the last worker lets go of the lock, the caller may return and delete this object.
    void finishOne() {
        std::lock_guard lock(mutex);
        if (--working == 0) finished.notify_one();
    }

    bool waitFor(std::chrono::milliseconds time) {
        std::unique_lock lock(mutex);
        return finished.wait_for(lock, time, [this] { return working == 0; });
    }

    int done() const {
        int sum = job.done;
        for (const Progress& one : progress) sum += __atomic_load_n(&one.done, __ATOMIC_RELAXED);
        return sum;
    }

    void setAbort(int value) { __atomic_store_n(&job.abort, value, __ATOMIC_RELAXED); }

    std::exception_ptr failure;

private:
    // Render threads count in inner loops: each counter has a cache line of its own.
    struct alignas(128) Progress {
        int done = 0;
    };

    MultiThreaded& job;
    std::vector<Progress> progress;
    std::mutex mutex;
    std::condition_variable finished;
    int working;
};

// Work for one worker: with run set it is thread index of that job, otherwise procedure is called
// with parameter.
struct Task {
    Run* run = nullptr;
    ThreadProcedure* procedure = nullptr;
    void* parameter = nullptr;
    int index = 0;
    bool lowPriority = false;
};

class Worker {
public:
    explicit Worker(const ThreadManager* manager) : manager(manager) {}

    // The thread owns its Worker too, since it may outlive the manager.
    static bool start(const std::shared_ptr<Worker>& worker, size_t stackSize) {
        return worker->thread.start([worker] { worker->serve(); }, stackSize);
    }

    bool take() { return !busy.exchange(true); }
    void giveBack() { busy = false; }

    // Only for a worker the caller has taken: there is room for one task, and a second post before
    // the first is picked up would replace it.
    void post(const Task& next) {
        std::lock_guard lock(mutex);
        task = next;
        posted = true;
        wake.notify_one();
    }

    void quit() {
        std::lock_guard lock(mutex);
        quitting = true;
        wake.notify_one();
    }

    static thread_local Worker* current;

    const ThreadManager* const manager;
    int index = 0;
    platform::Thread thread;

private:
    void serve() {
        current = this;
        while (waitForTask()) execute();
        debugPrintf("[WinThreadManager] Terminating thread %i\n", index);
    }

    bool waitForTask() {
        std::unique_lock lock(mutex);
        wake.wait(lock, [this] { return posted || quitting; });
        // A task posted before quit is still carried out, because posted decides the result; the
        // loop in serve ends on the next wait, when only quitting is set.
        return std::exchange(posted, false);
    }

    void execute() {
        // The copy is needed because after giveBack another caller may post and overwrite task
        // while this call still uses own.run.
        Task own = task;
        index = own.index;
        if (std::exchange(lowPriority, own.lowPriority) != own.lowPriority)
            platform::setLowThreadPriority(own.lowPriority);
        if (own.run) {
            own.run->execute(own.index);
        } else {
            if (const char* name = own.procedure->getThreadName()) platform::setThreadName(name);
            own.procedure->run(own.parameter);
        }
        // The worker counts as idle before its caller hears that the work is done, so that the next run finds
        // it.
        giveBack();
        if (own.run) own.run->finishOne();
    }

    std::mutex mutex;
    std::condition_variable wake;
    // Starts out busy, so a new worker belongs to the call that made it and no other can take it
    // from the list.
    std::atomic<bool> busy = true;
    Task task;
    bool posted = false, quitting = false, lowPriority = false;
};

thread_local Worker* Worker::current = nullptr;

class WinThreadManager final : public ThreadManager {
public:
    WinThreadManager() { debugPrintf("[WinThreadManager] Constructor.\n"); }
    ~WinThreadManager() {
        debugPrintf("[WinThreadManager] Destructor.\n");
        terminateThreads(false);
    }

    void terminateThreads(bool force) override {
        debugPrintf("[WinThreadManager] Terminating %i threads\n", int(workers.size()));
        for (const auto& worker : workers) worker->quit();
        for (const auto& worker : workers) {
            debugPrintf("[WinThreadManager] Waiting for KGL thread to finish...\n");
            waitForEnd(*worker, force);
        }
        workers.clear();
        debugPrintf("[WinThreadManager] All threads terminated\n");
    }

    int run(int threadCount, MultiThreaded* job, ProgressCallback* callback, int reportProgress) override {
        if (threadCount <= 0) threadCount = getDefaultNumThreads();
        job->abort = job->done = 0;
        std::vector<Worker*> taken = takeWorkers(threadCount);
        if (taken.empty())
            throw std::system_error(EAGAIN, std::generic_category(), "Could not start a worker thread");
        if (callback) {
            callback->DumpMsg(0, messageThreadPool, "Setting up %i thread(s)\n", threadCount);
            callback->IncMsgIndent();
        }

        // Lives on this stack, so once tasks are posted the function must not be left before
        // waitFor has returned true.
        Run run(*job, threadCount);
        for (int i = 0; i < threadCount; i++)
            taken[size_t(i)]->post({.run = &run, .index = i, .lowPriority = lowPriority});

        const bool pumps = callback && callback->DoesMessageProcessing();
        while (!run.waitFor(200ms)) {
            if (!callback) continue;
            try {
                if (reportProgress) callback->SetProgress(run.done());
                if (int abort = callback->CheckForAbort()) run.setAbort(abort);
                if (pumps) callback->ProcessMessages();
            } catch (...) { // the workers still use what lies on this stack
                run.fail();
            }
        }
        if (callback) {
            callback->DecMsgIndent();
            callback->DumpMsg(0, messageThreadPool, "Threads completed\n");
            if (pumps) callback->ProcessMessages();
        }
        // Comes after the messages, so the indent is undone for a failed job as well. No lock is
        // needed: waitFor has seen the last worker finish.
        if (run.failure) std::rethrow_exception(run.failure);
        return job->abort;
    }

    void setLowPriority(bool low) override { lowPriority = low; }

    int startThread(ThreadProcedure* procedure, void* parameter) override {
        std::vector<Worker*> taken = takeWorkers(1);
        if (taken.empty()) return -1;
        taken[0]->post({.procedure = procedure, .parameter = parameter, .lowPriority = lowPriority});
        return 0;
    }

    void setStackSize(unsigned size) override { stackSize = size; }

    int getThreadIndex() override {
        const Worker* worker = Worker::current;
        // A worker of another manager also gets -1, and a procedure from startThread gets 0, the
        // default index of its Task.
        return worker && worker->manager == this ? worker->index : -1;
    }

private:
    // Takes all or none: a job whose threads wait for each other must not start with some of them missing.
    std::vector<Worker*> takeWorkers(int count) {
        std::vector<Worker*> taken;
        taken.reserve(size_t(count));
        std::lock_guard lock(mutex);
        for (const auto& worker : workers) {
            if (int(taken.size()) == count) break;
            if (worker->take()) taken.push_back(worker.get());
        }
        // With 5 idle workers and a count of 8, three are started and stay in the pool afterwards.
        while (int(taken.size()) < count) {
            auto worker = std::make_shared<Worker>(this);
            // Room is made before the thread starts, so that emplace_back cannot throw and leave a
            // running worker outside the list.
            workers.reserve(workers.size() + 1);
            if (!Worker::start(worker, stackSize)) {
                // Workers started earlier in this call are already in the list, so they too go
                // back to the pool as idle ones.
                for (Worker* other : taken) other->giveBack();
                return {};
            }
            taken.push_back(workers.emplace_back(std::move(worker)).get());
        }
        return taken;
    }

    static void waitForEnd(Worker& worker, bool force) {
        // The two seconds count for each worker anew, so three that hang can hold up the shutdown
        // for about six.
        auto deadline = std::chrono::steady_clock::now() + 2000ms;
        while (!worker.thread.tryJoin()) {
            if (std::chrono::steady_clock::now() > deadline) {
                debugPrintf("[WinThreadManager] Thread did not terminate for the timeout interval\n");
                worker.thread.detach();
                return;
            }
            // The worker may itself be waiting for this thread to handle an event.
            if (force)
                std::this_thread::sleep_for(1ms);
            else
                platform::pumpEvents();
        }
    }

    std::mutex mutex;
    std::vector<std::shared_ptr<Worker>> workers;
    std::atomic<bool> lowPriority = false;
    std::atomic<unsigned> stackSize = 0;
};

int readDefaultNumThreads() {
    // atoi gives 0 for text without a number, so "abc" falls back to the processor count just as
    // "-3" does.
    int wanted = std::atoi(platform::getEnvironment("KELO_NUM_THREADS").value_or("").c_str());
    return wanted > 0 ? wanted : platform::processorCount();
}

const int defaultNumThreads = readDefaultNumThreads();

} // namespace

ThreadManager* newDefaultThreadManager() { return new WinThreadManager; }

// The interface has no virtual destructor, so the delete has to go through the concrete class.
void deleteDefaultThreadManager(ThreadManager* manager) { delete static_cast<WinThreadManager*>(manager); }

int getDefaultNumThreads() { return defaultNumThreads; }

int MultiThreadedFor::run(int* abort, int* progress, int threadIndex, int threadCount) {
    while (!isAborted(abort)) {
        // The atomic increment gives each index to one thread. Unless aborted, every thread draws
        // one index past the end before it stops: 10 iterations on 4 threads leave next at 14.
        int index = next++;
        if (index >= iterations) break;
        iteration(index, abort, threadIndex, threadCount);
        addProgress(progress);
    }
    return isAborted(abort);
}

int MultiThreadedFor::run(ThreadManager* manager, int count, int threadCount, ProgressCallback* callback,
                          int reportProgress) {
    iterations = count;
    next = 0;
    if (manager) return manager->run(threadCount, this, callback, reportProgress);
    // Without a manager the loop runs here as thread 0 of 1; an exception goes straight to the
    // caller and done stays 0.
    int progress = 0;
    abort = done = 0;
    return run(&abort, &progress, 0, 1);
}

} // namespace KUtils
