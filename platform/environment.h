#pragma once

#include <optional>
#include <string>

namespace platform {

// Environment variables, safe to read and change from any thread of any library; a null value removes the
// variable.
std::optional<std::string> getEnvironment(const char* name);
void setEnvironment(const char* name, const char* value);

} // namespace platform
