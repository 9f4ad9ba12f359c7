#pragma once

// The images of a render: the textures share them, and they have a memory limit of their own.

#include "bitmaps/manager/bitmap_manager.h"
#include "sdk/types/made.h"

#include <kelo/resource.h>

namespace KUtils {

struct SceneBitmaps {
    explicit SceneBitmaps(KeloSequenceData&);

    Made<ResourceManager, deleteDefaultResourceManager> resources{newDefaultResourceManager()};
    Made<BmpManager, deleteDefaultBmpManager> manager{newDefaultBmpManager()};
};

KeloPluginDesc& bitmapBuffer(); // the core's own plug-in type: no plug-in library offers it

} // namespace KUtils
