#pragma once

// Held by many readers, or by one thread that may take it again in either way.

#include <condition_variable>
#include <mutex>

namespace KUtils {

class SceneLock {
public:
    void lock() {
        mutex.lock();
        unread.wait(mutex, [&] { return depth > 0 || readers == 0; });
        depth++;
    }
    void unlock() {
        depth--;
        mutex.unlock();
    }
    void lock_shared() {
        std::lock_guard guard(mutex);
        readers++;
    }
    void unlock_shared() {
        std::lock_guard guard(mutex);
        if (--readers == 0) unread.notify_all();
    }

private:
    std::recursive_mutex mutex;
    std::condition_variable_any unread;
    int readers = 0, depth = 0;
};

} // namespace KUtils
