// What a layer of a surface does when its plug-in does not say otherwise.

#include "core/shading/layers.h"
#include "core/shading/light_channels.h"
#include "core/shading/shading.h"
#include "core/shading/tracing.h"

#include <kelo/material.h>

namespace KUtils {

namespace {

// Sends a layer's rays and adds up what they see.
class LayerRays final : public AdaptiveColorSampler {
public:
    // With a null receiver, the rays still add to colour, alpha and backdrop, but their channels
    // are dropped.
    LayerRays(BRDFSampler& layer, int flags, Fragment* receiver)
        : layer(layer), flags(flags), receiver(receiver) {}

    // The colour goes back to the sampler through out, while alpha, backdrop and channels pile up
    // here as plain sums until multResult scales them. When setupContext leaves valid at 0, no ray
    // is sent and nothing is added.
    void sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float u, float& valid) override {
        valid = layer.setupContext(ctx, child, u, flags);
        if (valid == 0) return;
        out = child.traceNowOrLater() * child.weight;
        // Taken without the weight, unlike colour and backdrop: a ray of weight 0.2 that meets an
        // alpha of 1 adds the full 1.
        alpha += child.result.alpha;
        if (child.flags2 & ownAlpha) backdrop += child.result.backdrop * child.weight;
        if (receiver && child.result.fragment) mergeChannels(*receiver, *child.result.fragment, child.weight);
    }
    // Has to scale everything that sampleColor sums outside of out. The receiver is scaled as a
    // whole, including what it held before the first ray.
    void multResult(float k) override {
        alpha *= k;
        backdrop *= k;
        if (receiver) receiver->scale(Color(k), mergeSamples);
    }

    Color alpha, backdrop;

private:
    BRDFSampler& layer;
    int flags;
    Fragment* receiver;
};

void setChannel(Fragment& receiver, int alias, const Color& value) {
    if (alias != -1) receiver.setValue(alias, &value);
}

} // namespace

const RenderChannelsInfo RenderChannelsInfo::reflectChannels = {channelReflection, channelReflectionFilter,
                                                                channelRawReflection};
const RenderChannelsInfo RenderChannelsInfo::refractChannels = {channelRefraction, channelRefractionFilter,
                                                                channelRawRefraction};

Vector BRDFSampler::getDiffuseNormal(KeloContext& ctx) { return ctx.normal; }
// Ignores the alpha that the rays have gathered, so a layer that wants it must override this.
Color BRDFSampler::getAlpha(KeloContext& ctx, const Color&) { return getTransparency(ctx).whiteComplement(); }

void BRDFSampler::traceForward(KeloContext& ctx, int doDiffuse) {
    const Color transparency = getTransparency(ctx);
    Color color, backdrop, alpha = Color::white();
    int sequenceID = 0;
    if (KeloContext* child = getNewContext(ctx, sequenceID, doDiffuse)) {
        // Copied now because the child is released before the channels are written.
        const Color filter = child->weight;
        bool allChannels = child->countsInAllChannels() && ctx.result.fragment;
        LayerRays rays(*this, doDiffuse, allChannels ? ctx.result.fragment : nullptr);
        sequenceOf(ctx)->samplingService->sample(color, &rays, ctx, *child, getNumSamples(ctx, doDiffuse),
                                                 uint32_t(sequenceID));
        color = getColor(ctx, color);
        alpha = rays.alpha;
        backdrop = rays.backdrop;
        child->release();
        const RenderChannelsInfo* channels = getRenderChannels();
        if (channels && ctx.result.fragment) {
            Color raw;
            // Divides the layer's own tint out again: colour 0.2 under filter 0.5 gives raw 0.4. A
            // filter near black gives 0 instead of a huge or infinite value.
            for (int i = 0; i < 3; i++) raw[i] = filter[i] > 1e-6f ? color[i] / filter[i] : 0;
            setChannel(*ctx.result.fragment, channels->result, color);
            setChannel(*ctx.result.fragment, channels->filter, filter);
            setChannel(*ctx.result.fragment, channels->raw, raw);
        }
    }
    ctx.result.set(color, transparency, getAlpha(ctx, alpha), transparency);
    ctx.result.backdrop = backdrop;
}

// Adds up the layers of both sides. Colour, alpha and backdrop are sums, but transparency comes
// from the first layer that exists, so a second one does not make the surface more or less
// transparent.
void BSDFSampler::traceBSDFForward(KeloContext& ctx, int doDiffuse) {
    // A layer may reset ctx.result.fragment, which already holds the direct light's channels: so the layers
    // get a fragment of their own.
    ShadeResult own = newResult(ctx);
    // From here the layers write to the new fragment, while total keeps the caller's.
    ShadeResult total = std::exchange(ctx.result, own);
    // Stands as the answer if neither side has a layer.
    total.setTransparent();
    auto takeChannels = [&] {
        if (total.fragment && ctx.result.fragment)
            total.fragment->add(ctx.result.fragment, Color::white(), mergeSamples);
    };
    bool answered = false;
    for (int side = 0; side < 2; side++) {
        BRDFSampler* brdf = getBRDF(side);
        if (!brdf) continue;
        if (answered && ctx.result.fragment) { // layers scale the whole fragment: side 1 needs an empty one
            takeChannels();
            ctx.result.fragment->reset(presetTransparent);
        }
        // Side 1 is shaded with the normals turned round. The second flip undoes the first, so the
        // two calls must stay paired around traceForward.
        if (side) ctx.flipNormal();
        brdf->traceForward(ctx, doDiffuse);
        if (side) ctx.flipNormal();
        total.color += ctx.result.color;
        total.alpha += ctx.result.alpha;
        total.backdrop += ctx.result.backdrop;
        if (std::exchange(answered, true)) continue;
        total.transparency = ctx.result.transparency;
        total.alphaTransparency = ctx.result.alphaTransparency;
    }
    // Two layers with alpha 0.7 each would sum to 1.4. Colour is left unclamped.
    for (int i = 0; i < 3; i++) total.alpha[i] = std::min(total.alpha[i], 1.0f);
    // Must come before clear, which gives up the fragment that the last layer wrote to.
    takeChannels();
    ctx.result.clear();
    ctx.result = total;
    if (ctx.result.fragment && ctx.depth == 0) completeBumpNormal(ctx, *this);
}

// Picks the same layer as traceBSDFForward does for its transparency, side 0 before side 1.
// Without layers everything passes.
Color BSDFSampler::getBSDFTransparency(KeloContext& ctx) {
    for (int side = 0; side < 2; side++)
        if (BRDFSampler* brdf = getBRDF(side)) return brdf->getTransparency(ctx);
    return Color::white();
}

void shadeBSDF(KeloContext& ctx, BSDFSampler* sampler) {
    // Remembers whether the volume was set here, as one that came with the hit must not be dropped
    // at the end.
    const bool takesVolume = !ctx.volume;
    if (takesVolume) ctx.volume = sampler->getVolume(ctx);
    if (ctx.rayFlags & rayShadow) {
        // A shadow ray only needs to know how much passes, so no lights are evaluated and no
        // further rays sent.
        ctx.result.setPassing(sampler->getBSDFTransparency(ctx));
    } else {
        // Evaluated first, so that its channels are in the fragment when traceBSDFForward sets
        // that aside. The colour waits in a local, because traceBSDFForward replaces ctx.result.
        const Color light = ctx.evalLight(sampler);
        sampler->traceBSDFForward(ctx, 1);
        ctx.result.color += light;
    }
    // Nothing passes an opaque surface, so the volume taken from the sampler is removed again.
    if (takesVolume && ctx.result.transparency.intensity() < 1e-6f) ctx.volume = nullptr;
}

void BSDFShadeable::shade(KeloContext& ctx) {
    auto* surface = queryInterface<BSDFInterface>(ctx.shadeData);
    if (!surface) return ctx.result.setOpaqueBlack();
    // If the surface returns no sampler, ctx.result stays as it was on entry. A sampler goes back
    // to the surface that made it.
    if (BSDFSampler* sampler = surface->newBSDF(ctx, 0)) {
        shadeBSDF(ctx, sampler);
        surface->deleteBSDF(ctx, sampler);
    }
}

void KeloIntersectionShader::shade(KeloContext& ctx) {
    // A hit without a shader shows as opaque black, as does one in BSDFShadeable whose data offers
    // no BSDFInterface.
    if (!ctx.shadeable) return ctx.result.setOpaqueBlack();
    ctx.shadeable->shade(ctx);
}

DefaultIntersectionShader defaultIntersectionShader;

} // namespace KUtils
