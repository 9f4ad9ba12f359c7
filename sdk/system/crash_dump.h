#pragma once

// A thread that installs the translator leaves a dump when it crashes, and the crash becomes a thrown text:
// "Unhandled exception c0000005".
//
// Compilers expect exceptions from calls only. Where the failing instruction stands in a function that has
// something to clean up and was not built with -fnon-call-exceptions, the process ends once the dump is
// written.

#include "platform/faults.h"

platform::FaultTranslator installCrashDumpTranslator(); // gives the thread's translator before

// Writes name.dmp into the temporary folder, once for each library and process: code, address and stack as
// text.
void writeCrashDump(const char* name, unsigned code, const void* address);
[[noreturn]] void translateStructuredException(unsigned code, const void* address);
