#pragma once

// Keeps the compiled render kernel of a device in a file in the temporary folder. The file is native code,
// and a runtime may end the process over a damaged one. So load returns it only where it is whole, belongs to
// this user and was made from this very source.

#include <optional>
#include <string>

namespace KUtils::gpu {

class ProgramCache {
public:
    // program: its source and options.
    ProgramCache(const std::string& deviceTag, const std::string& driverVersion, std::string program);

    std::optional<std::string> load() const;
    void store(std::string binary) const;

    std::string path; // empty: it would be too long, and nothing is kept

private:
    std::string getSeal(std::string_view body) const;

    std::string program;
};

std::string makeDeviceTag(const std::string& platformName, const std::string& deviceName);

} // namespace KUtils::gpu
