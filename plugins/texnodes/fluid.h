#pragma once

// The content of a fluid's container, which spans -0.5 to 0.5 on each axis. getFluidValue and getFluidColor
// take the time of a ray, getResolution that of the scene.

#include "sdk/plugin/plugin.h"
#include "sdk/types/table.h"

namespace KUtils {

class MayaFluidTextureInterface : public Interface<2010040601, "EXT_MAYA_FLUID_TEXTURE"> {
public:
    virtual FloatList getFloatData() { return {}; }
    virtual ColorList getColorData() { return {}; }
    virtual void getResolution(int& x, int& y, int& z, double time) { x = y = z = 0; }
    virtual float getFluidValue(const TracePoint&, double time) = 0;
    virtual void getFluidValueRange(float& min, float& max) = 0;
    virtual Color getFluidColor(const TracePoint&, double time) { return {}; }
    virtual void getFluidColorRange(Color& min, Color& max) { min = max = Color(); }
};

} // namespace KUtils
