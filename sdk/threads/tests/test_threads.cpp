/*
 * Tests the thread manager and the sequence with real threads. Small adapters turn lambdas into
 * jobs, procedures and loops, and the fixture gives each test a fresh pool and gathers the debug
 * output in trace. Several tests prove concurrency by blocking: bodies wait for one another or for
 * an abort, so a fault there shows as a hang and not as a failed expectation. The lambdas refer to
 * locals of the test, so a run has to be over before these go.
 */
#include "platform/debug.h"
#include "sdk/progress/progress_callback.h"
#include "sdk/threads/sequence.h"
#include "sdk/threads/thread_manager.h"
#include "sdk/types/made.h"

#include <barrier>
#include <functional>
#include <gmock/gmock.h>
#include <latch>
#include <mutex>
#include <set>
#include <thread>

using namespace KUtils;
using namespace testing;

namespace {

using Body = std::function<int(int* abort, int* progress, int index, int count)>;

struct Job : MultiThreaded {
    explicit Job(Body body) : body(std::move(body)) {}
    int run(int* abort, int* progress, int index, int count) override {
        return body(abort, progress, index, count);
    }
    Body body;
};

struct Procedure : ThreadProcedure {
    explicit Procedure(std::function<void(void*)> body) : body(std::move(body)) {}
    int run(void* parameter) override {
        body(parameter);
        return 0;
    }
    std::function<void(void*)> body;
};

struct Loop : MultiThreadedFor {
    explicit Loop(std::function<void(int)> body) : body(std::move(body)) {}
    void iteration(int index, int*, int, int) override { body(index); }
    std::function<void(int)> body;
};

// Global because the lambda that receives the debug output captures nothing; the lock is there
// since pool threads print as well.
std::mutex traceLock;
std::string trace;

class Threads : public Test {
protected:
    Threads() {
        trace.clear();
        platform::setDebugOutput([](const char* line) {
            std::lock_guard lock(traceLock);
            trace += line;
        });
    }
    ~Threads() override {
        // Done while the output is still set, so that lines printed as the pool ends are also
        // caught.
        pool.reset();
        platform::setDebugOutput(nullptr);
    }

    std::set<std::thread::id> threadsOfRun(int count) {
        std::mutex lock;
        std::set<std::thread::id> ids;
        Job job([&](int*, int*, int, int) {
            std::lock_guard guard(lock);
            ids.insert(std::this_thread::get_id());
            return 0;
        });
        EXPECT_EQ(pool->run(count, &job, nullptr, 0), 0);
        return ids;
    }

    Made<ThreadManager, deleteDefaultThreadManager> pool{newDefaultThreadManager()};
};

struct Listener : ProgressCallback {
    int Init() override { return 1; }
    int Done() override { return 1; }
    void SetTotal(int) override {}
    int GetTotal() override { return 0; }
    void SetProgress(int value) override { progress = value; }
    int GetProgress() override { return progress; }
    void SetMainTitle(const char*) override {}
    void SetProgTitle(const char*) override {}
    // Asks to stop once the reported progress reaches abortAt; the abort test expects run to
    // return this very 7.
    int CheckForAbort() override { return progress >= abortAt ? 7 : 0; }
    int GetAbort() override { return 0; }
    void SetAbort(int) override {}
    int DoesMessageProcessing() override { return 1; }
    void ProcessMessages() override { rounds++; }
    int GetPause() override { return 0; }
    void SetPause(int) override {}
    void DumpMsg(int, int level, const char* format, ...) override {
        char text[100];
        va_list arguments;
        va_start(arguments, format);
        vsnprintf(text, sizeof text, format, arguments);
        va_end(arguments);
        log += std::to_string(level) + " " + std::to_string(indent) + " " + text;
    }
    void DisableDump() override {}
    void EnableDump() override {}
    void IncMsgIndent() override { indent++; }
    void DecMsgIndent() override { indent--; }
    void ClearException() override {}
    void SetException(int, const char*) override {}

    int progress = 0, abortAt = 1000, rounds = 0, indent = 0;
    std::string log;
};

TEST_F(Threads, AllBodiesOfARunAreAtWorkTogetherAndWorkersAreUsedAgain) {
    // Nobody passes until five bodies have arrived, so running them one after another would hang.
    std::barrier together(5);
    std::mutex lock;
    std::set<int> indices;
    Job job([&](int*, int*, int index, int count) {
        together.arrive_and_wait();
        std::lock_guard guard(lock);
        indices.insert(index);
        EXPECT_EQ(count, 5);
        EXPECT_EQ(pool->getThreadIndex(), index);
        return 0;
    });
    EXPECT_EQ(pool->run(5, &job, nullptr, 0), 0);
    EXPECT_THAT(indices, ElementsAre(0, 1, 2, 3, 4));
    EXPECT_EQ(pool->getThreadIndex(), -1);

    EXPECT_EQ(threadsOfRun(0).size(), size_t(getDefaultNumThreads()));
    // After forty at once, later runs of the same size may show no thread that is not in this set.
    std::set<std::thread::id> known = threadsOfRun(40);
    for (int i = 0; i < 100; i++) EXPECT_THAT(known, IsSupersetOf(threadsOfRun(40)));
}

TEST_F(Threads, RunsAndProceduresStartInsideBusyWorkers) {
    std::atomic<int> leaves = 0;
    std::latch started(4);
    Procedure procedure([&](void* parameter) {
        EXPECT_EQ(parameter, &leaves);
        started.arrive_and_wait(); // ends only when all four run at once
    });
    Job inner([&](int*, int*, int, int) {
        leaves++;
        return 0;
    });
    Job outer([&](int*, int*, int, int) {
        EXPECT_EQ(pool->startThread(&procedure, &leaves), 0);
        // The four outer bodies run side by side; a copy keeps their inner runs from sharing one
        // object.
        Job own = inner;
        pool->run(3, &own, nullptr, 0);
        // Holds all four outer workers until the four procedures are running, so these cannot be
        // served by workers that outer has given back.
        started.wait();
        return 0;
    });
    pool->run(4, &outer, nullptr, 0);
    EXPECT_EQ(leaves, 12);
}

TEST_F(Threads, CallerReportsProgressAndForwardsAnAbort) {
    Listener listener;
    listener.abortAt = 6;
    Job job([](int* abort, int* progress, int index, int) {
        // The bodies add 1, 2 and 3, so abortAt = 6 is reached only when all have reported; then
        // they spin until the caller passes the abort on.
        addProgress(progress, index + 1);
        while (!isAborted(abort)) std::this_thread::yield();
        return 0;
    });
    EXPECT_EQ(pool->run(3, &job, &listener, 1), 7);
    EXPECT_EQ(listener.progress, 6);
    EXPECT_GE(listener.rounds, 2);
    EXPECT_EQ(listener.log, "30000 0 Setting up 3 thread(s)\n30000 0 Threads completed\n");
}

TEST_F(Threads, ExceptionOfABodyReachesTheCaller) {
    Job job([](int* abort, int*, int index, int) {
        // The other two bodies end only on an abort, so the exception must also set that flag.
        if (index == 1) throw std::runtime_error("broken");
        while (!isAborted(abort)) std::this_thread::yield();
        return 0;
    });
    EXPECT_THROW(pool->run(3, &job, nullptr, 0), std::runtime_error);
    EXPECT_EQ(threadsOfRun(3).size(), 3u);
}

TEST_F(Threads, ExceptionOfACallbackWaitsForTheBodies) {
    struct : Listener {
        int CheckForAbort() override { throw std::runtime_error("closed"); }
    } listener;
    std::atomic<int> ended = 0;
    Job job([&](int* abort, int*, int, int) {
        while (!isAborted(abort)) std::this_thread::yield();
        // Makes the bodies end well after the abort; a run that threw without waiting would leave
        // ended below 3.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        return ended++;
    });
    EXPECT_THROW(pool->run(3, &job, &listener, 0), std::runtime_error);
    EXPECT_EQ(ended, 3);
}

// Neighbouring runs share workers: a signal that comes late would end the next run before its work is done.
TEST_F(Threads, ShortRunsOneAfterTheOtherAndSideBySide) {
    auto manyRuns = [&](int runs) {
        for (int i = 0; i < runs; i++) {
            // Each body writes its own element and the sum is read after the run, so no lock is
            // needed.
            int finished[2] = {};
            Job job([&](int*, int*, int index, int) {
                finished[index] = 1;
                return 0;
            });
            pool->run(2, &job, nullptr, 0);
            ASSERT_EQ(finished[0] + finished[1], 2);
        }
    };
    // Joins at the end of the test, before the fixture takes the pool down.
    std::jthread beside(manyRuns, 10000);
    manyRuns(10000);
}

TEST_F(Threads, LoopHandsOutEveryIterationOnce) {
    for (ThreadManager* manager : {pool.get(), static_cast<ThreadManager*>(nullptr)}) {
        std::vector<int> calls(1000);
        Loop loop([&](int index) { calls[size_t(index)]++; });
        // A second run of the same object must start from index 0 again.
        for (int round = 1; round <= 2; round++) {
            EXPECT_EQ(loop.run(manager, 1000, 4, nullptr, 0), 0);
            EXPECT_THAT(calls, Each(round));
        }
        EXPECT_EQ(loop.run(manager, 0, 4, nullptr, 0), 0);
    }
}

TEST_F(Threads, ElementsOfASequenceNeverMove) {
    LockedSequence<std::pair<int, int*>> sequence(3);
    Loop loop([&](int index) {
        // The element keeps its own address, which would no longer match if it were ever moved.
        auto* element = sequence.newElement();
        *element = {index, &element->first};
    });
    loop.run(pool.get(), 1000, 4, nullptr, 0);
    ASSERT_EQ(sequence.count(), 1000);
    std::set<int> seen;
    for (int i = 0; i < 1000; i++) {
        EXPECT_EQ(sequence[i].second, &sequence[i].first);
        seen.insert(sequence[i].first);
    }
    EXPECT_EQ(seen.size(), 1000u);

    // 1000 / 3 = 333, so the append starts inside block 333, behind its one used element, and goes
    // on into new blocks.
    sequence.append(500, pool.get(), [](auto& element, int i) { element = {i, &element.first}; });
    ASSERT_EQ(sequence.count(), 1500);
    EXPECT_EQ(sequence[0].second, &sequence[0].first);
    for (int i = 0; i < 500; i++) EXPECT_EQ(sequence[1000 + i].first, i);
    EXPECT_THROW(sequence.append(500, pool.get(),
                                 [](auto&, int i) {
                                     if (i == 400) throw "full";
                                 }),
                 const char*);
    // 1500 elements fill 500 blocks exactly. The failed append had made room for 167 more; these
    // are dropped and the count stays, so the next element gets index 1500.
    EXPECT_EQ(sequence.count(), 1500);
    sequence.newElement()->first = 7;
    EXPECT_EQ(sequence[1500].first, 7);
    sequence.freeMem();
    EXPECT_EQ(sequence.getMemUsage(), 0);
    // New blocks are zeroed, so the pointer is null before anybody writes it.
    EXPECT_EQ(sequence.newElement()->second, nullptr);
}

TEST_F(Threads, TerminatedPoolLeavesAHangingProcedureAlone) {
    pool->terminateThreads(false);
    EXPECT_EQ(trace, "[WinThreadManager] Terminating 0 threads\n"
                     "[WinThreadManager] All threads terminated\n");

    auto traced = [](const char* line) {
        std::lock_guard lock(traceLock);
        return trace.find(line) != std::string::npos;
    };
    std::latch release(1);
    Procedure procedure([&](void*) { release.wait(); });
    pool->startThread(&procedure, nullptr);
    // The procedure still waits for release, so this call has to give up on it after a timeout.
    pool->terminateThreads(true);
    EXPECT_TRUE(traced("Thread did not terminate for the timeout interval\n"));
    EXPECT_EQ(threadsOfRun(2).size(), 2u);
    pool.reset();
    // Cleared so that the line awaited below can only come from the released thread.
    trace.clear();
    // The thread outlives its pool but still uses release and procedure, so the test waits for its
    // line before these go.
    release.count_down();
    while (!traced("Terminating thread 0\n")) std::this_thread::yield();
}

} // namespace
