/*
 * Works out how much of the second colour shows, from the angle between the surface normal and a
 * chosen direction, or from the distance to the camera. Falloff first finds the direction and then
 * measures against it; FalloffTexture fills its settings from parameters and hands the amount to
 * the blending base class. The amount may leave the range 0 to 1, so it travels with a flag that
 * says whether to clamp it.
 */
#include "plugins/common/textures/falloff.h"

#include "plugins/common/materials/fresnel.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

#include <numbers>

namespace KUtils {

namespace {

// The way to the next pixel, across the ray.
Vector getViewAxis(const KeloContext& ctx, const Vector& footprint) {
    // Subtracts the part along the ray, which takes a ray direction of length one: (1, 0, 1) seen
    // along (0, 0, 1) leaves (1, 0, 0).
    return normalize0(footprint - ctx.rayDir * dot(footprint, ctx.rayDir));
}

float getDegreesBetween(const Vector& a, const Vector& b) {
    // Rounding can lift the cosine just above 1, where acos has no result.
    const float cosine = std::clamp(dot(normalize0(a), normalize0(b)), -1.0f, 1.0f);
    return std::abs(cosine) < 1e-6f ? 90 : std::acos(cosine) * float(180 / std::numbers::pi);
}

} // namespace

Vector Falloff::getDirection(KeloContext& ctx) const {
    constexpr Matrix axes = Matrix::identity();
    switch (direction) {
    case alongViewZ:
        return -ctx.rayDir;
    case alongViewX:
        return getViewAxis(ctx, ctx.dPdx);
    case alongViewY:
        return -getViewAxis(ctx, ctx.dPdy);
    case alongExplicit:
        return normalize0(explicitDirection);
    case alongLocalX:
    case alongLocalY:
    case alongLocalZ: {
        auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance);
        // The subtraction picks the axis, so the three local directions must stay consecutive in
        // the enum: alongLocalY gives index 1, the axis (0, 1, 0). The world axes below depend on
        // the same order.
        return object ? normalize0(object->objectToWorldVector(ctx, axes.f[direction - alongLocalX]))
                      : Vector();
    }
    case alongWorldX:
    case alongWorldY:
    case alongWorldZ:
        return axes.f[direction - alongWorldX];
    default:
        return {};
    }
}

float Falloff::getAmount(KeloContext& ctx) const {
    const Vector dir = getDirection(ctx);
    // A zero direction makes the cosine 0, which yields 0.5 for towards-away and 1 for
    // perpendicular.
    const float cosine = dot(dir, ctx.normal);
    switch (type) {
    case falloffTowardsAway:
        // Runs from 0 where the normal points along the direction, over 0.5 at a right angle, to 1
        // where it points the opposite way.
        return 0.5f - 0.5f * cosine;
    case falloffPerpendicular:
        return 1 - std::abs(cosine);
    case falloffFresnel: {
        // The Fresnel term wants a direction that runs into the surface, so one on the normal's
        // side is turned round.
        const Vector in = cosine < 0 ? dir : -dir;
        return getFresnel(in, ctx.normal, refractDirection(in, ctx.normal, fresnelIor).dir, fresnelIor);
    }
    case falloffDistance: {
        const double distance = (ctx.hitPoint - ctx.renderer->getFrameData()->camToWorld.offs).length();
        // Equal distances would divide by zero; they make a hard step instead, 1 closer than the
        // distance and 0 from there on.
        if (nearDistance == farDistance) return distance < farDistance;
        // With near 0 and far 100, a distance of 25 gives 0.75 and one of 150 gives -0.5.
        return float((distance - farDistance) / (double(nearDistance) - farDistance));
    }
    case falloffAngle: {
        // The two angles may come in either order. From 30 to 75 degrees, 52.5 gives 0.5; equal
        // angles give 0.5 everywhere, which avoids a division by zero.
        const auto [low, high] = std::minmax(angleStart, angleStop);
        return low == high ? 0.5f : (getDegreesBetween(ctx.normal, dir) - low) / (high - low);
    }
    default:
        return 0;
    }
}

void FalloffTexture::describe(Parameters& table, const char* types) {
    Blending_Texture_3d::describe(table);
    table.add("type", falloff.type, falloffTowardsAway, types);
    table.add("direction_type", falloff.direction, alongViewZ,
              "Direction type (0 - viewZ, 1 - viewX, 2 - viewY, 3 - explicit, 4 - localX, 5 - localY, 6 "
              "- localZ, 7 - worldX, 8 - worldY, 9 - worldZ)");
    table.add("fresnel_ior", falloff.fresnelIor, 1.6f, "IOR for the Fresnel falloff type");
    table.add("dist_extrapolate", extrapolates, false, "Extrapolate for the distance blend falloff type");
    table.add(
        "dist_near", falloff.nearDistance, 0,
        "The distance from the camera at which color2 shows alone, for the distance blend falloff type");
    table.add(
        "dist_far", falloff.farDistance, 100,
        "The distance from the camera at which color1 shows alone, for the distance blend falloff type");
    table.add("explicit_dir", falloff.explicitDirection, Vector(0, 0, 1),
              "Direction for the explicit direction type");
    // Reports the calculated falloff even while blend_input decides the mix.
    table.addOutput("blend_output", blendOutput, "The blending amount, based on the parameters");
    // Takes effect only if blend_input is set too; frameBegin switches it off otherwise.
    table.add("use_blend_input", usesInput, false, "true to take the blending amount from blend_input");
    table.add("blend_input", blendInput.texture, 0.5f,
              "If specified and use_blend_input is true, the final blending amount will be taken from "
              "this texture");
}

float FalloffTexture::amount(KeloContext& ctx, bool& clamp) {
    // Only an extrapolated distance goes unclamped, so that the mix can run on past both colours.
    clamp = !(falloff.type == falloffDistance && extrapolates);
    return usesInput ? blendInput(ctx) : getFalloff(ctx);
}

Range<float> FalloffTexture::getFalloffBounds() const {
    // Distance continues beyond near and far, so no finite range would hold it.
    return falloff.type == falloffDistance ? Range<float>::unbounded() : Range<float>{0, 1};
}

} // namespace KUtils
