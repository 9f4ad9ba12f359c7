/*
 * Turns the heights or normals of a texture into a new shading normal, and has a base material
 * shade with it. setTexture and frameBegin prepare the settings, after which computeBump answers
 * for one point, or gives none where the normal should stay. newBumpedSampler takes that answer,
 * lends it to the context while the base makes its sampler, and stores it in the wrapper, which
 * lends it again in its own later calls.
 */
#include "plugins/common/materials/bump.h"

#include <kelo/fragment.h>
#include <kelo/shade_data.h>

namespace KUtils {

static Vector toVector(const Color& c) { return {c.r, c.g, c.b}; }

// Turns the normal by the transposed inverse, which keeps it upright on a stretched object.
static Vector normalToWorld(KeloContext& ctx, ObjectShadeInstance& object, const Vector& normal) {
    // Measuring the normal against each world axis taken into object space applies the transposed
    // matrix without building it. On an object stretched to twice its size along x, (1, 1, 0)
    // becomes (0.5, 1, 0). The length changes, so getChange normalizes afterwards.
    auto along = [&](const Vector& axis) { return dot(normal, object.worldToObjectVector(ctx, axis)); };
    return {along({1, 0, 0}), along({0, 1, 0}), along({0, 0, 1})};
}

Vector turnNormal(const Vector& normal, const Vector& bumpVector) {
    // The added part is at right angles to the normal, so a bump vector along the normal does
    // nothing. Normal (0, 0, 1) with bump (0.5, 0, 0) gives (0, 0.5, 1), scaled back to (0, 0.447,
    // 0.894). A vanishing or infinite result keeps the old normal.
    const Vector turned = normal + cross(normal, bumpVector);
    const float length = turned.length();
    return length > 1e-6f && std::isfinite(length) ? turned * (normal.length() / length) : normal;
}

void replaceBumpNormal(KeloContext& ctx) {
    // Null when the context has no fragment or the fragment has no such channel; there is then
    // nothing to replace.
    void* written = ctx.result.fragment ? ctx.result.fragment->getValuePtr(channelBumpNormal) : nullptr;
    if (!written) return;
    *static_cast<Vector*>(written) = Vector();
    writeBumpNormal(ctx, ctx.normal);
}

// --- parameters

void BumpSettings::describeAmount(Parameters& table) { table.add("bump_tex_mult", amount, 1, "Bump amount"); }

void BumpSettings::describeAmountTexture(Parameters& table) {
    table.add("bump_tex_mult_tex", amountTex, noDefault, "Bump amount texture");
}

void BumpSettings::describeShadows(Parameters& table) {
    table.add("bump_shadows", bumpShadows, false,
              "true to offset the surface shading point, in addition to the normal");
}

void BumpSettings::describeDeltaScale(Parameters& table) {
    table.add("bump_delta_scale", deltaScale, 1,
              "Scale for sampling the bitmap when map_type is 0. Normally this is tied to the ray "
              "differentials, but can be changed if necessary.");
}

void BumpSettings::describeMapType(Parameters& table) {
    table.add("map_type", mapType, 0,
              "The type of the map (0 - from regular texture output, 1 - normal map in tangent space, 2 - "
              "normal map in object space, 3 - normal map in camera space, 4 - normal map in world space, 5 "
              "- from texture bump output, 6 - explicit normal)");
    table.add("normal_uvwgen", normalUVWGen, UVWGenInterface::ID,
              "The uvw generator for the normal map texture when map_type is 1.");
    table.add("compute_bump_for_shadows", computeForShadows, true,
              "true to compute bump mapping for shadow rays in case the material is transparent; false to "
              "skip the bump map for shadow rays (faster rendering)");
}

void BumpSettings::setTexture(PluginBase* texture) {
    // One plug-in may offer both kinds. The code below then reads the colour and leaves the float
    // texture alone.
    colorTex = getColorTexture(texture);
    floatTex = queryInterface<TextureFloatInterface>(texture);
}

// --- at a point

std::optional<Bump> BumpSettings::computeBump(KeloContext& ctx) const {
    if (!hasTexture() || (ctx.isShadowRay() && !computeForShadows)) return {};
    const float scale = amountTex ? amount * amountTex->getTexFloat(ctx) : amount;
    if (mapType == bumpFromHeight) return bumpByHeight(ctx, scale);
    // Only heights and gradients can come from a float texture; the other types need a colour for
    // their three components. Unknown types change nothing.
    if (mapType < bumpFromHeight || mapType > normalExplicit || (!colorTex && mapType != bumpFromGradient))
        return {};

    // The flip is taken out here so that the change is added to the front normal, and multiplied
    // back in at the end, so the result faces the way the context's normal does.
    const float side = ctx.normalFlipped ? -1 : 1;
    const Vector front = ctx.normal * side;
    // An explicit normal replaces the surface's own and ignores the amount.
    const Vector bumped = mapType == normalExplicit ? toVector(colorTex->getTexColor(ctx).color)
                                                    : front + getChange(ctx, front) * scale;
    const float length = bumped.length();
    // Written as a negation so that a length that is not a number also ends here.
    if (!(length > 1e-6f && std::isfinite(length))) return {};
    return Bump{bumped * (side / length), {}, ctx.geomNormal};
}

// Heights rise from the front of the surface: from behind they are dents.
Bump BumpSettings::bumpByHeight(KeloContext& ctx, float scale) const {
    const Vector slope = colorTex ? getAutoBump(ctx, colorTex, bumpFacingNormal, deltaScale)
                                  : getAutoBump(ctx, floatTex, bumpFacingNormal, deltaScale);
    const bool fromBehind = ctx.backSide != ctx.normalFlipped;
    Bump bump{turnNormal(ctx.normal, slope * (fromBehind ? -scale : scale)), {}, ctx.geomNormal};
    if (bumpShadows) {
        const float height =
            colorTex ? colorTex->getTexColor(ctx).color.intensity() : floatTex->getTexFloat(ctx);
        // Moves the point back along the ray, and never forward, since negative heights count as
        // 0. Height 0.5 with scale 2 moves it by one length of rayDir.
        bump.offset = ctx.rayDir * -std::max(0.0f, height * scale);
    }
    return bump;
}

// What an amount of 1 adds to the normal of the front.
Vector BumpSettings::getChange(KeloContext& ctx, const Vector& front) const {
    if (mapType == bumpFromGradient)
        return colorTex ? colorTex->getTexGradient(ctx) : floatTex->getTexGradient(ctx);

    // Colours from 0 to 1 stand for components from -1 to 1, so (0.5, 0.5, 1) is the normal (0, 0,
    // 1).
    Vector mapped = toVector(colorTex->getTexColor(ctx).color) * 2 - Vector(1, 1, 1);
    if (mapType == normalInTangentSpace) return getTangentChange(ctx, normalize0(mapped), front);
    if (mapType == normalInCameraSpace) mapped = ctx.renderer->getFrameData()->camToWorld.m * mapped;
    // Without an ObjectShadeInstance the vector is used as if it were already in world space.
    if (mapType == normalInObjectSpace)
        if (auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance))
            mapped = normalToWorld(ctx, *object, mapped);
    // As a difference from the front, an amount of 1 lands exactly on the mapped normal and 0
    // leaves the front as it is.
    return normalize0(mapped) - front;
}

// Without a generator the tangents are those of the surface's default mapping.
Vector BumpSettings::getTangentChange(KeloContext& ctx, const Vector& mapped, const Vector& front) const {
    auto* surface = uvwGen ? nullptr : queryInterface<MappedSurface>(ctx.shadeData);
    // With neither a generator nor a mapped surface there are no tangents, and a zero change keeps
    // the front normal.
    if (!uvwGen && !surface) return {};
    bool valid = true;
    const Temporarily perFace(ctx.rayFlags, ctx.rayFlags | rayFramePerFace);
    const Transform toUVW =
        uvwGen ? uvwGen->getUVWTransform(ctx, valid) : surface->getUVWTransform(ctx, defaultMapChannel);
    if (!valid) return {};

    // The mapping tells how u, v and w change with position; the columns of its inverse are the
    // directions in which just one of them grows.
    const Matrix axes = inverse0(toUVW.m);
    const Vector u = normalize0(axes.f[0]), v = normalize0(axes.f[1]), w = normalize0(axes.f[2]);
    const float outward = dot(front, w) < 0 ? -1 : 1; // a mirrored map turns its third axis inwards
    const float fromFront = ctx.backSide != ctx.normalFlipped ? -1 : 1;
    // Only mayaCompatible reverses the u and v parts for a mirrored map or a view from behind; if
    // both apply, they cancel.
    const float along = mayaCompatible ? outward * fromFront : 1;
    // One is taken from z because computeBump adds the front normal itself: a flat (0, 0, 1) must
    // yield no change.
    return (u * mapped.x + v * mapped.y) * along + w * (outward * (mapped.z - 1));
}

// --- the materials

void BumpingMaterial::frameBegin(KeloRenderer* renderer) {
    SamplerMaterial::frameBegin(renderer);
    base.frameBegin();
}

BSDFSampler* BumpingMaterial::newBumpedSampler(KeloContext& ctx, int flags, const std::optional<Bump>& bump) {
    // Must be in place before newBSDF runs, because the layers take the normal from the context
    // when they are made.
    const BumpScope scope(ctx, bump);
    BumpBRDFSampler* sampler = wrap(ctx, base.newBSDF(ctx, flags));
    // Kept even when it is none, in which case the wrapper's scopes leave the context untouched.
    if (sampler) sampler->bump = bump;
    return sampler;
}

} // namespace KUtils
