#pragma once

// A thread that installs the translator leaves a dump when it crashes, and the crash becomes a thrown text:
// "Unhandled exception c0000005".
//
// Compilers expect exceptions from calls only. Where the failing instruction stands in a function that has
// something to clean up and was not built with -fnon-call-exceptions, the process ends once the dump is
// written, unless it runs inside callSurvivingCrashes.

#include "platform/faults.h"

#include <functional>

platform::FaultTranslator installCrashDumpTranslator(); // gives the thread's translator before

// A crash anywhere in the call is thrown from here. What the functions in between have taken stays taken.
void callSurvivingCrashes(const std::function<void()>&);

// Writes name.dmp into the temporary folder, once for each library and process: code, address and stack as
// text.
void writeCrashDump(const char* name, unsigned code, const void* address);
[[noreturn]] void translateStructuredException(unsigned code, const void* address);
