#pragma once

// Semaphores, events and memory that processes share by name. An object lives as long as a process has it
// open, however that process ends: the next one to ask for the name then gets it new. Global objects are open
// to every user, the others to their own. What cannot be made answers false and null.

#include <cstddef>
#include <cstdint>
#include <string>

namespace platform {

constexpr int waitForever = 999666111; // milliseconds that stand for no limit

// Shared memory that was made by the first process and is known to all that opened it since.
class SharedFile {
public:
    SharedFile() = default;
    SharedFile(const SharedFile&) = delete;
    SharedFile& operator=(const SharedFile&) = delete;
    ~SharedFile() { close(); }

    // The first one fills in the beginning; null when the name stands for something smaller.
    void* open(const char* name, size_t size, bool global, const void* beginning = nullptr,
               size_t length = 0);
    bool close();
    void* data() const { return memory; }

private:
    bool openFile(const std::string& path, bool global);
    void* map(size_t size, const void* beginning, size_t length);

    std::string path;
    int file = -1;
    void* memory = nullptr;
    size_t mapped = 0;
};

// What a semaphore or an event shares.
struct SharedCounter {
    enum Kind : int32_t { semaphore = 1, autoReset, manualReset } kind;
    int32_t value;
};

} // namespace platform

// Lets one process at a time into the code between wait and release; each further release lets in one more.
class IPCSemaphore {
public:
    void create(const char* name, bool global); // starts at 1 and counts to 255
    bool wait(int timeoutMs);
    bool release();
    bool close() { return file.close(); }

private:
    platform::SharedFile file;
};

class IPCEvent {
public:
    // An event without manualReset lets one waiter through each time that it is set. If an event of that name
    // exists, it keeps its own kind.
    void create(const char* name, bool manualReset, bool global);
    bool wait(int timeoutMs);
    bool set();
    bool reset();
    bool close() { return file.close(); }

private:
    platform::SharedFile file;
};

class IPCSharedMemory {
public:
    void create(const char* name, uint32_t size, bool global);
    void* view() const { return file.data(); }
    bool isValid() const { return file.data(); }
    uint32_t size() const { return bytes; }
    void close() { file.close(); }

private:
    platform::SharedFile file;
    uint32_t bytes = 0;
};
