#pragma once

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

namespace platform {

int processID();
int parentProcessID();
bool isProcessRunning(const std::string& program); // by its file name

// For a server that tidies up when it is told to end (SIGTERM, SIGINT). Hold them before any thread starts.
void holdEndSignals();
void waitForEndSignal(std::optional<int> parent); // or until that process has ended
void discardOutput();                             // and let go of whoever reads it

// A program that this process starts. Its end is noticed by asking; nothing ends it but terminate.
class Process {
public:
    bool start(const std::string& program, const std::string& folder,
               const std::vector<std::string>& arguments = {});
    bool isRunning();
    void terminate(); // asks it to end, and after two seconds ends it

private:
    pid_t id = 0;
};

} // namespace platform
