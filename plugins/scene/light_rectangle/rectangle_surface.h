#pragma once

// The rectangle as rays meet it: two triangles with the mapping of the light's texture.

#include "plugins/common/lights/area_light.h"
#include "plugins/scene/light_rectangle/rectangle.h"

namespace KUtils {

class RectangleSurface : public AreaLightSurface, public MappedSurface {
public:
    RectangleSurface(PhotoAreaLight& light, const MotionKeys<Rectangle>& shapes)
        : AreaLightSurface(light), shapes(shapes) {}
    PluginInterface* newInterface(InterfaceID) override;
    PluginBase* getPlugin() override { return this; }

    void compile(KeloRenderer*);
    // fills the context as if a ray had hit the rectangle at (s, t)
    void setHit(KeloContext&, float s, float t);

    Transform getUVWTransform(KeloContext&, int channel) override;

private:
    const MotionKeys<Rectangle>& shapes;
};

} // namespace KUtils
