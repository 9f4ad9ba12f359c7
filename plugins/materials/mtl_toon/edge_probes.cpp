#include "plugins/materials/mtl_toon/edge_probes.h"

#include "plugins/common/materials/wrapping.h"

#include <kelo/shade_data.h>

#include <numbers>

namespace KUtils {

constexpr int mostUnseen = 64; // surfaces that one probe passes

// A material without a sampler does not show. Asked as by a diffuse ray, it draws no lines itself.
static bool isUnseen(KeloContext& probe) {
    auto* surface = queryInterface<BSDFInterface>(probe.shadeData);
    const Temporarily diffuse(probe.rayFlags, probe.rayFlags | rayGI);
    BSDFSampler* sampler = takeSampler(surface, probe, 0);
    giveBack(probe, sampler);
    return surface && !sampler;
}

// The corners of a square of this width that stands on its tip.
template<class Test> bool EdgeProbes::anyProbe(float width, Test test) const {
    const float reach = width / std::numbers::sqrt2_v<float>;
    const std::pair<float, float> corners[] = {{0, -reach}, {-reach, 0}, {reach, 0}, {0, reach}};
    // Behind a transparent surface they begin half-way from there.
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

// As a shadow ray the probe costs the material little, and draws no lines itself.
static bool meetsToon(KeloContext& probe) {
    probe.rayFlags |= rayShadow;
    giveBack(probe, takeSampler(queryInterface<BSDFInterface>(probe.shadeData), probe, 0));
    return probe.toonTag == toonTag;
}

// Where a toon object stands before this one, the line is that one's.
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

// At a step each of the two points lies on another side of the other one's face.
bool EdgeProbes::isCrease(const KeloContext& probe) const {
    const float side = ctx.normalFlipped ? -1 : 1;
    if (dot(probe.normal, ctx.normal) * side < limits.normalThreshold) return true;
    const Vector step(probe.hitPoint - ctx.hitPoint);
    return dot(step, ctx.geomNormal) * side * dot(-step, probe.geomNormal) <
           -limits.zThreshold * step.lengthSqr();
}

} // namespace KUtils
