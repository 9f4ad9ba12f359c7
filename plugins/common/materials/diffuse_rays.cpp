/*
 * Estimates the light on a matt point with one traced ray per sample. init sets the frame and
 * clears the sums, so it comes before any sample; sampleColor then aims the child through
 * sampleDirection, traces it and adds the light to the sums unfiltered, while its caller gets the
 * filtered colour.
 */
#include "plugins/common/materials/diffuse_rays.h"

#include "sdk/sampling/basis.h"

#include <kelo/material.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

void DiffuseReflectionSampler::init(const Vector& normal, const Color& color, const Vector& face) {
    const auto [u, v] = makeOrthonormalBasis(normal);
    frame = {u, v, normal};
    filter = color;
    geomNormal = face;
    sum = alphaSum = Color();
}

float DiffuseReflectionSampler::sampleDirection(KeloContext& ctx, KeloContext& child, float s) const {
    const float phi = 2 * pi * BRDFSampler::getDMCParam(child, 1);
    Vector dir;
    if (ctx.isUnoriented()) { // a point without orientation gathers from all around
        const float z = 2 * s - 1, r = std::sqrt(1 - z * z);
        dir = {std::cos(phi) * r, std::sin(phi) * r, z};
        child.rayProbability = 0.5f;
    } else {
        // The square root makes directions as dense as their cosine: s = 0.25 gives a cosine of
        // 0.5 and a rayProbability of 1.
        const float cosine = std::sqrt(s), sine = std::sqrt(1 - s);
        dir = frame * Vector(sine * std::cos(phi), sine * std::sin(phi), cosine);
        child.rayProbability = 2 * cosine;
        // Written as a negation so that an undefined direction is refused too.
        if (!(dot(dir, geomNormal) > -0.001f)) return 0;
    }
    const auto& gi = ctx.renderer->getSequenceData()->gi;
    setReflectDerivs(ctx, child, dir, mirroredRays, gi.ray_distance_on ? gi.ray_distance : unlimited);
    child.copyRayState(ctx);
    child.setDir(dir);
    return 1;
}

void DiffuseReflectionSampler::sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float s,
                                           float& valid) {
    valid = sampleDirection(ctx, child, s);
    // A refused direction leaves out and both sums as they were.
    if (valid == 0) return;
    const Color light = child.traceCurrentRay();
    sum += light;
    alphaSum += child.result.alpha;
    out = light * filter;
}

} // namespace KUtils
