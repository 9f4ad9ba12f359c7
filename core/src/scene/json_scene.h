#pragma once

// Reads a scene file as a stream: one instance at a time is in memory as text said it.

#include "json_value.h"

#include <sdk/text/error_code.h>

#include <functional>

namespace KUtils {

// Hands each element of "plugins" to the function. Errors name the place.
ErrorCode readSceneText(const char* path, const std::function<void(JsonValue&&)>& plugin);

} // namespace KUtils
