/*
 * Holds the steps that materials share around shading. shadeWithSampler takes a sampler from
 * newBSDF, shades with it, hands it back and lets the guard clean the result. The guard's flag
 * outlives single points and is cleared in frameBegin, so an override of that method has to call
 * this one.
 */
#include "plugins/common/materials/material.h"

namespace KUtils {

TextureInterface* getColorTexture(PluginBase* plugin) {
    return getUVWGen(plugin) ? nullptr : queryInterface<TextureInterface>(plugin);
}

Color getEnvironmentBehind(KeloContext& ctx) {
    // The miss is shaded in a context of its own, which leaves the result in ctx untouched.
    KeloContext* miss = ctx.newSameContext();
    miss->maxt = unlimited;
    miss->setRayResult(hitNothing, nullptr);
    if (ctx.rayFlags & rayEnvironment)
        ctx.renderer->shadeRayResult(*miss);
    else
        ctx.renderer->evalEnvironment(*miss);
    const Color color = miss->result.color;
    miss->release();
    return color;
}

Color compensateExposure(const KeloContext& ctx, Color color) {
    CameraExposure* camera = ctx.renderer->getSequenceData()->cameraExposure;
    const Color exposure = camera ? camera->getColor() : Color::white();
    // A channel with almost no exposure keeps its value, as dividing would blow it up. Otherwise
    // an exposure of 0.5 turns 0.2 into 0.4.
    for (int i = 0; i < 3; i++)
        if (std::abs(exposure[i]) > 1e-12f) color[i] /= exposure[i];
    return color;
}

float getWorkflowGamma(const KeloContext& ctx) {
    const auto& mapping = ctx.renderer->getSequenceData()->colorMapping;
    return mapping.linearWorkflow ? mapping.gamma : 1;
}

void ColorGuard::check(KeloContext& ctx, const Plugin& material, bool allowNegative) {
    const Color shaded = ctx.result.color;
    // Float textures that were resampled have colours a little below 0: nobody sees them, and no material is
    // to blame.
    const float unseen = -0.001f * std::max(shaded.maxComponentValue(), 1.0f);
    Color& color = ctx.result.color;
    bool valid = true;
    for (int i = 0; i < 3; i++)
        if (!std::isfinite(color[i]) || (color[i] < 0 && !allowNegative)) {
            // If the brightest channel is 5, the limit is -0.005: -0.004 becomes 0 silently, -0.01
            // becomes 0 and counts as invalid. An undefined value fails the comparison and so
            // counts as well.
            valid &= color[i] < 0 && color[i] > unseen;
            color[i] = 0;
        }
    // The exchange sets the flag and reads it in one step, so only one of several threads goes on
    // to warn. It is not reached for valid colours, which therefore don't use up the warning.
    if (valid || reported.exchange(true)) return;
    if (ProgressCallback* progress = ctx.renderer->getSequenceData()->progress)
        progress->WarningMsg("Material \"%s\" produced overbright or invalid color (rgb=%f %f %f).\n",
                             material.getName() ? material.getName() : "", shaded.r, shaded.g, shaded.b);
}

void SamplerMaterial::frameBegin(KeloRenderer* renderer) {
    KeloMaterial::frameBegin(renderer);
    guard.frameBegin();
}

void SamplerMaterial::shadeWithSampler(KeloContext& ctx, int flags) {
    BSDFSampler* sampler = newBSDF(ctx, flags);
    if (!sampler) return;
    RTRayCallback* const callback = ctx.getRayCallback(*this);
    if (callback && weighsItsRays()) ctx.rayCallback = callback;
    shadeBSDF(ctx, sampler);
    // The callback is meant for this sampler's shading alone and must not stay in the context
    // afterwards.
    ctx.rayCallback = nullptr;
    deleteBSDF(ctx, sampler);
    guard.check(ctx, *this);
}

} // namespace KUtils
