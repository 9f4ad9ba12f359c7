#pragma once

// Reads a scene file as a stream: only one plug-in at a time is in memory as a JsonValue.

#include "core/scene/json_value.h"
#include "sdk/text/error_code.h"

namespace KUtils {

struct SceneTextReceiver {
    virtual ~SceneTextReceiver() = default;
    // Takes an element of "plugins", which begins in this line.
    virtual void plugin(JsonValue&&, int line) = 0;
    // Hears of a key beside "plugins" that means nothing in a scene file.
    virtual void unknownKey(const std::string&) = 0;
    // Is offered each list of numbers in the "params" of a plug-in that is still being read. True: the
    // receiver has used the list, and plugin() will come without it.
    virtual bool numbers(const JsonValue& plugin, const std::string& param, const JsonValue& list) = 0;
};

// The error says where in the file it lies.
ErrorCode readSceneText(const char* path, SceneTextReceiver&);

} // namespace KUtils
