/*
 * Passes numbered slots from producers to worker threads, with one mutex over all shared state. A
 * slot number goes from freeSlots through acquireSlot() to the producer, through submit() into
 * jobs, and then to run(), which does the job unlocked and gives the slot back.
 */
#include "imageio/klimg/job_queue.h"

#include <algorithm>
#include <cstdint>
#include <numeric>

bool JobQueue::setThreadManager(KUtils::ThreadManager* other) {
    std::lock_guard lock(mutex);
    if (users > 0) return false;
    if (!other && ownManager) return true;
    ownManager.reset(other ? nullptr : newDefaultThreadManager());
    manager = other ? other : ownManager.get();
    return true;
}

bool JobQueue::start(int threads, int capacity) {
    if (threads <= 0) threads = getDefaultNumThreads();
    capacity = std::max(capacity, threads + 1);
    std::unique_lock lock(mutex);
    // A finish() under way still waits for its workers to leave; starting now would reset the
    // count they are lowering.
    workerLeft.wait(lock, [this] { return !stopping; });
    if (users++) return false;
    slots.resize(size_t(capacity));
    freeSlots.resize(slots.size());
    // Filled from the back: capacity 3 gives 2, 1, 0, so acquireSlot() hands out 0 first.
    std::iota(freeSlots.rbegin(), freeSlots.rend(), 0);
    // New threads block in run() until this lock is released, so they see the final count.
    for (workers = 0; workers < threads; workers++)
        if (!manager || manager->startThread(this, reinterpret_cast<void*>(intptr_t(workers)))) break;
    return true;
}

bool JobQueue::finish() {
    std::unique_lock lock(mutex);
    if (users <= 0 || --users) return false;
    stopping = true;
    jobAdded.notify_all();
    workerLeft.wait(lock, [this] { return !workers; });
    stopping = false;
    workerLeft.notify_all(); // wakes those who wait in start()
    return true;
}

int JobQueue::getWorkerCount() {
    std::lock_guard lock(mutex);
    return workers;
}

int JobQueue::acquireSlot() {
    std::unique_lock lock(mutex);
    slotFree.wait(lock, [this] { return !freeSlots.empty(); });
    int slot = freeSlots.back();
    freeSlots.pop_back();
    return slot;
}

void JobQueue::releaseSlot(int slot) {
    std::lock_guard lock(mutex);
    freeSlots.push_back(slot);
    slotFree.notify_one();
}

void JobQueue::submit(JobGroup* group, int slot, void* userData) {
    std::lock_guard lock(mutex);
    slots[size_t(slot)] = {userData, group ? group : &defaultGroup};
    slots[size_t(slot)].group->jobs++;
    jobs.push_back(slot);
    jobAdded.notify_one();
}

void JobQueue::waitGroup(JobGroup* group) {
    std::unique_lock lock(mutex);
    groupDone.wait(lock, [&] { return !(group ? group : &defaultGroup)->jobs; });
}

int JobQueue::run(void* worker) {
    std::unique_lock lock(mutex);
    while (true) {
        // Stopping alone does not end a worker: jobs that are still queued are done first.
        jobAdded.wait(lock, [this] { return !jobs.empty() || stopping; });
        if (jobs.empty()) break;
        const int index = jobs.front();
        const Slot slot = slots[size_t(index)];
        jobs.pop_front();
        lock.unlock();
        processJob(int(reinterpret_cast<intptr_t>(worker)), index, slot.userData);
        lock.lock();
        // Lowered after processJob() has returned, so waitGroup() cannot return while a job of the
        // group still runs.
        if (--slot.group->jobs == 0) groupDone.notify_all();
        freeSlots.push_back(index);
        slotFree.notify_one();
    }
    workers--;
    workerLeft.notify_all();
    return 0;
}
