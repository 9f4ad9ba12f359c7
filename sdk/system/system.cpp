/*
 * Answers questions about the machine through the platform layer, and hands out memory from malloc
 * and posix_memalign. Blocks of both kinds go back through free().
 */
#include "sdk/system/system.h"

#include "platform/host.h"
#include "sdk/text/format.h"

#include <cstdint>
#include <cstdlib>
#include <string>

void* alignedMalloc(size_t size) { return KUtils::alignedMallocN(size, 128); }

void alignedFree(void* block) { std::free(block); }

// Drops what is below a megabyte, then rounds up to a multiple of step: 100 with step 16 becomes
// 112.
static int megabytes(uint64_t bytes, uint64_t step) { return int(((bytes >> 20) + step - 1) / step * step); }

int getTotalPhysicalMemoryMB() { return megabytes(platform::memory().physical, 16); }

int getTotalVirtualMemoryMB() { return megabytes(platform::memory().withSwap, 4); }

int getAvailableMemoryMB() { return megabytes(platform::memory().available, 16); }

int getComputerName(char* buffer, int& size) {
    std::string name = platform::hostName();
    // size comes in as the room in the buffer and goes out as what copyString reports.
    size = name.empty() ? 0 : KUtils::copyString(buffer, name.c_str(), size);
    return size ? 0 : -1;
}

const char* getOSVersionString() {
    // Static, so that the returned pointer stays valid after the call.
    static const std::string text = platform::systemDescription();
    return text.c_str();
}

namespace KUtils {

void* allocBytes(size_t size) { return allocArray(size, 1); }

void* allocArray(size_t count, size_t size) {
    size_t bytes; // a few more than asked
    // A product or sum that does not fit gives null instead of a block that is too small.
    bool tooMany = __builtin_mul_overflow(count, size, &bytes) || __builtin_add_overflow(bytes, 4, &bytes);
    return tooMany ? nullptr : std::malloc(bytes);
}

void freeBytes(void* block) { std::free(block); }

void* alignedMallocN(size_t size, size_t alignment) {
    void* block = nullptr;
    // Size 0 is raised to 1, since posix_memalign may answer 0 with a null pointer, which would
    // look like a failure.
    return posix_memalign(&block, alignment, size ? size : 1) == 0 ? block : nullptr;
}

void alignedFreeN(void* block) { std::free(block); }

bool getConsoleSize(int& width, int& height) { return platform::consoleSize(width, height); }

} // namespace KUtils
