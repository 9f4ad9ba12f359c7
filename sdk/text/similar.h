#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace KUtils {

// For messages about a name that does not exist: `; did you mean "params"?` with the known name that is
// nearly the same, else nothing. Letter case does not count.
std::string suggestName(std::string_view name, const std::vector<std::string_view>& known);

} // namespace KUtils
