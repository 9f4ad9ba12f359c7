#include "sdk/system/crash_dump.h"

#include "sdk/files/folders.h"
#include "sdk/text/format.h"

#include <atomic>
#include <cstdio>

using namespace KUtils;

namespace {

const std::string& getDumpFolder() {
    static const std::string folder = findWritableTempDir() + "/";
    return folder;
}

} // namespace

platform::FaultTranslator installCrashDumpTranslator() {
    getDumpFolder(); // while memory can still be taken
    return platform::setFaultTranslator(translateStructuredException);
}

void writeCrashDump(const char* name, unsigned code, const void* address) {
    static std::atomic<bool> written = false;
    if (written.exchange(true)) return;
    char path[1024], text[128];
    if (safeSprintf(path, sizeof path, "%s%s.dmp", getDumpFolder().c_str(), name) < 0) return;
    std::printf("Writing crash dump to \"%s\"\n", path);
    std::fflush(stdout);
    safeSprintf(text, sizeof text, "Exception %x, address %p\n", code, address);
    platform::writeStackFile(path, text);
}

void translateStructuredException(unsigned code, const void* address) {
    writeCrashDump("Kelo", code, address);
    thread_local char text[64]; // stays readable while the exception is under way
    safeSprintf(text, sizeof text, "Unhandled exception %x", code);
    throw static_cast<const char*>(text);
}
