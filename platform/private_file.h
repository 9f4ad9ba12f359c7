#pragma once

// Files in a folder that others can write to, whose contents must be this user's own.

#include <optional>
#include <string>

namespace platform {

// Nothing for a link, for what is no plain file, and for one that another user owns or may write.
std::optional<std::string> readPrivateFile(const std::string& path);
// Takes the place of whatever has the name, once it is whole.
bool writePrivateFile(const std::string& path, const std::string& contents);

} // namespace platform
