/*
 * Starts, watches and ends child processes, and lets this process wait for its own end.
 * holdEndSignals blocks the signals that waitForEndSignal later collects; threads inherit the
 * mask, so it has to be set before they start. A Process holds the number of its child until
 * waitpid has reported the end, and 0 stands for no child.
 */
#include "platform/process.h"

#include "platform/paths.h"

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace platform {

int processID() { return getpid(); }

// The system keeps only 15 characters of a process's name, so the command line is compared too. That begins
// with the interpreter if the program is a script, and is empty for a process that has ended but was not
// waited for.
bool isProcessRunning(const std::string& program) {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/proc", error)) {
        std::string name, line;
        std::getline(std::ifstream(entry.path() / "comm"), name);
        if (name != fileNameOf(program).substr(0, 15)) continue;
        std::getline(std::ifstream(entry.path() / "cmdline"), line);
        // Each argument in cmdline ends with a zero byte, so the path has to be the last one: a
        // script shows "/bin/sh", zero, its path, zero.
        if (line.ends_with(program + '\0')) return true;
    }
    return false;
}

static sigset_t endSignals() {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGTERM);
    sigaddset(&signals, SIGINT);
    struct sigaction hangUp;
    if (!sigaction(SIGHUP, nullptr, &hangUp) && hangUp.sa_handler != SIG_IGN) // nohup has it ignored
        sigaddset(&signals, SIGHUP);
    return signals;
}

void holdEndSignals() {
    const sigset_t signals = endSignals();
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

int parentProcessID() { return getppid(); }

void waitForEndSignal(std::optional<int> parent) {
    const sigset_t signals = endSignals();
    const timespec betweenLooks = {.tv_sec = 0, .tv_nsec = 250'000'000};
    // An orphan is given another parent, so a changed number means that the parent has ended. This
    // is looked up every quarter of a second, between the waits for a signal.
    while (!parent || parent == parentProcessID())
        if (sigtimedwait(&signals, nullptr, &betweenLooks) > 0) return;
}

void discardOutput() {
    const int nowhere = open("/dev/null", O_WRONLY);
    if (nowhere < 0) return;
    dup2(nowhere, STDOUT_FILENO);
    dup2(nowhere, STDERR_FILENO);
    // If standard output or error was closed before, open may have returned that very number, and
    // it must stay open.
    if (nowhere > STDERR_FILENO) close(nowhere);
}

bool Process::start(const std::string& program, const std::string& folder,
                    const std::vector<std::string>& arguments) {
    std::vector<char*> argv = {const_cast<char*>(program.c_str())};
    for (const std::string& argument : arguments) argv.push_back(const_cast<char*>(argument.c_str()));
    argv.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    if (!folder.empty()) posix_spawn_file_actions_addchdir_np(&actions, folder.c_str());
    // The child gets the three standard streams and no other file of this process.
    posix_spawn_file_actions_addclosefrom_np(&actions, 3);
    pid_t child = 0;
    int result = posix_spawn(&child, program.c_str(), &actions, nullptr, argv.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    if (result == 0) id = child;
    return result == 0;
}

// The number goes to another process once ours has been waited for.
bool Process::isRunning() {
    // waitpid returns 0 while the child runs. Its number or -1 means that it is gone, and clearing
    // id keeps a later kill from hitting a stranger.
    if (id && waitpid(id, nullptr, WNOHANG) != 0) id = 0;
    return id;
}

void Process::terminate() {
    if (!isRunning()) return;
    using namespace std::chrono;
    kill(id, SIGTERM);
    for (const auto deadline = steady_clock::now() + 2s; steady_clock::now() < deadline;) {
        if (!isRunning()) return;
        std::this_thread::sleep_for(2ms);
    }
    kill(id, SIGKILL);
    // A killed child stays in the process table until it is waited for.
    waitpid(id, nullptr, 0);
    id = 0;
}

} // namespace platform
