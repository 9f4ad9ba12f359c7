#include "platform/ipc.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <linux/futex.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace platform {

namespace {

// SharedFile locks two bytes of its file: `gate` while it makes or removes the object, `users` while it is
// open. The system frees the locks of a process that crashes.
enum : off_t { gate = 0, users = 1 };

bool lock(int file, off_t byte, short type, bool wait) {
    struct flock range = {};
    range.l_type = type;
    range.l_whence = SEEK_SET;
    range.l_start = byte;
    range.l_len = 1;
    int result;
    do result = fcntl(file, wait ? F_OFD_SETLKW : F_OFD_SETLK, &range);
    while (result != 0 && errno == EINTR);
    return result == 0;
}

std::string pathOf(const char* name, bool global) {
    std::string path = global ? "Global\\" + std::string(name, strnlen(name, 248)) : name;
    std::replace(path.begin(), path.end(), '/', '_');
    return "/" + path;
}

} // namespace

void* SharedFile::open(const char* name, size_t size, bool global, const void* beginning, size_t length) {
    close();
    path = pathOf(name, global);
    if (!openFile(path, global)) return nullptr;
    memory = map(size, beginning, length);
    lock(file, gate, F_UNLCK, false);
    if (!memory) close();
    return memory;
}

// Leaves the gate locked: only one process at a time makes or removes the object.
bool SharedFile::openFile(const std::string& path, bool global) {
    while (true) {
        file = shm_open(path.c_str(), O_RDWR, 0);
        if (file < 0 && errno == ENOENT) {
            file = shm_open(path.c_str(), O_RDWR | O_CREAT | O_EXCL, 0600);
            if (file >= 0 && global) fchmod(file, 0666);
            if (file < 0 && errno == EEXIST) continue;
        }
        struct stat status;
        if (file < 0) return false;
        if (lock(file, gate, F_WRLCK, true) && fstat(file, &status) == 0) {
            if (status.st_nlink > 0 && (global || status.st_uid == geteuid())) return true;
            if (status.st_nlink == 0) { // its last user removed it in this moment
                ::close(file);
                continue;
            }
        }
        ::close(file);
        file = -1;
        return false;
    }
}

void* SharedFile::map(size_t size, const void* beginning, size_t length) {
    lock(file, users, F_RDLCK, true);
    if (lock(file, users, F_WRLCK, false)) { // nobody else: whatever it holds was left behind
        // The room is taken now, since a page that is missing later would end the process.
        if (ftruncate(file, 0) != 0 || posix_fallocate(file, 0, off_t(size)) != 0) return nullptr;
        if (length && pwrite(file, beginning, length, 0) != ssize_t(length)) return nullptr;
        lock(file, users, F_RDLCK, true);
    }
    struct stat status;
    if (fstat(file, &status) != 0 || status.st_size < off_t(size)) return nullptr;
    void* address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (address == MAP_FAILED) return nullptr;
    mapped = size;
    return address;
}

bool SharedFile::close() {
    if (file < 0) return false;
    if (memory) munmap(memory, mapped);
    memory = nullptr;
    lock(file, gate, F_WRLCK, true);
    if (lock(file, users, F_WRLCK, false)) shm_unlink(path.c_str());
    ::close(file);
    file = -1;
    return true;
}

namespace {

SharedCounter* counterOf(const SharedFile& file) { return static_cast<SharedCounter*>(file.data()); }

// Semaphores, events and shared memory have one set of names: opening a name as another kind fails.
void openCounter(SharedFile& file, const char* name, bool global, SharedCounter start) {
    file.open(name, sizeof start, global, &start, sizeof start);
    const SharedCounter* counter = counterOf(file);
    if (!counter || counter->kind == start.kind) return;
    if (start.kind == SharedCounter::semaphore ||
        (counter->kind != SharedCounter::autoReset && counter->kind != SharedCounter::manualReset))
        file.close();
}

// Waits until the counter is above 0 and takes 1. No lock is held while it waits, so a process that crashes
// blocks nobody.
bool take(SharedCounter* counter, int timeoutMs) {
    using namespace std::chrono;
    if (!counter) return false;
    std::atomic_ref value(counter->value);
    auto deadline = steady_clock::now() + milliseconds(timeoutMs);
    while (true) {
        int32_t seen = value;
        while (seen > 0)
            if (counter->kind == SharedCounter::manualReset || value.compare_exchange_weak(seen, seen - 1))
                return true;
        timespec rest = {};
        if (timeoutMs != waitForever) {
            auto left = duration_cast<nanoseconds>(deadline - steady_clock::now()).count();
            if (left <= 0) return false;
            rest = {.tv_sec = left / 1'000'000'000, .tv_nsec = left % 1'000'000'000};
        }
        syscall(SYS_futex, &counter->value, FUTEX_WAIT, seen, timeoutMs == waitForever ? nullptr : &rest,
                nullptr, 0);
    }
}

void wakeAll(SharedCounter* counter) {
    syscall(SYS_futex, &counter->value, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
}

} // namespace

} // namespace platform

using namespace platform;

void IPCSemaphore::create(const char* name, bool global) {
    openCounter(file, name, global, {SharedCounter::semaphore, 1});
}

bool IPCSemaphore::wait(int timeoutMs) { return take(counterOf(file), timeoutMs); }

bool IPCSemaphore::release() {
    SharedCounter* counter = counterOf(file);
    if (!counter) return false;
    std::atomic_ref value(counter->value);
    int32_t seen = value;
    do
        if (seen >= 255) return false;
    while (!value.compare_exchange_weak(seen, seen + 1));
    wakeAll(counter);
    return true;
}

void IPCEvent::create(const char* name, bool manualReset, bool global) {
    openCounter(file, name, global, {manualReset ? SharedCounter::manualReset : SharedCounter::autoReset, 0});
}

bool IPCEvent::wait(int timeoutMs) { return take(counterOf(file), timeoutMs); }

bool IPCEvent::set() {
    SharedCounter* counter = counterOf(file);
    if (!counter) return false;
    std::atomic_ref(counter->value) = 1;
    wakeAll(counter);
    return true;
}

bool IPCEvent::reset() {
    SharedCounter* counter = counterOf(file);
    if (counter) std::atomic_ref(counter->value) = 0;
    return counter;
}

void IPCSharedMemory::create(const char* name, uint32_t size, bool global) {
    bytes = size;
    file.open(name, size, global);
}
