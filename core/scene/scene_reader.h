#pragma once

#include "core/params/typed_params.h"

#include <kelo/scene.h>

namespace KUtils {

// What readSceneFile has made from a file.
struct SceneContents {
    std::vector<Plugin*> plugins;
    std::vector<std::pair<Plugin*, ParamPtr>> params;
};

// Creates the file's plug-ins and gives them their parameters. After an error the caller deletes the plug-ins
// in the contents.
ErrorCode readSceneFile(const char* path, PluginManager&, ProgressCallback*, SceneContents&);

} // namespace KUtils
