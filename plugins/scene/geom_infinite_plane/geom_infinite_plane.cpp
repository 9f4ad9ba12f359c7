// The plane through `origin` at right angles to `normal`, both in its node's space. A normal of length 0
// gives no plane.

#include "plugins/scene/plane/plane.h"

#include <kelo/library.h>

namespace KUtils {

class GeomInfinitePlane : public PlaneSource {
public:
    using PlaneSource::PlaneSource;

    void describe(Parameters& table) {
        table.add("origin", origin, Vector(0, 0, 0), "origin for plane");
        table.add("normal", normal, Vector(0, 0, 1), "normal for plane");
    }

    TraceTransform getFrame() const override {
        const Vector z = normalize0(normal);
        const bool alongY = 1 - std::abs(z.y) < 0.001f;
        const Vector x = normalize0(cross(alongY ? Vector(0, 0, 1) : Vector(0, 1, 0), z));
        return {{x, cross(z, x), z}, TracePoint(origin)};
    }

private:
    Vector origin, normal;
};

KeloPluginDesc& geomInfinitePlane() {
    static PluginType<GeomInfinitePlane> type("GeomInfinitePlane", 2006122055,
                                              {StaticGeomSourceInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("GeomInfinitePlane", "Infinite plane geometry plugin for Kelo", KUtils::geomInfinitePlane)
