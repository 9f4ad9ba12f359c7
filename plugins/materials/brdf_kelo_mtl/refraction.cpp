// What shows through the surface: clear, frosted, or split into colours.

#include "plugins/common/spectrum.h"
#include "plugins/materials/brdf_kelo_mtl/sampler.h"

#include <kelo/fragment.h>

namespace KUtils {

// Rays past refractDepth still go straight on, so that limit does not end a path; this one does. A
// surface at depth 149 may send one more ray.
constexpr int deepestRefraction = 149;

bool DRR_BRDF::tracesRefractionFrom(const KeloContext& ctx) const {
    return tracesRefraction && ctx.depth <= deepestRefraction &&
           (refractWeight * ctx.pathWeight).intensity() > material->cutoff;
}

// Within refractDepth the child follows the bent ray and may be glossy. Past it the child keeps
// the incoming direction, is sharp, and does not count as travelling inside. May return null.
KeloContext* DRR_BRDF::spawnRefraction(KeloContext& ctx, uint32_t flags, const Color& weight) {
    const bool bends = ctx.depth < refractDepth;
    flags |= rayRefraction;
    if (bends && glossyRefraction && point->refractGlossiness < sharpGlossiness) flags |= rayGlossy;
    // shareLight looks for this flag where the ray reaches the back of a face, to tell whether it
    // came through the object.
    if (bends && material->translucency) flags |= rayInside;
    return spawn(ctx, weight, flags, bends ? refracted : ctx.rayDir, material->refractAffectAlpha,
                 ctx.renderer->getSequenceData()->gi.refract_caustics);
}

static void aim(KeloContext& ctx, KeloContext& child, const Vector& dir) {
    setReflectDerivs(ctx, child, dir, mirroredRays, unlimited);
    child.copyRayState(ctx);
    child.setDir(dir);
}

// Aims around the bent ray or, with translucencyInward, straight into the object.
bool DRR_BRDF::aimRefraction(KeloContext& ctx, KeloContext& child, float u, Color& tint) const {
    // Transparent shadows let light samples pass this surface, so the ray meets lights as the ray before it
    // would have.
    const bool bends = ctx.depth < refractDepth;
    const bool shares = !material->dispersionOn && samplesLightsBehind(ctx);
    if (material->refractAffectShadows && !shares) child.continueRay(ctx);
    // The sharp or unbent case cannot fail, which lets computeRefraction ignore the result for its
    // single ray.
    if (!bends || !glossyRefraction) {
        aim(ctx, child, bends ? refracted : ctx.rayDir);
        return true;
    }
    if (material->dispersionOn) return aimDispersed(ctx, child, u, tint);
    const Vector axis = material->translucency == translucencyInward ? -normal : refracted;
    const Vector dir = sampleCosineLobe(axis, refractExponent, u, getDMCParam(child, 1));
    // True when the ray ends outside: it comes from behind and gets out, or comes from the front
    // and is thrown back. The sample must then lie on the side of geomNormal, otherwise on the
    // opposite side.
    const bool leaves = backSide != totalReflection;
    if (dot(dir, geomNormal) * (leaves ? -1 : 1) > 0) return false;
    aim(ctx, child, dir);
    // Light samples look for the same lamps here, so the ray needs its density for the two to be
    // weighed against each other.
    if (shares) child.rayProbability = getCosineLobeDensity(refractExponent, u);
    return true;
}

// Each wavelength bends in its own way. A ray that has none yet takes one.
bool DRR_BRDF::aimDispersed(KeloContext& ctx, KeloContext& child, float u, Color& tint) const {
    // Varies the normal instead of the direction, because each wavelength must then be bent by its
    // own IOR.
    const Vector micro = sampleCosineLobe(bendNormal, refractExponent, u, getDMCParam(child, 1));
    if (ctx.wavelength == 0) {
        child.wavelength =
            shortestWavelength + (longestWavelength - shortestWavelength) * getDMCParam(child, 2);
        // The tint is applied only where the wavelength is first chosen. Later surfaces keep that
        // wavelength, and tinting again would colour the light twice.
        tint = getWavelengthWeight(child.wavelength);
    }
    const RefractedDirection ray =
        refractDirection(ctx.rayDir, micro, brdfFitCurve(child.wavelength, ior, material->dispersion));
    const bool staysInside = !backSide || ray.totalReflection;
    const float height = dot(ray.dir, bendNormal);
    if (staysInside ? height > 0 : height < 0) return false;
    aim(ctx, child, ray.dir);
    return true;
}

// Dispersed and plain rays use separate sample sequences. With dispersion the alpha is cleared, so
// the whole refractWeight counts as background.
Color DRR_BRDF::traceGlossyRefraction(KeloContext& ctx, uint32_t flags, Seen& seen) {
    const int count = getNumSamples(ctx, material->refractSubdivs, false);
    const uint32_t sequenceID = material->dispersionOn ? dispersionSequence : refractionSequence;
    const Color light = traceGlossy(ctx, spawnRefraction(ctx, flags, refractWeight), &DRR_BRDF::aimRefraction,
                                    count, sequenceID, seen);
    if (material->dispersionOn) seen.alpha = Color();
    return light;
}

// Returns light without refractWeight, while background is already weighted. The cutoff is tested
// first, so a negligible refraction gives black even where an exit colour is set.
Color DRR_BRDF::computeRefraction(KeloContext& ctx, Background& background) {
    if (!tracesRefractionFrom(ctx)) return {};
    const bool caustic = ctx.rayFlags & rayPhoton && !(ctx.rayFlags & rayDiffusePhoton);
    if (caustic && material->refractAffectShadows) return {};
    const bool bends = ctx.depth < refractDepth;
    if (!bends && material->refractExitColorOn) return material->refractExitColor;

    Color light;
    Seen seen;
    if (bends && glossyRefraction) {
        IrradianceMap* map = material->refractMap.on && !(ctx.rayFlags & noInterpolation)
                                 ? material->refractIMap.get(ctx)
                                 : nullptr;
        if (map) {
            FreshIrradiance fresh(
                [&] { return traceGlossyRefraction(ctx, rayEnvironment | rayMapSample, seen); });
            map->lookup(light, ctx, &fresh, point->refractGlossiness, refractWeight, 0);
            // Leaves background untouched, as the map returns only light.
            return light;
        }
        light = traceGlossyRefraction(ctx, rayEnvironment, seen);
    } else {
        KeloContext* child = spawnRefraction(ctx, rayEnvironment, refractWeight);
        if (!child) return {};
        Color tint;
        aimRefraction(ctx, *child, 0, tint);
        light = child->traceNowOrLater();
        seen = {child->result.alpha, child->result.backdrop};
        // Channels are merged for the single ray only; the many rays of a glossy refraction bring
        // back just colour, alpha and backdrop.
        if (child->result.fragment && ctx.result.fragment)
            mergeChannels(*ctx.result.fragment, *child->result.fragment, refractWeight);
        child->release();
    }
    // The share is what the ray saw past all objects: an alpha of 0.75 under a weight of 0.8
    // leaves 0.2.
    background = {seen.alpha.whiteComplement() * refractWeight, seen.backdrop * refractWeight};
    return light;
}

} // namespace KUtils
