#pragma once

// What fills the space between surfaces.

#include "kelo/context.h"

namespace KUtils {

class KELO_API KeloVolume {
public:
    // Shades the segment from rayOrigin to hitPoint; writes ctx.result.
    virtual void shadeVolume(KeloContext&) {}
    virtual float getIOR(KeloContext&) { return 1; }
    // The largest component of the transmittance per unit length. In a scene in metres, that of milk is too
    // small for a float.
    virtual double getMaxFog(KeloContext&) { return 1; }
};

class KELO_API VolumetricInterface : public Interface<0x2005072410, "EXT_VOLUMETRIC">, public KeloVolume {
public:
    virtual KeloVolume* getVolume(KeloStaticGeometry*) { return this; }
    virtual void releaseVolume(KeloStaticGeometry*, KeloVolume*) {}
};

} // namespace KUtils
