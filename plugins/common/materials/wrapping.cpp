/*
 * Builds materials out of other materials and BRDFs: caches what the parts answer, scales their
 * light, and gives their samplers back. The frameBegin methods must run before shading, because
 * the other methods read the interfaces cached there. A sampler goes back to its owner, which may
 * add to the material id channel at that moment, so the order and the saving of ids matter.
 */
#include "plugins/common/materials/wrapping.h"

#include <kelo/fragment.h>

#include <algorithm>

namespace KUtils {

// Points into the fragment itself, so a write through it changes the channel.
Color* findIDColor(KeloContext& ctx) {
    Fragment* receiver = ctx.result.fragment;
    return receiver ? static_cast<Color*>(receiver->getValuePtr(channelMaterialID)) : nullptr;
}

void giveBackWithoutID(KeloContext& ctx, BSDFSampler* sampler) {
    Color* const id = findIDColor(ctx);
    const Color before = id ? *id : Color();
    giveBack(ctx, sampler);
    if (id) *id = before;
}

void SubMaterial::frameBegin() {
    material = queryInterface<MaterialInterface>(plugin);
    bsdf = queryInterface<BSDFInterface>(plugin);
    opaque = material && material->blocksAllLight();
    pathBSDF = material ? material->getPathBSDF() : nullptr;
}

void NumberedMaterial::frameBegin(KeloRenderer* renderer) {
    SamplerMaterial::frameBegin(renderer);
    materialID = renderer->getSequenceData()->newMaterialID();
}

void giveBackLayers(KeloContext& ctx, const LayeredBSDF& stack) {
    for (int i = stack.getNumBSDFs(); i-- > 0;) giveBack(ctx, stack.getBSDF(i));
}

Color getShareBeside(KeloContext& ctx, BSDFSampler* first, const Color& shareOfSecond) {
    if (!first) return {};
    const Color passed = shareOfSecond + (Color::white() - shareOfSecond) * first->getBSDFTransparency(ctx);
    Color beside = Color::white();
    for (int i = 0; i < 3; i++)
        if (shareOfSecond[i] != 0 && passed[i] != 0)
            beside[i] = std::max(1 - shareOfSecond[i] / passed[i], 0.0f);
    return beside;
}

void giveBackPair(KeloContext& ctx, const LayeredBSDF& pair) {
    giveBackWithoutID(ctx, pair.getBSDF(1));
    giveBack(ctx, pair.getBSDF(0));
}

// Filters the light channels with the colour, so that they still add up to the picture. Raw channels hold the
// light before any surface, and stay.
static void filterChannels(Fragment& fragment, const Color& factor) {
    for (const ChannelAlias alias :
         {channelLighting, channelGI, channelTotalLight, channelReflection, channelReflectionFilter,
          channelRefraction, channelRefractionFilter, channelSelfIllumination}) {
        const auto* written = static_cast<const Color*>(fragment.getValuePtr(alias));
        if (!written) continue;
        // setValue adds, so only the difference is passed: 0.8 under factor 0.25 gives -0.6 and
        // leaves 0.2.
        const Color change = *written * factor - *written;
        fragment.setValue(alias, &change); // adds to every channel of that alias
    }
}

void FilteringSampler::traceForward(KeloContext& ctx, int doDiffuse) {
    if (factor == Color::white()) return WrappingSampler::traceForward(ctx, doDiffuse);
    // The lower weight lets faint rays be dropped by chance, as TracedLayer::spawn does; it does
    // not dim the result, which is scaled below.
    const Temporarily weight(ctx.pathWeight, ctx.pathWeight * factor);
    WrappingSampler::traceForward(ctx, doDiffuse);
    ctx.result.color *= factor;
    ctx.result.backdrop *= factor;
    if (ctx.result.fragment) filterChannels(*ctx.result.fragment, factor);
}

KeloContext* FilteringSampler::drawRay(KeloContext& ctx) {
    const Temporarily weight(ctx.pathWeight, ctx.pathWeight * factor);
    KeloContext* ray = WrappingSampler::drawRay(ctx);
    // There is no result to scale yet, so the ray itself carries the factor.
    if (ray) ray->weight *= factor;
    return ray;
}

void BRDFStack::describe(Parameters& table) {
    table.add("brdfs", plugins, BSDFInterface::ID, "The layers of the material, from the top down");
    table.add("double_sided", doubleSided, true, "1 to make the material double-sided");
}

void BRDFStack::frameBegin() {
    layers.clear();
    // Null layers are kept, as fill gives them full transparency.
    for (PluginBase* plugin : plugins) layers.push_back(queryInterface<BSDFInterface>(plugin));
}

void BRDFStack::fill(KeloContext& ctx, LayeredBSDF& stack, int flags) const {
    if (!doubleSided) flags |= bsdfOneSided;
    stack.setNumBSDFs(ctx, int(layers.size()), 0);
    for (int i = 0; BSDFInterface * layer : layers)
        stack.setBSDF(i++, takeSampler(layer, ctx, flags), layer ? Color() : Color::white(), 0);
}

// One opaque layer is enough; an empty stack blocks nothing.
bool BRDFStack::blocksAllLight() const {
    return std::ranges::any_of(layers, [](BSDFInterface* layer) { return layer && layer->blocksAllLight(); });
}

// Every layer has to agree, but null ones have no say, and an empty stack answers true.
bool BRDFStack::weighsItsRays() const {
    return std::ranges::all_of(layers, [](BSDFInterface* layer) { return !layer || layer->weighsItsRays(); });
}

} // namespace KUtils
