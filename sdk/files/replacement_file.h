#pragma once

#include <string>

namespace KUtils {

// A file that takes its name when it is whole: until replace() the old one stays as it was. Both operations
// give 0 or the system's error number.
class ReplacementFile {
public:
    ReplacementFile() = default;
    ReplacementFile(const ReplacementFile&) = delete;
    ReplacementFile& operator=(const ReplacementFile&) = delete;
    ~ReplacementFile();

    int create(const char* name); // an empty file beside the named one, to be written by its path
    const char* path() const { return temporary.c_str(); }
    int replace(); // once it is closed

private:
    std::string target, temporary;
};

} // namespace KUtils
