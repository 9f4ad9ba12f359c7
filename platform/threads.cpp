#include "platform/threads.h"

#include <algorithm>
#include <climits>
#include <csignal>
#include <cstdio>
#include <memory>
#include <sched.h>
#include <unistd.h>

namespace platform {

namespace {

using Body = std::function<void()>;

void* enter(void* body) {
    std::unique_ptr<Body> own(static_cast<Body*>(body));
    (*own)();
    return nullptr;
}

} // namespace

bool Thread::start(Body body, size_t stackSize) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    if (stackSize) {
        size_t page = size_t(sysconf(_SC_PAGESIZE));
        size_t smallest = std::max(size_t(sysconf(_SC_THREAD_STACK_MIN)), size_t(64) << 10);
        pthread_attr_setstacksize(&attributes, (std::max(stackSize, smallest) + page - 1) / page * page);
    }
    auto own = std::make_unique<Body>(std::move(body));
    bool started = pthread_create(&handle, &attributes, enter, own.get()) == 0;
    if (started) own.release();
    pthread_attr_destroy(&attributes);
    return started;
}

bool Thread::tryJoin() { return pthread_tryjoin_np(handle, nullptr) == 0; }

void Thread::detach() { pthread_detach(handle); }

Interruptible::Interruptible() : id(gettid()) {}

// SIGURG tells of urgent data on sockets. Hardly any program uses it, and without a handler it does nothing,
// so it can wake a thread from its system call.
void Interruptible::interrupt() const {
    static constexpr auto ignore = +[](int) {};
    struct sigaction action = {};
    sigaction(SIGURG, nullptr, &action);
    if (action.sa_handler != SIG_DFL && action.sa_handler != ignore) return;
    action.sa_handler = ignore;
    action.sa_flags = 0;
    sigaction(SIGURG, &action, nullptr);
    tgkill(getpid(), id, SIGURG);
}

bool isMainThread() { return gettid() == getpid(); }

void setThreadName(const char* name) {
    char cut[16];
    std::snprintf(cut, sizeof cut, "%s", name);
    pthread_setname_np(pthread_self(), cut);
}

// Low priority is the batch class: any process may leave that again, but not lower a nice value that it has
// raised.
void setLowThreadPriority(bool low) {
    sched_param parameter = {};
    pthread_setschedparam(pthread_self(), low ? SCHED_BATCH : SCHED_OTHER, &parameter);
}

int processorCount() { return std::max(1, int(sysconf(_SC_NPROCESSORS_ONLN))); }

} // namespace platform
