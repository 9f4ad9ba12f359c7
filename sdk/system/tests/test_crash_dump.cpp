/*
 * Crashes a child process on purpose, in several ways and on two threads, then reads the texts it
 * printed and the dump it left.
 */
#include "sdk/system/crash_dump.h"

#include <gmock/gmock.h>

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

namespace fs = std::filesystem;

namespace {

// Through pointers, as plug-ins are called: the compiler cannot know that nothing is thrown.
void (*volatile readFromNowhere)() = []() __attribute__((no_sanitize("address", "undefined", "thread"))) {
    // Not 0, so that the address can be recognised in the dump as 0x10.
    const volatile uintptr_t nowhere = 16;
    *reinterpret_cast<volatile int*>(nowhere);
};
void (*volatile runNonsense)() = [] { __builtin_trap(); };

std::string thrownBy(void (*crash)()) {
    try {
        crash();
    } catch (const char* text) {
        return text;
    }
    return "nothing";
}

std::string contentOf(const fs::path& path) {
    std::ifstream in(path);
    return {std::istreambuf_iterator<char>(in), {}};
}

TEST(CrashDumpDeathTest, TurnsCrashesOfItsThreadsIntoTexts) {
    const fs::path folder = testing::TempDir() + "dump_" + std::to_string(getpid());
    fs::create_directory(folder);
    std::ofstream(folder / "precious") << "untouched";
    // A link already stands where the dump goes. The dump has to replace it, not write through it,
    // so "precious" is checked at the end.
    fs::create_symlink(folder / "precious", folder / "Kelo.dmp");

    const auto crashThrice = [&] {
        // Comes before the installation, which looks up the folder once and keeps it.
        setenv("TMP", folder.c_str(), 1);
        installCrashDumpTranslator();
        for (auto crash : {readFromNowhere, runNonsense, readFromNowhere})
            std::fprintf(stderr, "%s;", thrownBy(crash).c_str());
        // This thread has installed no translator, so its crash ends the process.
        std::thread([] { std::fputs(thrownBy(readFromNowhere).c_str(), stderr); }).join();
    };
    // EXPECT_DEATH runs the call in a child. The last group allows neither the U of a fourth text
    // nor the n of "nothing".
    EXPECT_DEATH(crashThrice(), "Unhandled exception c0000005;Unhandled exception c000001d;"
                                "Unhandled exception c0000005;($|[^Un])");

    const std::string dump = contentOf(folder / "Kelo.dmp");
    // The dump tells of the first crash, not of the later trap.
    EXPECT_THAT(dump, testing::StartsWith("Exception c0000005, address 0x10\n"));
    EXPECT_THAT(dump, testing::HasSubstr("test_system"));
    EXPECT_EQ(fs::status(folder / "Kelo.dmp").permissions(), fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_EQ(contentOf(folder / "precious"), "untouched");
    fs::remove_all(folder);
}

} // namespace
