// A surface that shines, and lets through as much as its transparency says.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/materials/channel_list.h"
#include "plugins/common/materials/material.h"
#include "plugins/common/textures/inputs.h"
#include "sdk/types/value_functions.h"

#include <kelo/library.h>

using namespace KUtils;

// Gives a surface a colour of its own and dims what passes through it by its transparency, without
// reflecting light. For a point, BRDFLight evaluates its inputs in initBSDF and leaves the results
// in a LightBSDF, which answers later calls from these values alone. So initBSDF must run before
// the sampler is asked for anything, and frameBegin before blocksAllLight, whose answer it works
// out.
int writeLightForGpu(GpuText&);

namespace {

struct LightBSDF : BRDFSampler, BSDFSampler {
    // The bool compares as 0 or 1. Unless doubleSided is set, the sampler answers for side 0 from
    // wherever the ray comes; with it, a hit on the back answers for side 1 only.
    BRDFSampler* getBRDF(int side) override { return side == (doubleSided && backSide) ? this : nullptr; }

    // light is changed in place, so that the layers below get what this one lets through. The
    // black result says that nothing is reflected.
    Color getDiffuseColor(Color& light) override {
        light *= transparency;
        return {};
    }
    Color getLightMult(Color& light) override { return getDiffuseColor(light); }
    Color eval(KeloContext&, const Vector&, Color& light, Color& unshadowed, float, int) override {
        unshadowed *= transparency;
        return getDiffuseColor(light);
    }
    void traceForward(KeloContext& ctx, int) override {
        ctx.result.setPassing(transparency);
        if (!backSide || emitOnBackSide) ctx.result.color = color;
        // The channel takes its value from the result, so the colour must be in place before this.
        if (ctx.result.fragment) ctx.result.fragment->setValue(channelSelfIllumination, &ctx.result.color);
        channels->write(ctx);
    }
    // The surface shines however transparent it is. So it claims to be opaque when a ray asks whether to pass
    // without shading (rayAskTransparency).
    Color getTransparency(KeloContext& ctx) override {
        return ctx.rayFlags & rayAskTransparency ? Color() : transparency;
    }
    Color getSelfIllumination(KeloContext&) override { return !backSide || doubleSided ? color : Color(); }

    Color color, transparency;
    // Not owned: it points into the plugin, and traceForward uses it without a test for null.
    const ChannelList* channels = nullptr;
    bool doubleSided = false, backSide = false, emitOnBackSide = true;
};

class BRDFLight : public WithGpuText<SimpleBSDF<LightBSDF>, writeLightForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("color", color.texture, noDefault, "The self-illumination color");
        table.add("colorMultiplier", multiplier.texture, 1.0f, "Color Multiplier");
        table.add("transparency", transparency.texture, noDefault, "Transparency of the BRDF");
        table.add("doubleSided", doubleSided, false,
                  "Stored only: emitOnBackSide says whether the back shines");
        table.add("emitOnBackSide", emitOnBackSide, true, "Emit on back side");
        channels.describe(table);
        table.add("compensateExposure", compensates, false, "Compensate camera exposure");
        table.add("multiplyByOpacity", multiplyByOpacity, false,
                  "When enabled the color of the light brdf is multiplied by the brdf's opacity ( inverse of "
                  "the brdf's transparency )");
    }

    void frameBegin(KeloRenderer* renderer) override {
        SimpleBSDF::frameBegin(renderer);
        channels.frameBegin();
        // A real texture may differ from point to point, so only a plain value whose upper bound
        // is black counts as opaque for the whole frame.
        opaque = !isRealTexture(transparency.texture) && transparency.bounds().max.color.isBlack();
    }

    bool weighsItsRays() override { return true; }
    bool blocksAllLight() override { return opaque; }

    void initBSDF(KeloContext& ctx, LightBSDF& sampler, int) override {
        sampler.transparency = clamp(transparency(ctx).color, 0, 1); // more would make light
        // The picture's own alpha may cut the light out, and must not darken it, too.
        const bool isCut = multiplyByOpacity && color && !sampler.transparency.isBlack();
        const auto getColor = [&] { return isCut ? color.texture->getStraightColor(ctx) : color(ctx); };
        // A shadow ray needs only the transparency, so neither the colour nor its multiplier is
        // evaluated for one.
        sampler.color = ctx.isShadowRay() ? Color() : getColor().color * multiplier(ctx);
        if (compensates) sampler.color = compensateExposure(ctx, sampler.color);
        // A transparency of 0.25 leaves 0.75 of the colour: 0.8 becomes 0.6.
        if (multiplyByOpacity) sampler.color *= sampler.transparency.whiteComplement();
        sampler.channels = &channels;
        sampler.doubleSided = doubleSided;
        sampler.emitOnBackSide = emitOnBackSide;
        // A flipped normal swaps the sides: a hit on the back with a flipped normal counts as the
        // front.
        sampler.backSide = ctx.backSide != ctx.normalFlipped;
    }

private:
    ColorInput color, transparency;
    FloatInput multiplier{1};
    bool doubleSided, emitOnBackSide, compensates, multiplyByOpacity;
    ChannelList channels;
    bool opaque = false;
};

KeloPluginDesc& brdfLight() {
    static PluginType<BRDFLight> type("BRDFLight", 0x77836E15, {BSDFInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("BRDFLight", "Self-illumination BRDF plugin for Kelo", brdfLight)
