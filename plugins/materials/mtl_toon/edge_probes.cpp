#include "plugins/materials/mtl_toon/edge_probes.h"

#include "plugins/common/materials/wrapping.h"

#include <kelo/shade_data.h>

#include <numbers>

namespace KUtils {

constexpr int mostUnseen = 64; // surfaces that one probe passes

// Whether the probe has hit a material that gives no sampler, and so does not show. The material takes the
// probe for a diffuse ray, for which it draws no lines.
static bool isUnseen(KeloContext& probe) {
    auto* surface = queryInterface<BSDFInterface>(probe.shadeData);
    const Temporarily diffuse(probe.rayFlags, probe.rayFlags | rayGI);
    BSDFSampler* sampler = takeSampler(surface, probe, 0);
    giveBack(probe, sampler);
    return surface && !sampler;
}

// Sends probes through the corners of a square of this width that stands on its tip.
template<class Test> bool EdgeProbes::anyProbe(float width, Test test) const {
    const float reach = width / std::numbers::sqrt2_v<float>;
    const std::pair<float, float> corners[] = {{0, -reach}, {-reach, 0}, {reach, 0}, {0, reach}};
    // Behind a transparent surface the probes begin half-way between it and the point.
    const double start = ctx.transpDepth ? (ctx.mint + ctx.hitDistance) / 2 : ctx.mint;
    const double nearest = std::max(start * ctx.traceVector.length(), double(limits.traceBias));

    for (const auto& [dx, dy] : corners) {
        const float x = shiftX + dx, y = shiftY + dy;
        KeloContext* probe = ctx.newSameContext();
        probe->rayOrigin = ctx.rayOrigin + (ctx.dOdx * x + ctx.dOdy * y);
        probe->setDir(normalize0(ctx.rayDir + ctx.dDdx * x + ctx.dDdy * y));
        probe->mint = nearest;
        probe->maxt = unlimited;
        while (ctx.renderer->findIntersection(*probe) && probe->objectKey != ctx.objectKey &&
               isNearer(*probe) && isUnseen(*probe)) {
            probe->mint = probe->hitDistance;
            probe->skipID = probe->hitID;
            if (++probe->transpDepth > mostUnseen) break;
        }
        const bool found = test(*probe);
        probe->release();
        if (found) return true;
    }
    return false;
}

bool EdgeProbes::isNearer(const KeloContext& probe) const {
    return probe.hitDistance <= ctx.hitDistance * ctx.traceVector.length();
}

// Whether the probe has hit a toon material. As a shadow ray it costs the material little, and gets no lines.
static bool meetsToon(KeloContext& probe) {
    probe.rayFlags |= rayShadow;
    giveBack(probe, takeSampler(queryInterface<BSDFInterface>(probe.shadeData), probe, 0));
    return probe.toonTag == toonTag;
}

// Where another toon object stands before this one, the line belongs to that object.
bool EdgeProbes::probeSilhouette(float width) const {
    return anyProbe(width, [&](KeloContext& probe) {
        return !probe.hasHit() ||
               (probe.objectKey != ctx.objectKey && !(isNearer(probe) && meetsToon(probe)));
    });
}

bool EdgeProbes::probeCrease(float width) const {
    return anyProbe(width, [&](const KeloContext& probe) {
        return probe.hasHit() && probe.objectKey == ctx.objectKey && !isNearer(probe) && isCrease(probe);
    });
}

// At a step each of the two points lies on another side of the other one's face. Points of one face may seem
// to: where they are close to each other, their distance is mere rounding.
bool EdgeProbes::isCrease(const KeloContext& probe) const {
    const float side = ctx.normalFlipped ? -1 : 1;
    if (dot(probe.normal, ctx.normal) * side < limits.normalThreshold) return true;
    if (probe.hitID == ctx.hitID) return false;
    const Vector step(probe.hitPoint - ctx.hitPoint);
    return dot(step, ctx.geomNormal) * side * dot(-step, probe.geomNormal) <
           -limits.zThreshold * step.lengthSqr();
}

} // namespace KUtils
