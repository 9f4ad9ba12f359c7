#pragma once

#include <string>

namespace platform {

std::string hostName(); // in lower case; empty when the system tells none

} // namespace platform
