// The plane z = 0 of its node.

#include "plugins/scene/plane/plane.h"

#include <kelo/library.h>

namespace KUtils {

KeloPluginDesc& geomPlane() {
    static PluginType<PlaneSource> type("GeomPlane", 2009031907, {StaticGeomSourceInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("GeomPlane", "Infinite plane for Kelo", KUtils::geomPlane)
