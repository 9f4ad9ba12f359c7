#pragma once

// What of a scene devices do not show, found by what their texts leave unasked.

#include <kelo/plugin.h>

#include <functional>

namespace KUtils {

// "ignores a, b": the parameters to which the scene gives another value than their default, and which are not
// known. Empty where there are none, or where they would change no picture.
using IsKnown = std::function<bool(const std::string&)>;
std::string findIgnoredParameters(KeloPlugin&, const IsKnown&);

} // namespace KUtils
