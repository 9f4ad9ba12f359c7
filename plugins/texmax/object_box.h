#pragma once

#include "plugins/common/textures/shade_cache.h"

#include <kelo/plugin.h>

namespace KUtils {

struct ObjectBox {
    Vector min, max;
};

// The renderer answers with this while a material of the type MtlObjBBox is in the scene: the box that such a
// material has given to the point that is being shaded.
class MtlObjBBoxCache : public Interface<2007110301, "EXT_MTL_OBJ_BBOX_CACHE">,
                        public ShadeCache<ObjectBox, RayFlags{}> {
public:
    PluginBase* getPlugin() override { return nullptr; }
};

} // namespace KUtils
