#pragma once

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

namespace platform {

int processID();
int parentProcessID();
bool isProcessRunning(const std::string& program); // that was started by this path and without arguments

// A server that tidies up before it ends calls holdEndSignals before its first thread starts, then
// waitForEndSignal (for SIGTERM, SIGINT or the end of its terminal).
void holdEndSignals();
void waitForEndSignal(std::optional<int> parent); // or until that process has ended
void discardOutput(); // closes standard output and error, so that whoever reads them sees their end

// A program that this process starts. isRunning asks the system; only terminate ends it.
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
