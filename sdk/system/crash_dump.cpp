/*
 * Turns a fault of a thread into a dump and a thrown text. The installed translator throws
 * straight from the fault. Within callSurvivingCrashes a Landing takes its place, and the fault
 * first jumps back to that function, which then throws as an ordinary call.
 */
#include "sdk/system/crash_dump.h"

#include "sdk/files/folders.h"
#include "sdk/text/format.h"

#include <atomic>
#include <csetjmp>
#include <cstdio>
#include <utility>

using namespace KUtils;

namespace {

const std::string& getDumpFolder() {
    static const std::string folder = findWritableTempDir() + "/";
    return folder;
}

constexpr const char* dumpName = "Kelo";

[[noreturn]] void throwCrash(unsigned code) {
    thread_local char text[64]; // stays readable while the exception is under way
    safeSprintf(text, sizeof text, "Unhandled exception %x", code);
    throw static_cast<const char*>(text);
}

// While a Landing lives, a crash of its thread jumps to where it was made.
class Landing {
public:
    // innermost is set before the translator, and the destructor goes the other way round, so
    // jump() finds its Landing whenever it can be called. Landings must end in the reverse order
    // of their making.
    Landing() : outer(std::exchange(innermost, this)), before(platform::setFaultTranslator(jump)) {}
    ~Landing() {
        platform::setFaultTranslator(before);
        innermost = outer;
    }
    Landing(const Landing&) = delete;

    std::jmp_buf place;
    // Changed between setjmp and longjmp; without volatile its value could be lost.
    volatile unsigned code = 0;

private:
    static void jump(unsigned code, const void* address) {
        writeCrashDump(dumpName, code, address);
        innermost->code = code;
        std::longjmp(innermost->place, 1);
    }

    static inline thread_local Landing* innermost = nullptr;
    Landing* const outer;
    const platform::FaultTranslator before;
};

} // namespace

platform::FaultTranslator installCrashDumpTranslator() {
    getDumpFolder(); // while memory can still be taken
    return platform::setFaultTranslator(translateStructuredException);
}

void callSurvivingCrashes(const std::function<void()>& call) {
    getDumpFolder();
    Landing landing;
    // setjmp has to stand here and not in the constructor, because a jump into a function that has
    // returned is undefined. The throw then destroys the Landing, which restores the outer
    // translator.
    if (setjmp(landing.place)) throwCrash(landing.code);
    call();
}

void writeCrashDump(const char* name, unsigned code, const void* address) {
    static std::atomic<bool> written = false;
    // The first crash of any thread takes the flag; later ones, also at the same time, write
    // nothing.
    if (written.exchange(true)) return;
    char path[1024], text[128];
    if (safeSprintf(path, sizeof path, "%s%s.dmp", getDumpFolder().c_str(), name) < 0) return;
    std::printf("Writing crash dump to \"%s\"\n", path);
    std::fflush(stdout);
    safeSprintf(text, sizeof text, "Exception %x, address %p\n", code, address);
    platform::writeStackFile(path, text);
}

void translateStructuredException(unsigned code, const void* address) {
    writeCrashDump(dumpName, code, address);
    throwCrash(code);
}
