#pragma once

// What textures and uvw generators are made of, and how others ask for them.

#include "plugins/common/motion_keys.h"
#include "sdk/plugin/with_interfaces.h"

#include <kelo/parameters.h>
#include <kelo/plugin.h>
#include <kelo/texture.h>

namespace KUtils {

// Of colours that were made of others and take straight ones for that.
constexpr AlphaKind straightened(AlphaKind kind) {
    return kind == AlphaKind::unknown ? kind : AlphaKind::straight;
}
// The same for those that take multiplied ones.
constexpr AlphaKind multiplied(AlphaKind kind) {
    return kind == AlphaKind::unknown ? kind : AlphaKind::multiplied;
}

class KeloTexture : public WithInterfaces<KeloPlugin, TextureInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void frameBegin(KeloRenderer* renderer) override {
        KeloPlugin::frameBegin(renderer);
        alphaKind = findAlphaKind();
    }
    AlphaKind getAlphaKind() override { return alphaKind; }

protected:
    // For textures that pass on colours with their alpha. Called when a frame begins, after the parameters
    // are read.
    virtual AlphaKind findAlphaKind() { return AlphaKind::unknown; }

    AlphaKind alphaKind = AlphaKind::unknown; // as findAlphaKind has told
};

class KeloTextureFloat : public WithInterfaces<KeloPlugin, TextureFloatInterface> {
public:
    using WithInterfaces::WithInterfaces;
};

class KeloUVWGen : public WithInterfaces<KeloPlugin, UVWGenInterface> {
public:
    using WithInterfaces::WithInterfaces;
};

// Changes a colour that is multiplied by its alpha by more than a factor, for those for whom alpha counts. A
// surface changes as if it were opaque. What is far brighter than its alpha, such as a sky or a glow, is
// light without a surface, and changes as it is.
template<class Change> AColor changeMultiplied(AColor c, const Change& change) {
    if (c.alpha < opaqueAlpha && c.color.maxComponentValue() > 2 * c.alpha) return change(c);
    if (c.alpha > 0) c.color /= c.alpha;
    AColor changed = change(c);
    changed.color *= std::clamp(changed.alpha, 0.0f, 1.0f);
    return changed;
}

inline float fraction(float x) { return x - std::floor(x); }

// Sides of objects often lie exactly where one tile of a pattern ends and the next begins, and rounding
// chooses between these anew for each ray. So patterns with hard borders read all points a little further on,
// by more than coordinates are rounded.
inline float pastRounding(float x) { return x + 1e-5f + 1e-6f * std::abs(x); }

inline float saturated(float x) { return x > 0 ? std::min(x, 1.0f) : 0; } // 0 for what is no number

constexpr int defaultMapChannel = -1; // stands for the mapping that a surface has, whichever it is

// The size of the box around the origin, a and b.
Vector getSpan(const Vector& a, const Vector& b);
// The size of a pixel in uvw space: the box around the origin and both steps to the next pixel.
Vector getMappedFootprint(const KeloContext&, const Matrix& toUVW);

// The point in the world. Points of a context count from the scene's offset.
TracePoint getWorldPoint(const KeloContext&, const TracePoint&);
// The point in the space of the object that was hit; where there is none, in the world.
Vector getObjectPoint(KeloContext&, const TracePoint&);
Matrix getObjectSteps(KeloContext&); // turns steps in the world into steps in the object's space

// Where in the world the hit lay before its object moved or bent.
Vector getRestPoint(KeloContext&);

// The plug-in as a uvw generator. Null for textures, which answer to the same interface id.
UVWGenInterface* getUVWGen(PluginBase*);

// The texture, times its multiplier, over the plain colour where its alpha lets that through.
Color evalTextureOverColor(KeloContext&, TextureInterface*, const Color& plain, float mult);
// Goes from the plain value, at an amount of 0, to the texture times its multiplier, at 1.
float evalTextureFloatOverValue(KeloContext&, TextureFloatInterface*, float plain, float mult,
                                float amount = 1);

// Whether something varies: constants answer as textures too, but a parameter stands behind them.
bool isRealTexture(PluginInterface*);
// Whether the texture is only the value of a parameter, the same at each point and time of a frame. True for
// null.
bool isConstant(PluginInterface* texture);
// Reads a parameter that answers as a texture: one for which isRealTexture is false.
AColor readParameter(TextureInterface&, double time);
float readParameter(TextureFloatInterface&, double time);
// Whether one parameter reads that output of the texture to which the other one refers.
bool isOutputOf(KeloParameterList&, const char* parameter, const char* output, const char* other);

} // namespace KUtils
