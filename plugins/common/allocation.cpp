// operator new of the plug-in libraries. Out of memory, it throws a text, as its callers expect, that says
// how much was asked for.

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // the sanitizers bring their own

#include <malloc.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <new>

namespace {

unsigned clamp32(size_t bytes) { return unsigned(std::min<size_t>(bytes, UINT32_MAX)); }

[[noreturn]] void reportFailure(size_t size) {
    thread_local char text[512]; // stays readable while the exception is under way
    const struct mallinfo2 heap = mallinfo2();
    std::snprintf(
        text, sizeof text,
        "Memory allocation failure; %u bytes requested; %u bytes already in heap; %u bytes free heap space.",
        clamp32(size), clamp32(heap.arena + heap.hblkhd), clamp32(heap.fordblks));
    throw static_cast<const char*>(text);
}

void* allocate(size_t size) {
    void* memory = std::malloc(std::max<size_t>(size, 1));
    if (!memory) reportFailure(size);
    return memory;
}

} // namespace

void* operator new(size_t size) { return allocate(size); }
void* operator new[](size_t size) { return allocate(size); }

// One library may free what another has allocated, so all of them use the C library's malloc and free.
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete[](void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }
void operator delete[](void* memory, size_t) noexcept { std::free(memory); }

#endif
