#pragma once

#include "core/params/typed_params.h"

#include <kelo/scene.h>

namespace KUtils {

// What a scene file has brought.
struct SceneContents {
    std::vector<Plugin*> plugins;
    std::vector<std::pair<Plugin*, ParamPtr>> params;
};

// Creates the file's instances and gives them their parameters. After an error the contents hold what has to
// be taken back.
ErrorCode readSceneFile(const char* path, PluginManager&, ProgressCallback*, SceneContents&);

} // namespace KUtils
