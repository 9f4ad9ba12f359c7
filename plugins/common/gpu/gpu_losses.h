#pragma once

// Finds what devices do not show of a scene: the parameters that a plug-in's text for the GPU never asks for.

#include <kelo/plugin.h>

#include <functional>

namespace KUtils {

// "ignores a, b": the parameters that the scene has changed from their defaults and that isKnown does not
// accept. Empty where there are none, or where they would change no picture.
using IsKnown = std::function<bool(const std::string&)>;
std::string findIgnoredParameters(KeloPlugin&, const IsKnown&);

} // namespace KUtils
