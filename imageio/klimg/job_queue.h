#pragma once

// For programs that link this library; the renderer does not use it.
//
// A producer fills numbered slots with jobs, workers process them; there are only so many slots, so that a
// fast producer waits. For each job: acquireSlot(), then submit() or releaseSlot().

#include "sdk/threads/thread_manager.h"
#include "sdk/types/made.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

struct JobGroup {
    int jobs = 0; // that are not done
};

class JobQueue : public KUtils::ThreadProcedure {
public:
    JobQueue() = default;
    JobQueue(const JobQueue&) = delete;
    JobQueue& operator=(const JobQueue&) = delete;
    virtual ~JobQueue() = default;

    virtual void processJob(int worker, int slot, void* userData) = 0; // must not throw

    // Null: the queue makes one of its own. False while it is in use.
    bool setThreadManager(KUtils::ThreadManager*);

    // The workers run from the first user's start to the last user's finish. True: this call started or
    // stopped them. 0 threads: the default number.
    bool start(int threads, int capacity);
    bool finish();
    int getWorkerCount(); // those that could be started

    int acquireSlot();
    void releaseSlot(int slot);
    void submit(JobGroup*, int slot, void* userData); // null: the default group
    void waitGroup(JobGroup* = nullptr);

private:
    struct Slot {
        void* userData = nullptr;
        JobGroup* group = nullptr;
    };

    int run(void* worker) override;

    std::mutex mutex;
    std::condition_variable slotFree, jobAdded, groupDone, workerLeft;
    int users = 0, workers = 0;
    bool stopping = false;
    std::vector<Slot> slots;
    std::vector<int> freeSlots;
    std::deque<int> jobs;
    JobGroup defaultGroup;
    KUtils::ThreadManager* manager = nullptr;
    KUtils::Made<KUtils::ThreadManager, deleteDefaultThreadManager> ownManager; // when nobody gave one
};
