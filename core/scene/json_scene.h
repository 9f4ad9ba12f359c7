#pragma once

// Reads a scene file as a stream: one instance at a time is in memory as text said it.

#include "core/scene/json_value.h"

#include <sdk/text/error_code.h>

namespace KUtils {

struct SceneTextReceiver {
    virtual ~SceneTextReceiver() = default;
    // An element of "plugins".
    virtual void plugin(JsonValue&&) = 0;
    // What stands beside "plugins" and means nothing.
    virtual void unknownKey(const std::string&) = 0;
    // A list of numbers among the "params" of an element that is still being read. True: it need not be kept.
    virtual bool numbers(const JsonValue& plugin, const std::string& param, const JsonValue& list) = 0;
};

// Errors name the place.
ErrorCode readSceneText(const char* path, SceneTextReceiver&);

} // namespace KUtils
