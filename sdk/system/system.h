#pragma once

// What the machine is and has, and memory on 128-byte boundaries. Most of these functions are for programs
// that link this library; the renderer does not use them.

#include <cmath>
#include <cstddef>

void* alignedMalloc(size_t size); // null when there is no more
void alignedFree(void* block);

int getTotalPhysicalMemoryMB();
int getTotalVirtualMemoryMB();
int getAvailableMemoryMB();

int getComputerName(char* buffer, int& size); // in lower case; -1 and a size of 0 when it has no name
const char* getOSVersionString();

namespace KUtils {

void* allocBytes(size_t size);
void* allocArray(size_t count, size_t size); // not cleared
void freeBytes(void* block);

void* alignedMallocN(size_t size, size_t alignment); // a power of two from 8 up
void alignedFreeN(void* block);

bool getConsoleSize(int& width, int& height); // false without a console

inline int fastFloor(float x) { return int(std::floor(x)); }
inline float fmodFloat(float a, float b) { return std::fmod(a, b); }

} // namespace KUtils
