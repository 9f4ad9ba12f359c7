// What shows through the surface: clear, frosted, or split into colours.

#include "plugins/common/spectrum.h"
#include "plugins/materials/brdf_kelo_mtl/sampler.h"

#include <kelo/fragment.h>

namespace KUtils {

constexpr uint32_t refractionSequence = 9999683, dispersionSequence = 159994938;
constexpr int deepestRefraction = 149;

bool DRR_BRDF::tracesRefractionFrom(const KeloContext& ctx) const {
    return point.tracesRefraction && ctx.depth <= deepestRefraction &&
           (refractWeight * ctx.pathWeight).intensity() > material->cutoff;
}

KeloContext* DRR_BRDF::spawnRefraction(KeloContext& ctx, uint32_t flags, const Color& weight) {
    const bool bends = ctx.depth < point.refractDepth, glossy = bends && glossyRefraction;
    flags |= rayRefraction;
    if (glossy) flags |= rayGlossy;
    if (bends && material->translucency) flags |= rayInside;
    return spawn(ctx, weight, flags, bends ? refracted : ctx.rayDir, material->refractAffectAlpha,
                 point.refractionSeesHilights);
}

static void aim(KeloContext& ctx, KeloContext& child, const Vector& dir) {
    setReflectDerivs(ctx, child, dir, 0, unlimited);
    child.copyRayState(ctx);
    child.setDir(dir);
}

// Around the bent ray, or for translucent objects straight into them.
bool DRR_BRDF::aimRefraction(KeloContext& ctx, KeloContext& child, float u) const {
    // Where shadows are transparent, lights already count behind the surface, as for the ray before it.
    if (material->refractAffectShadows) child.continueRay(ctx);
    if (ctx.depth >= point.refractDepth || !glossyRefraction) {
        aim(ctx, child, ctx.depth < point.refractDepth ? refracted : ctx.rayDir);
        return true;
    }
    const Vector axis = material->translucency == translucencyInward ? -normal : refracted;
    const Vector dir = sampleCosineLobe(axis, refractExponent, u, getDMCParam(child, 1));
    const bool leaves = backSide != totalReflection;
    if (dot(dir, geomNormal) * (leaves ? -1 : 1) > 0) return false;
    aim(ctx, child, dir);
    // Only a ray that leaves the object competes with highlights.
    if (!material->refractAffectShadows && backSide && !totalReflection)
        child.rayProbability = getCosineLobeDensity(refractExponent, u);
    return true;
}

// Each wavelength bends in its own way. A ray that has one keeps it, else weight is the colour of its own.
bool DRR_BRDF::aimDispersed(KeloContext& ctx, KeloContext& child, float u, Color& weight) const {
    const Vector micro = sampleCosineLobe(bendNormal, refractExponent, u, getDMCParam(child, 1));
    float wavelength = ctx.wavelength;
    weight = Color::white();
    if (wavelength == 0) {
        wavelength = shortestWavelength + (longestWavelength - shortestWavelength) * getDMCParam(child, 2);
        weight = getWavelengthWeight(wavelength);
        child.wavelength = wavelength;
    }
    const RefractedRay ray = refract(ctx.rayDir, micro, brdfFitCurve(wavelength, ior, material->dispersion));
    const float height = dot(ray.dir, bendNormal);
    if (backSide ? (height < 0) != ray.totalReflection : height > 0) return false;
    aim(ctx, child, ray.dir);
    if (material->refractAffectShadows) child.continueRay(ctx);
    return true;
}

// Adds up what the rays of frosted or dispersing glass see.
class GlossyRefraction final : public AdaptiveColorSampler {
public:
    explicit GlossyRefraction(const DRR_BRDF& surface) : surface(surface) {}
    void sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float u, float& valid) override {
        Color weight = Color::white();
        const bool disperses = surface.material->dispersionOn;
        valid =
            disperses ? surface.aimDispersed(ctx, child, u, weight) : surface.aimRefraction(ctx, child, u);
        if (valid == 0) return;
        child.pathWeight *= weight;
        const Color light = child.traceNowOrLater() * weight;
        color += light;
        if (!disperses) alpha += child.result.alpha;
        out = light * surface.refractWeight;
    }
    void multResult(float k) override {
        color *= k;
        alpha *= k;
    }

    Color color, alpha;

private:
    const DRR_BRDF& surface;
};

Color DRR_BRDF::traceGlossyRefraction(KeloContext& ctx, uint32_t flags, Color& alpha) {
    KeloContext* child = spawnRefraction(ctx, flags, refractWeight);
    if (!child) return {};
    const int n = getNumSamples(ctx, material->refractSubdivs, false);
    if (n > 1) child->oneOfMany = true;
    GlossyRefraction rays(*this);
    Color mean;
    ctx.renderer->getSequenceData()->samplingService->sample(
        mean, &rays, ctx, *child, n, material->dispersionOn ? dispersionSequence : refractionSequence);
    child->release();
    alpha = rays.alpha;
    return rays.color;
}

Color DRR_BRDF::computeRefraction(KeloContext& ctx, Color& background) {
    if (!tracesRefractionFrom(ctx)) return {};
    const bool caustic = ctx.rayFlags & rayPhoton && !(ctx.rayFlags & rayDiffusePhoton);
    if (caustic && material->refractAffectShadows) return {};
    const bool bends = ctx.depth < point.refractDepth;
    if (!bends && material->refractExitColorOn) return material->refractExitColor;

    Color light, alpha;
    if (bends && glossyRefraction) {
        IrradianceMap* map = material->refractMap.on && !(ctx.rayFlags & noInterpolation)
                                 ? material->refractIMap.get(ctx)
                                 : nullptr;
        if (map) {
            FreshIrradiance fresh(
                [&] { return traceGlossyRefraction(ctx, rayEnvironment | rayMapSample, alpha); });
            map->lookup(light, ctx, &fresh, point.refractGlossiness, refractWeight, 0);
            return light;
        }
        light = traceGlossyRefraction(ctx, rayEnvironment, alpha);
    } else {
        KeloContext* child = spawnRefraction(ctx, rayEnvironment, refractWeight);
        if (!child) return {};
        aimRefraction(ctx, *child, 0);
        light = child->traceNowOrLater();
        alpha = child->result.alpha;
        if (child->result.fragment && ctx.result.fragment)
            ctx.result.fragment->add(child->result.fragment, refractWeight, mergeSamples);
        child->release();
    }
    background = alpha.whiteComplement() * refractWeight;
    return light;
}

// --- the layer on its own

KeloContext* DRR_BRDF::RefractView::getNewContext(KeloContext& ctx, int& sequenceID, int kind) {
    const bool bends = ctx.depth < all.point.refractDepth;
    if (kind == noRays || !all.tracesRefractionFrom(ctx) || (!bends && all.material->refractExitColorOn))
        return nullptr;
    const bool disperses = bends && all.material->dispersionOn;
    sequenceID = int(disperses ? dispersionSequence : refractionSequence);
    return all.spawnRefraction(ctx, rayEnvironment, disperses ? all.refractWeight : all.refractShare);
}

float DRR_BRDF::RefractView::setupContext(KeloContext& ctx, KeloContext& child, float u, int) {
    if (ctx.depth >= all.point.refractDepth || !all.material->dispersionOn)
        return all.aimRefraction(ctx, child, u);
    Color weight;
    if (!all.aimDispersed(ctx, child, u, weight)) return 0;
    child.weight = weight * all.refractWeight;
    child.pathWeight = ctx.pathWeight * child.weight;
    return 1;
}

} // namespace KUtils
