#pragma once

// Faults of the processor, such as a read from nowhere, for the threads that ask to be told.

namespace platform {

// As crash reports have always numbered them.
enum FaultCode : unsigned {
    accessViolation = 0xC0000005,
    illegalInstruction = 0xC000001D,
    arithmeticFault = 0xC0000094,
};

// Runs in place of the instruction that failed, and leaves by throwing.
using FaultTranslator = void (*)(unsigned code, const void* address);
// For the calling thread; null: none. Gives the one before. The faults of all other threads go to whoever had
// them before.
FaultTranslator setFaultTranslator(FaultTranslator);

// The text and the calling thread's stack, into a new file that only the user can read. Whatever stood under
// that name is removed, not followed.
bool writeStackFile(const char* path, const char* text);

} // namespace platform
