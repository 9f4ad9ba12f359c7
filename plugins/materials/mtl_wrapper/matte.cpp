// The wrapper as a matte: the background, darkened by shadows and covered by reflections.

#include "imageio/region/fragments.h"
#include "plugins/common/materials/reflection_lobes.h"
#include "plugins/common/materials/traced_layer.h"
#include "plugins/materials/mtl_wrapper/mtl_wrapper.h"
#include "sdk/types/value_functions.h"

#include <kelo/white_brdf.h>

namespace KUtils {

namespace {

// Without a fragment this does nothing, so callers need not ask whether render channels are
// wanted.
void write(KeloContext& ctx, int channel, const Color& value) {
    if (ctx.result.fragment) ctx.result.fragment->setValue(channel, &value);
}

// part / whole, and 1 where the whole is black.
Color getShare(const Color& part, const Color& whole) {
    // Each component stands alone: 0.2 of 0.5 gives 0.4. A whole of 1e-6 or less counts as black,
    // which avoids the division by zero and means that a point without light has no shadow.
    Color share;
    for (int i = 0; i < 3; i++) share[i] = whole[i] > 1e-6f ? part[i] / whole[i] : 1;
    return share;
}

} // namespace

// Reflections come first, then shadows, then the background that both leave. With lit 0.6,
// uncovered 0.5 and an opacity of 1, shown is 0.3: that share of the background goes to
// channelBackground and the other 0.7 to channelShadow.
void MtlWrapper::shadeMatte(KeloContext& ctx) {
    ctx.surfaceFlags |= surfaceMatte;
    ShadeResult& result = ctx.result;
    const Color white = Color::white(), background = getBackground(ctx);
    result.setTransparent();
    if (result.fragment) result.fragment->reset(presetTransparent);

    const float mayaAlpha = mayaBackgroundShaderCompatibility ? alphaContributionTex->getTexFloat(ctx) : 0;
    if (mayaBackgroundShaderCompatibility) traceMayaReflection(ctx, mayaAlpha);
    // With the Maya setting the reflection is added without covering the background, so all of it
    // stays uncovered here.
    const Color uncovered = mayaBackgroundShaderCompatibility ? white : catchReflections(ctx);

    const float strength =
        mayaBackgroundShaderCompatibility ? shadowBrightnessTex->getTexFloat(ctx) : surface.shadowBrightness;
    // This must follow the reflections: catchReflections() assigns the result's colour, while
    // catchShadows() adds to it, and its light would be lost the other way round. A strength of
    // 0.5 turns a share of 0.2 into 0.6, and a strength of 0 leaves no shadow.
    const Color lit = surface.shadows ? mix(white, catchShadows(ctx), strength) : white;
    // The transparency read here is the one that the reflection step has left in the result, not
    // the one set at the top.
    const Color opacity = result.transparency.whiteComplement(), shown = lit * uncovered * opacity;
    result.color += surface.shadowTintColor * lit.whiteComplement() * opacity;

    if (surface.affectAlpha && !mayaBackgroundShaderCompatibility)
        result.alpha += (white - result.alphaTransparency) * (lit * uncovered).whiteComplement();
    else if (surface.affectAlpha && result.alpha.intensity() < 1e-6f)
        result.alpha = lit.whiteComplement() * mayaAlpha;
    result.alpha = clamp(result.alpha, 0, 1);

    write(ctx, channelShadow, background * shown.whiteComplement());
    write(ctx, channelBackground, background * shown);
    // This wipes the channels written so far. What is written further down, channelBackgroundColor
    // and the channel list, comes after it and stays.
    if (result.fragment && !surface.generateRenderElements) result.fragment->reset(presetTransparent);
    if (ctx.isCameraHit() || ctx.flags2 & ownAlpha)
        for (int i = 0; i < 3; i++)
            result.backdrop[i] = background[i] * std::min(shown[i], 1 - result.alpha[i]);
    // The background goes either into its own channel or into the colour, never both, or it would
    // count twice.
    if (result.fragment && ctx.isCameraHit()) // the camera keeps the background apart, for colour mapping
        write(ctx, channelBackgroundColor, background * shown);
    else
        result.color += background * shown;
    channels.write(ctx);
}

// The background behind this point. With matteProjected it is what the camera sees there, whichever way the
// ray came.
Color MtlWrapper::getBackground(KeloContext& ctx) const {
    const KeloFrameData* frame = ctx.renderer->getFrameData();
    if (matteForSecondaryRays != matteProjected || ctx.depth == 0 || !frame) return getEnvironmentBehind(ctx);
    // The copy looks from the camera through this point, with the image position that belongs to
    // it, so that a reflected ray finds the same background as the camera. The caller's ray is
    // left as it is.
    KeloContext* view = ctx.newSameContext();
    view->rayOrigin = frame->camToWorld.offs;
    view->setDir(normalize0(Vector(ctx.hitPoint - view->rayOrigin)));
    frame->project(&ctx.hitPoint.x, view->imageX, view->imageY);
    const Color background = getEnvironmentBehind(*view);
    view->release();
    return background;
}

// The base material is shaded in full, but its channels land in `caught` instead of the pixel. Its
// colour is then replaced by the reflection and refraction alone, so its diffuse light does not
// show on the matte.
Color MtlWrapper::catchReflections(KeloContext& ctx) {
    MatteFragment caught;
    MatteFragmentManager manager(fragments);
    FragmentList list(&manager);
    {
        // These three go back to their old values at the closing brace, before the list and the
        // fragment they point to are gone.
        const Temporarily ownList(ctx.fragmentList, &list);
        const Temporarily ownFragment(ctx.result.fragment, &caught);
        const Temporarily ownManager(ctx.result.fragmentManager, nullptr);
        base.shadeOrBlack(ctx);
    }
    ctx.result.color =
        caught.reflection * surface.reflectionAmount + caught.refraction * surface.refractionAmount;
    applyAlphaContribution(ctx);
    return (caught.reflectionAlpha * surface.reflectionAmount).whiteComplement();
}

// Where no ray is sent, the result stays as shadeMatte() has set it, transparent.
void MtlWrapper::traceMayaReflection(KeloContext& ctx, float alpha) const {
    if (!mayReflect(ctx) || ctx.depth >= getMaxDepth(*ctx.renderer->getSequenceData(), traceDepth)) return;
    const Vector mirror = getMirrorDirection(ctx.rayDir, ctx.normal, ctx.geomNormal);
    KeloContext* ray = ctx.newSpawnContext(Color::white(), spawnMirror, mirror);
    if (!ray) return;
    setReflectDerivs(ctx, *ray, mirror, mirroredRays, unlimited);
    const Color light = ray->traceCurrentRay() * reflectionFilterTex->getTexColor(ctx).color;
    // The answer has to be read before the ray is released in the next line.
    const bool blocked = ray->result.transparency.intensity() <= 1e-6f;
    ray->release();
    ctx.result.set(light, Color(), Color(surface.affectAlpha && blocked ? 0 : alpha), Color());
}

// The share of diffuse light that the base material reflects: the matte stands for ground of this colour.
Color MtlWrapper::getGroundColor(KeloContext& ctx) const {
    // Without a sampler the ground counts as white. The normal side is asked first and the reverse
    // side only if that has no BRDF; with neither, the default colour is returned. The sampler is
    // given back in each case.
    BSDFSampler* sampler = base.newBSDF(ctx, 0);
    if (!sampler) return Color::white();
    Color color, light = Color::white();
    BRDFSampler* brdf = sampler->getBRDF(normalSide);
    if (!brdf) brdf = sampler->getBRDF(reverseSide);
    if (brdf) color = brdf->getDiffuseColor(light);
    giveBackWithoutID(ctx, sampler);
    return color;
}

// Light that other objects add, compared with a scene without them, goes into the colour.
Color MtlWrapper::catchShadows(KeloContext& ctx) const {
    const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
    // The side is remembered, so that the second flip below undoes exactly the first one and the
    // caller gets its normal back.
    const bool flips = ctx.backSide;
    if (flips) ctx.flipNormal();
    WhiteBRDF white;
    white.sharesWithDiffuseRays = sequence.globalLightManager->isGatheringPoint(ctx);
    Color lit = sequence.lightManager ? sequence.lightManager->evalLight(ctx, white) : Color();
    // The sampler gathers this sum while evalLight() runs, so it can be asked only afterwards.
    Color unshadowed = white.getUnshadowed();
    write(ctx, channelRawLight, lit);
    write(ctx, channelRawShadow, unshadowed - lit);
    write(ctx, channelMatteShadow, Color::white() - getShare(lit, unshadowed));

    auto* indirect = dynamic_cast<DefaultGlobalLightManager*>(sequence.globalLightManager);
    // Other kinds of light manager make the cast null, and then direct light alone decides the
    // shadow. The raw channels above hold direct light in either case.
    if (indirect && surface.giAmount > 1e-6f) {
        Color unshadowedGI, litGI;
        indirect->evalMatte(ctx, unshadowedGI, litGI);
        unshadowed += unshadowedGI * surface.giAmount;
        lit += litGI * surface.giAmount;
    }
    if (flips) ctx.flipNormal();

    // With 0.3 of 0.5 the share is 0.6 and the gain 0. With 0.8 of 0.5 the share is held at 1 and
    // the gain is 0.3. A shortfall of less than 1e-6 is taken for rounding and darkens nothing.
    Color share = getShare(lit, unshadowed), gain;
    for (int i = 0; i < 3; i++) {
        gain[i] = std::max(lit[i] - unshadowed[i], 0.0f);
        if (lit[i] - unshadowed[i] > -1e-6f) share[i] = 1;
    }
    // The threshold spares the base material a request for a sampler where no light was added.
    if (gain.maxComponentValue() >= 1e-6f) ctx.result.color += gain * getGroundColor(ctx);
    return share;
}

} // namespace KUtils
