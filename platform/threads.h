#pragma once

#include <cstddef>
#include <functional>
#include <pthread.h>

namespace platform {

// A thread that is either joined or left to itself.
class Thread {
public:
    // stackSize 0: the system's default. False when the system gives no further thread.
    bool start(std::function<void()> body, size_t stackSize = 0);
    bool tryJoin(); // true once the thread has ended and is gone
    void detach();

private:
    pthread_t handle = {};
};

// Names the thread that makes it, so that others can end the system call in which that thread waits, as a
// signal does.
class Interruptible {
public:
    Interruptible();
    void interrupt() const; // nothing when the thread is gone, or the program has its own use for the signal

private:
    const int id;
};

// Both set up the calling thread. Debuggers and top show the first 15 characters of a name.
void setThreadName(const char* name);
void setLowThreadPriority(bool low);

bool isMainThread();
int processorCount();

} // namespace platform
