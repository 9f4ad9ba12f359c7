#pragma once

// Faults of the processor, such as a read from nowhere, for the threads that ask to be told.

namespace platform {

// These numbers are those of the crash reports.
enum FaultCode : unsigned {
    accessViolation = 0xC0000005,
    illegalInstruction = 0xC000001D,
    arithmeticFault = 0xC0000094,
};

// A translator runs in place of the instruction that failed, and leaves by throwing.
using FaultTranslator = void (*)(unsigned code, const void* address);
// Installs a translator for the calling thread (null: none) and returns the one before. Faults of other
// threads go to the handlers that were there before this library.
FaultTranslator setFaultTranslator(FaultTranslator);

// The text and the calling thread's stack, into a new file that only the user can read. Whatever stood under
// that name is removed, not followed.
bool writeStackFile(const char* path, const char* text);

} // namespace platform
