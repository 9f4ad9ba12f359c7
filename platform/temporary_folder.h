#pragma once

#include <string>

namespace platform {

// A folder for the files of this process, which goes with the object. One that a killed process has left is
// removed by the next process that makes a folder of the same kind.
class TemporaryFolder {
public:
    explicit TemporaryFolder(const std::string& start); // of its path; the kind
    TemporaryFolder(const TemporaryFolder&) = delete;
    ~TemporaryFolder();
    const std::string& getPath() const { return path; } // empty: the system made none

private:
    std::string path;
    int lock = -1;
};

} // namespace platform
