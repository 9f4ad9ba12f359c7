/*
 * Tests the platform layer against the real system: files in the temporary folder, a local
 * connection, child processes and objects shared between processes. Most names contain the process
 * id, so that runs at the same time do not meet. The SharedObjects tests use a fixture whose crash
 * method runs a body in a forked child and returns its answer as the exit status. Loops that wait
 * for another process have no time limit of their own.
 */
#include "platform/debug.h"
#include "platform/environment.h"
#include "platform/events.h"
#include "platform/file.h"
#include "platform/ipc.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "platform/socket.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace testing;
using namespace platform;
namespace fs = std::filesystem;

namespace {

TEST(Files, MaskFindsSortedWithoutLetterCase) {
    fs::path folder = fs::path(TempDir()) / ("masks" + std::to_string(getpid()));
    // A folder whose name fits the mask, since findFiles lists folders as well as files.
    fs::create_directories(folder / "sub.so");
    for (const char* name : {"b.so", "A.SO", "C.so", "a.so.1", "plain", "[x].so", "\xC3\xA9.so"})
        std::ofstream(folder / name);
    auto find = [&](const char* mask) { return findFiles(folder.string() + "\\" + mask); };
    // Compared as lower case, '[' comes before 'a', and the first byte of the accented letter
    // comes after all of ASCII.
    EXPECT_THAT(find("*.so"), ElementsAre("[x].so", "A.SO", "b.so", "C.so", "sub.so", "\xC3\xA9.so"));
    // The accented letter has two bytes, yet '?' takes it as one character.
    EXPECT_THAT(find("?.So"), ElementsAre("A.SO", "b.so", "C.so", "\xC3\xA9.so"));
    // Brackets stand for themselves here and do not form a set of characters.
    EXPECT_THAT(find("[X].so"), ElementsAre("[x].so"));
    EXPECT_THAT(find("a*o*1"), ElementsAre("a.so.1"));
    // Seven files and one folder, among them "plain", which has no dot.
    EXPECT_EQ(find("*.*").size(), 8u);
    EXPECT_THAT(find(""), IsEmpty());
    EXPECT_THAT(findFiles("/nowhere/*"), IsEmpty());
    fs::remove_all(folder);
}

TEST(Files, ManyCanBeOpen) {
    rlimit limit;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    // Fifty files cannot be open under a limit of 20, so the opens below succeed only if
    // allowManyOpenFiles has raised it. The hard limit stays as it was.
    limit.rlim_cur = 20;
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
    platform::allowManyOpenFiles();
    std::vector<platform::File> files(50);
    for (platform::File& file : files)
        EXPECT_EQ(file.open("/dev/null", true, false, platform::File::existing), 0);
}

TEST(Files, TracesKeepNoFileOpen) {
    const std::string trace = TempDir() + "trace" + std::to_string(getpid());
    setEnvironment("KELO_TRACE", trace.c_str());
    for (const char* line : {"one\n", "two\n"}) {
        // Were the file kept open after the first line, the second would go into the deleted file
        // and the new one would be missing.
        fs::remove(trace);
        debugOutput(line);
        std::ifstream file(trace);
        EXPECT_EQ(std::string(std::istreambuf_iterator(file), {}), line);
    }
    fs::remove(trace);
}

TEST(Files, PathsTakeBothSeparators) {
    EXPECT_EQ(folderOf("a\\b/c.so"), "a\\b/");
    EXPECT_EQ(fileNameOf("a/b\\c.so"), "c.so");
    EXPECT_EQ(folderOf("c.so"), "");
    EXPECT_EQ(fullPath("/a\\.//b/c"), "/a/b/c");
    EXPECT_EQ(fullPath("x"), fs::current_path() / "x");
    // The ".." sends this path through weakly_canonical: /proc/self is a link to the folder of
    // this process, and the parent of that is /proc.
    EXPECT_EQ(fullPath("/proc/self/../version"), "/proc/version");
}

TEST(Environment, ChangesWhileOthersRead) {
    setEnvironment("KELO_TEST_OTHER", "stays");
    std::atomic<bool> done = false;
    // Reads with plain getenv while the loop below adds, changes and removes fifty other names.
    std::jthread reader([&] {
        while (!done) EXPECT_STREQ(std::getenv("KELO_TEST_OTHER"), "stays");
    });
    for (int i = 0; i < 1000; i++) {
        std::string name = "KELO_TEST_" + std::to_string(i % 50);
        setEnvironment(name.c_str(), std::to_string(i).c_str());
        EXPECT_EQ(getEnvironment(name.c_str()), std::to_string(i));
        if (i % 3 == 0) setEnvironment(name.c_str(), nullptr);
    }
    done = true;
    reader.join();
    // The last round for name 0 is 950, which is not divisible by 3, so its value stays. For name
    // 49 it is 999, which is, so the name was removed.
    EXPECT_EQ(getEnvironment("KELO_TEST_0"), "950");
    EXPECT_EQ(getEnvironment("KELO_TEST_49"), std::nullopt);
    // Only after the reader has ended, because setenv may move the environment while getenv walks
    // through it.
    setenv("KELO_TEST_49", "by the system's own way", 1);
    EXPECT_EQ(getEnvironment("KELO_TEST_49"), "by the system's own way");
}

TEST(Sockets, AListenerOutlivesAMomentWithoutFreeFiles) {
    Listener listener;
    std::string error;
    ASSERT_TRUE(listener.open(0, error)) << error;
    Socket caller = Socket::connect("localhost", listener.getPort(), error);
    ASSERT_TRUE(caller) << error;

    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    // With a limit of 0 no new file can be opened, while those already open go on working. The
    // caller is connected by now and waits in the queue, so accept fails and retries every 20 ms
    // until the thread restores the limit after 50.
    const rlimit none = {0, usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    std::thread later([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        setrlimit(RLIMIT_NOFILE, &usual);
    });
    EXPECT_TRUE(listener.accept());
    later.join();
    listener.close();
    EXPECT_FALSE(listener.accept());
}

TEST(Processes, StartInAFolderAndEnd) {
    // Eleven letters and at most three digits stay within the 15 characters that the system keeps
    // of a process name.
    std::string name = "keloSleeper" + std::to_string(getpid() % 1000);
    fs::path folder = fs::path(TempDir()) / "processes";
    fs::create_directories(folder);
    // The script notes its working folder and then hangs, because opening a pipe for reading waits
    // for a writer that never comes. So it runs until terminate ends it.
    std::ofstream(folder / name) << "#!/bin/sh\npwd > where\nread forever < fifo\n";
    fs::permissions(folder / name, fs::perms::owner_all);
    fs::remove(folder / "fifo");
    ASSERT_EQ(mkfifo((folder / "fifo").c_str(), 0600), 0);

    Process process;
    EXPECT_FALSE(process.start(folder / "missing", folder));
    EXPECT_FALSE(process.isRunning());
    ASSERT_TRUE(process.start(folder / name, folder));
    EXPECT_TRUE(process.isRunning());
    while (!isProcessRunning(folder / name)) pumpEvents();
    // The process name is the same, but the command line holds another folder.
    EXPECT_FALSE(isProcessRunning("/other/" + name));
    // The file may be missing or still empty when the process is first seen.
    std::string where;
    while (where.empty()) std::getline(std::ifstream(folder / "where"), where);
    EXPECT_EQ(where, folder);
    process.terminate();
    EXPECT_FALSE(process.isRunning());
    // terminate has also waited for the child, so it has left /proc. The second call below finds
    // no child and returns at once.
    EXPECT_FALSE(isProcessRunning(folder / name));
    process.terminate();

    // This one ends by itself, and isRunning has to notice that without terminate.
    ASSERT_TRUE(process.start("/bin/true", ""));
    while (process.isRunning()) pumpEvents();
    fs::remove_all(folder);
}

class SharedObjects : public Test {
protected:
    // Another process that ends without giving anything back.
    template<class Body> static int crash(Body body) {
        pid_t child = fork();
        // _exit runs no destructors and no exit handlers, so the child leaves its shared objects
        // as a crash would. A result of true arrives as status 1.
        if (child == 0) _exit(body());
        int status = 0;
        waitpid(child, &status, 0);
        return WEXITSTATUS(status);
    }
    // Made before the fork, so the child has the same name although its own process id differs.
    std::string name = "KeloTest" + std::to_string(getpid());
};

TEST_F(SharedObjects, SemaphoreIsNewOnceItsLastUserHasGone) {
    for (bool global : {false, true}) {
        auto takeAndCrash = [&] {
            IPCSemaphore semaphore;
            semaphore.create(name.c_str(), global);
            bool taken = semaphore.wait(0);
            _exit(taken); // past the destructor
            // Never reached: it gives the lambda the int result that crash passes to _exit.
            return 0;
        };
        // A new semaphore can be taken once, so the child reports 1. The next one, made here under
        // the same name, must be free again although the child never released it.
        EXPECT_EQ(crash(takeAndCrash), 1);
        IPCSemaphore semaphore, same;
        semaphore.create(name.c_str(), global);
        same.create(name.c_str(), global);
        EXPECT_TRUE(semaphore.wait(0));
        // Both objects stand for one semaphore, which the line above has taken.
        EXPECT_FALSE(same.wait(5));
        EXPECT_EQ(crash(takeAndCrash), 0); // in use here: still taken
        EXPECT_TRUE(semaphore.release());
        EXPECT_TRUE(same.wait(waitForever));
        // The count is 0 after the wait above, so 255 releases fill it and one more has to fail.
        for (int i = 0; i < 255; i++) EXPECT_TRUE(semaphore.release());
        EXPECT_FALSE(semaphore.release());

        IPCEvent event;
        event.create(name.c_str(), true, global);
        EXPECT_FALSE(event.set()); // the name stands for a semaphore
    }
    // Every object has gone out of scope by now, and none may leave a file behind.
    EXPECT_THAT(findFiles("/dev/shm/*" + name + "*"), IsEmpty());
}

TEST_F(SharedObjects, EventsWakeOtherProcesses) {
    // The second argument of create tells them apart: with false a successful wait uses the event
    // up, with true it stays set until reset.
    IPCEvent once, stays, answer;
    once.create((name + "a").c_str(), false, true);
    stays.create((name + "b").c_str(), true, true);
    answer.create((name + "c").c_str(), false, true);
    EXPECT_FALSE(once.wait(0));
    // crash blocks until its child has ended, so it needs a thread of its own while this one sets
    // the event and waits for the reply.
    std::jthread peer([&] {
        EXPECT_EQ(crash([&] {
                      IPCEvent question, reply;
                      question.create((name + "a").c_str(), false, true);
                      reply.create((name + "c").c_str(), false, true);
                      return question.wait(waitForever) && reply.set();
                  }),
                  1);
    });
    once.set();
    EXPECT_TRUE(answer.wait(waitForever));
    // The wait in the other process has used the event up.
    EXPECT_FALSE(once.wait(0));
    stays.set();
    EXPECT_TRUE(stays.wait(0));
    EXPECT_TRUE(stays.wait(0));
    stays.reset();
    EXPECT_FALSE(stays.wait(0));
}

TEST_F(SharedObjects, MemoryIsSharedAndNeverSmallerThanAsked) {
    IPCSharedMemory memory;
    memory.create(name.c_str(), 10000, false);
    ASSERT_TRUE(memory.isValid());
    auto* bytes = static_cast<char*>(memory.view());
    EXPECT_EQ(bytes[9999], 0);
    // The child may open the memory with a smaller size than its 10000 bytes, but asking for
    // 100000 has to fail.
    EXPECT_EQ(crash([&] {
                  IPCSharedMemory same, larger;
                  same.create(name.c_str(), 5000, false);
                  static_cast<char*>(same.view())[4999] = 'x';
                  larger.create(name.c_str(), 100000, false);
                  return same.isValid() && !larger.isValid();
              }),
              1);
    EXPECT_EQ(bytes[4999], 'x');
    memory.close();
    // Closing twice is allowed, and the object can be created anew afterwards.
    memory.close();
    EXPECT_EQ(memory.view(), nullptr);
    memory.create(name.c_str(), 100, true);
    EXPECT_TRUE(fs::exists("/dev/shm/Global\\" + name));
    // Linux file names end at 255 bytes, so a name of 300 characters cannot be used as it is, and
    // create still has to succeed.
    memory.create(std::string(300, 'x').c_str(), 100, true);
    EXPECT_TRUE(memory.isValid());
}

} // namespace
