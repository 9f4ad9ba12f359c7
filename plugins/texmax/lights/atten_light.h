#pragma once

// What the point lights of this library share: a projector map, light that fades in and out with distance,
// and a box or a ball that makes their shadows soft. These lights don't move while the shutter is open.

#include "plugins/common/lights/photo_light.h"

#include <kelo/texture.h>

#include <array>

namespace KUtils {

// The light is a uvw generator too: it projects the textures that name it as their "uvwgen".
class ProjectorLight : public WithInterfaces<PhotoPointLight, UVWGenInterface> {
public:
    using WithInterfaces::WithInterfaces;
    void describe(Parameters&);

    Vector getUVW(KeloContext& ctx, bool& valid) override { return project(ctx.hitPoint, valid).offs; }
    Vector getUVWFootprint(KeloContext&, bool&) override { return {}; }
    Transform getUVWTransform(KeloContext& ctx, bool& valid) override { return project(ctx.refPoint, valid); }

protected:
    // The uvw of a point in the light's space (offs), and how it changes around that point (m).
    virtual Transform getProjectorTransform(const Vector& local) const = 0;
    // Reads the map only where there is light.
    Color projectLight(KeloContext& ctx, float amount) const {
        return projectorMap && amount != 0 ? projectorMap->getTexColor(ctx).color * amount : Color(amount);
    }
    Vector toLocal(const TracePoint& point) const { return Vector(inverseTransform * point); }
    // Points against the direction in which the light shines.
    Vector getAxis() const { return normalize0(transform.m.f[2]); }

    TextureInterface* projectorMap = nullptr;

private:
    Transform project(const TracePoint&, bool& valid) const;
};

class AttenLight : public WithInterfaces<ProjectorLight, LightRecord> {
public:
    using WithInterfaces::WithInterfaces;
    void describe(Parameters&);

    // These three hold for light that comes from the light's position.
    int getLightKind() override { return lightKindPoint; }
    Vector getLightVector(KeloContext& ctx) override { return Vector(transform.offs - ctx.hitPoint); }
    Vector getShadowTarget(KeloContext& ctx, const TracePoint& from, float u, float v, float&) override {
        return Vector(transform.offs - from) + sampleShadowShape(ctx, u, v);
    }

protected:
    float getAttenuation(float distance) const;
    Vector sampleShadowShape(KeloContext&, float u, float v) const; // from its centre; zero for hard shadows
    std::optional<LightBounds> getDecayBounds(float halfAngle = pi) const;

private:
    enum DecayType : int { decayNone, decayLinear, decaySquare };
    enum ShadowShape : int { shadowBox, shadowSphere };
    struct Fade {
        int on = 0;
        float start = 0, end = 0;
    };

    int decayType = decayNone;
    float decayStart = 1;
    Fade near, far;
    int shadowShape = shadowBox;
    float boxV = 0, boxW = 0;
};

} // namespace KUtils
