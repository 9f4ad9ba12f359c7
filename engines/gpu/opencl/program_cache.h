#pragma once

// The compiled render kernel of a device, in a file in the temporary folder. It is native code, and a runtime
// may end the process over a damaged one: only a whole file of this user for this very source is given back.

#include <optional>
#include <string>

namespace KUtils::gpu {

class ProgramCache {
public:
    // program: its source and options.
    ProgramCache(const std::string& deviceTag, const std::string& driverVersion, std::string program);

    std::optional<std::string> load() const;
    void store(std::string binary) const;

    std::string path; // empty: there is no name for it

private:
    std::string getSeal(std::string_view body) const;

    std::string program;
};

std::string makeDeviceTag(const std::string& platformName, const std::string& deviceName);

} // namespace KUtils::gpu
