/*
 * Turns a diffuse colour and a transparency into reflected light, passed light and new diffuse
 * rays. init has to come first, as it fixes the colours, normal and roughness factors for one hit.
 * getBRDF then picks the side whose normal eval uses for direct light. traceForward adds the
 * indirect light, while getNewContext prepares the directions for a caller that draws the diffuse
 * rays itself.
 */
#include "plugins/materials/brdf_diffuse/diffuse_sampler.h"

#include "sdk/types/value_functions.h"

namespace KUtils {

void MyDiffuseBRDF::init(KeloContext& ctx, const Color& color, const Color& passing, bool twoSides,
                         float roughness, bool useMap) {
    transparency = clamp(passing, 0, 1);
    // What passes cannot be reflected too, so the two shares together stay within 1.
    diffuse = clamp(color * transparency.whiteComplement(), 0, 1);
    normal = ctx.normalFlipped ? -ctx.normal : ctx.normal;
    gathers = ctx.renderer->getSequenceData()->globalLightManager->isGatheringPoint(ctx);
    doubleSided = twoSides;
    backSide = ctx.backSide;
    useIrradianceMap = useMap;

    rough = roughness > 0;
    if (rough) ctx.surfaceFlags |= surfaceRough;
    const float variance = roughness * roughness;
    // The two factors of Oren and Nayar: a roughness of 0.5 has the variance 0.25 and gives 0.784
    // and 0.331. A smooth surface gets 1 and 0, which is plain Lambert.
    roughA = rough ? 1 - 0.5f * variance / (variance + 0.33f) : 1;
    roughB = rough ? 0.45f * variance / (variance + 0.09f) : 0;
}

BRDFSampler* MyDiffuseBRDF::getBRDF(int side) {
    // Exactly one side answers: the reverse one if a double-sided surface is hit from behind, the
    // front otherwise.
    if (side == reverseSide ? !doubleSided || !backSide : doubleSided && backSide) return nullptr;
    sideNormal = side == reverseSide ? -normal : normal;
    return this;
}

Color MyDiffuseBRDF::getDiffuseColor(Color& light) {
    const Color answer = diffuse * light;
    light *= transparency;
    return answer;
}

Color MyDiffuseBRDF::eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
                          int flags) {
    // The copy is needed because light is dimmed before the early return: it passes the surface
    // even where nothing is reflected.
    const Color arriving = light;
    light *= transparency;
    unshadowed *= transparency;
    const float cosine = std::min(dot(L, sideNormal), 1.0f);
    // Written as a negation so that a cosine that is not a number ends here as well.
    if (!(flags & evalDiffuseLight) || !(cosine > 0)) return {};

    float density = 2 * cosine;
    if (rough) density *= getRoughShare(ctx.rayDir, L, cosine);
    // Diffuse rays may find the same light, so each way gets only its share. Halving the density
    // below turns 2 x cosine back into the cosine.
    if (gathers) density *= powerHeuristic(lightPdf, density);
    return arriving * diffuse * (density / 2);
}

float MyDiffuseBRDF::getRoughShare(const Vector& in, const Vector& L, float cosine) const {
    Vector out = -in;
    float cosOut = dot(out, sideNormal);
    if (cosOut < 0) {
        out = -out;
        cosOut = -cosOut;
    }
    cosOut = std::min(cosOut, 1.0f);

    const Vector acrossOut = out - sideNormal * cosOut, acrossL = L - sideNormal * cosine;
    const float size = acrossOut.length() * acrossL.length();
    // If a direction runs along the normal, there is no azimuth to compute. The 1 does no harm, as
    // the tangent below is then 0.
    const float azimuth = size < 1e-6f ? 1 : dot(acrossOut, acrossL) / size;
    if (azimuth < 0) return roughA;
    // The smaller cosine belongs to the steeper angle.
    const float steep = std::acos(std::min(cosine, cosOut)), flat = std::acos(std::max(cosine, cosOut));
    return roughA + roughB * azimuth * std::sin(steep) * std::tan(flat);
}

void MyDiffuseBRDF::traceForward(KeloContext& ctx, int doDiffuse) {
    const Color indirect = doDiffuse ? ctx.reflectDiffuse(diffuse, transparency) : Color();
    ctx.result.set(indirect, transparency, transparency.whiteComplement(), transparency);
}

KeloContext* MyDiffuseBRDF::getNewContext(KeloContext& ctx, int& sequenceID, int kind) {
    // A hit from behind gets no rays of this kind.
    if (kind != diffuseRaysToo || backSide) return nullptr;
    sequenceID = int(0x894032AC);
    rays.init(ctx.normal, diffuse, ctx.geomNormal);
    return ctx.newSpawnContext(diffuse, spawnDiffuse, ctx.normal);
}

} // namespace KUtils
