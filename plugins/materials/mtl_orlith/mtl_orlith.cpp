// The material of the modeller's scenes: a stack of BRDFs under one bump, with everything else that its
// material editor offers.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/materials/bump.h"
#include "plugins/common/materials/channel_list.h"
#include "plugins/common/materials/textured.h"
#include "plugins/materials/mtl_orlith/providers.h"
#include "plugins/materials/mtl_orlith/surroundings.h"

#include <kelo/library.h>

using namespace KUtils;

// Defined in mtl_orlith_gpu.cpp. It is declared before the class because WithGpuText takes it as a
// template argument, and outside the unnamed namespace because it has to name the function of that
// other file.
int writeOrlithForGpu(GpuText&);

namespace {

// What newBSDF hands out for a shading point. It adds an alpha, the channels and the frame's
// volume to the layered BSDF. The pointers lead into the material, and volumes must be set before
// getVolume, which follows it without a test.
struct MtlOrlithBRDFSampler : Bumped<LayeredBSDF> {
    // Most materials are one plain layer, which can answer for itself.
    BRDFSampler* getBRDF(int side) override {
        // The layer may answer directly only if nothing of the material would be lost by it. One
        // layer with alpha 0.5, with a bump or with channels goes through Bumped::getBRDF instead.
        BSDFSampler* only = getNumBSDFs() == 1 && !bump && alpha == 1 && !channels ? getBSDF(0) : nullptr;
        return only ? only->getBRDF(side) : Bumped::getBRDF(side);
    }
    KeloVolume* getVolume(KeloContext& ctx) override {
        if (volumes->isDisabled()) return nullptr;
        // The volume that frameBegin prepared comes first. Only without one are the layers asked
        // at this point.
        return volumes->getVolume() ? volumes->getVolume() : Bumped::getVolume(ctx);
    }
    void traceForward(KeloContext& ctx, int doDiffuse) override {
        Bumped::traceForward(ctx, doDiffuse);
        if (channels) channels->write(ctx);
        // GI rays leave before alpha is applied. For other rays both alphas shrink alike: with
        // alpha 0.5, a result alpha of 0.8 becomes 0.4.
        if (ctx.rayFlags & rayGI) return;
        ctx.result.alpha *= alpha;
        ctx.result.alphaTransparency *= alpha;
    }

    float alpha = 1;
    const ChannelList* channels = nullptr; // null: it has none to write
    const VolumeProvider* volumes = nullptr;
};

// renderBegin fetches the material's ID, frameBegin prepares the parts in the order in which they
// need each other, and newBSDF builds a sampler per shading point. What newBSDF enters, finish
// leaves, so each sampler handed out has to come back before the context is used for another
// surface.
class MtlOrlith : public WithGpuText<WithSamplers<SamplerMaterial, MtlOrlithBRDFSampler>, writeOrlithForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters&);
    PluginInterface* newInterface(InterfaceID) override;

    void renderBegin(KeloRenderer* renderer) override {
        WithSamplers::renderBegin(renderer);
        // Needed before frameBegin, which passes the ID to the exclusion and may make the
        // channel's colour from it.
        materialID = renderer->getSequenceData()->newMaterialID();
        environment.renderBegin(renderer);
    }
    void frameBegin(KeloRenderer*) override;
    void renderEnd(KeloRenderer* renderer) override {
        WithSamplers::renderEnd(renderer);
        volumes.renderEnd(renderer);
        materialID = 0;
    }

    // The channels get their colour here, where the direct light is part of it.
    void shade(KeloContext& ctx) override {
        shadeWithSampler(ctx, withoutChannels);
        if (!ctx.isShadowRay()) channels.write(ctx);
    }
    BSDFSampler* newBSDF(KeloContext&, int flags) override;
    int getMaterialID(KeloContext&) override { return materialID; }
    // The material's environment and exclusions count only until its sampler comes back. Rays that an engine
    // traces later would miss them.
    bool weighsItsRays() override {
        return !environment.overridesAny() && !exclusion.excludesAny() && layers.weighsItsRays();
    }
    // A material without shadows lets shadow rays through, however opaque its layers are.
    bool blocksAllLight() override { return castShadow && layers.blocksAllLight(); }
    BSDFInterface* getPathBSDF() override { return pathBSDF; }

private:
    // A flag beside the BSDFFlags: shade writes the channels itself, so the sampler must not.
    static constexpr int withoutChannels = 1 << 30;

    void finish(KeloContext&, MtlOrlithBRDFSampler&) override;

    BRDFStack layers;
    VolumeProvider volumes{*this};
    bool bumpOn;
    PluginBase* bumpTexture;
    BumpSettings bump;
    TextureInterface* alphaTex;
    float alphaTexMult, alpha;
    DisplacementProvider displacement{*this};
    OwnEnvironment environment{*this};
    ObjectExclusion exclusion{*this};
    Color materialIDColor;
    bool castShadow, onlyInSecondary;
    ChannelList channels;

    // From the sequence data, fetched in renderBegin; 0 again after renderEnd.
    int materialID = 0;
    BSDFInterface* pathBSDF = nullptr; // what getPathBSDF answers
};

// Binds the parameters to the fields. writeOrlithForGpu reads bump_on, bump_tex, cast_shadow and
// only_visible_in_secondary by these names, so a rename has to be made there too.
void MtlOrlith::describe(Parameters& table) {
    layers.describe(table);
    volumes.describe(table);

    table.add("bump_on", bumpOn, false, "true if we want to turn on bump mapping");
    table.add("bump_tex", bumpTexture, TextureInterface::ID, "Bump texture, can be float or color");
    bump.describeAmount(table);
    bump.describeShadows(table);
    bump.describeAmountTexture(table);
    bump.describeDeltaScale(table);
    bump.describeMapType(table);

    table.add("alpha_tex", alphaTex, noDefault,
              "a float or color texture to be used to determine contribution multiplier");
    table.add("alpha_tex_mult", alphaTexMult, 1, "multiplier to be applied to alpha texture, if present");
    table.add("alpha", alpha, 1, "the alpha multiplier to be used if no texture is provided");

    displacement.describe(table);
    environment.describe(table);
    exclusion.describe(table);
    table.add("material_id_color", materialIDColor, Color(),
              "This will be used to represent the material in the material id channel if specified");
    table.add("cast_shadow", castShadow, true,
              "Whether or not we want objects with this material to cast a shadow");
    table.add("only_visible_in_secondary", onlyInSecondary, false,
              "Whether or not this object should only be visible in reflects/refractions");
    channels.describe(table);
}

// These interfaces belong to members and not to base classes, so each is answered with the
// member's address. The getPlugin of the member leads back to the material.
PluginInterface* MtlOrlith::newInterface(InterfaceID id) {
    switch (id) {
    case EnvironmentOverrideInterface::ID:
        return &environment;
    case ObjectExclusionInterface::ID:
        return &exclusion;
    case OrlDisplacementProviderInterface::ID:
        return &displacement;
    case OrlVolumeProviderInterface::ID:
        return &volumes;
    default:
        return WithGpuText::newInterface(id);
    }
}

// The order matters: the volumes need the list of layers, and pathBSDF at the end depends on the
// layers, the bump, the environment and the exclusion as they are for this frame.
void MtlOrlith::frameBegin(KeloRenderer* renderer) {
    SamplerMaterial::frameBegin(renderer);
    KeloSequenceData& sequence = *renderer->getSequenceData();
    // Only ever set here, since one such material is enough for the whole scene. A material that
    // does cast shadows must not clear it.
    if (!castShadow) sequence.hasShadowlessMaterials = true;
    layers.frameBegin();
    volumes.frameBegin(renderer, layers.getPlugins());
    bump.frameBegin();
    // Either switch, the material's own or the scene's option for maps, takes the texture away,
    // whatever bump_tex holds.
    bump.setTexture(bumpOn && sequence.options.mtl_doMaps ? bumpTexture : nullptr);
    displacement.frameBegin(sequence);
    environment.frameBegin(renderer);
    exclusion.frameBegin(renderer, materialID);
    channels.frameBegin();
    // Black counts as not specified, so a black ID colour cannot be chosen on purpose.
    if (materialIDColor.isBlack()) materialIDColor = Color::makeIntColor(materialID);
    // The layers are told in both cases, true and false, so that none keeps the answer of an
    // earlier frame. Layers without the interface are passed over.
    for (PluginBase* layer : layers.getPlugins())
        if (auto* told = queryInterface<ShortCircuitReflectRefractInterface>(layer))
            told->setShortCircuit(exclusion.isShortCircuit());

    // Cleared first, so that the early return below leaves null and not the answer of the frame
    // before.
    pathBSDF = nullptr;
    if (!weighsItsRays() || onlyInSecondary) return;
    // A lone layer may stand in for the material only if it blocks all light and no bump turns its
    // normal. One opaque layer without a bump is thus returned itself; where getOnlyLayer gives
    // null, the material answers.
    BSDFInterface* const only = !blocksAllLight() || bump.hasTexture() ? nullptr : layers.getOnlyLayer();
    pathBSDF = only ? only : this;
}

BSDFSampler* MtlOrlith::newBSDF(KeloContext& ctx, int flags) {
    // Refuses before anything is taken or entered, so there is nothing to give back. With
    // onlyInSecondary, a ray of depth 0 gets no sampler and one of depth 1 does.
    if ((onlyInSecondary && ctx.depth < 1) || (!castShadow && ctx.isShadowRay())) return nullptr;
    MtlOrlithBRDFSampler* sampler = newSampler();
    if (!sampler) return nullptr;
    sampler->bump = bump.hasTexture() ? bump.computeBump(ctx) : std::nullopt;
    // The intensity brings a colour texture down to the one number that the sampler keeps.
    sampler->alpha = alphaTex ? textureOver(ctx, alphaTex, alphaTexMult, Color(alpha)).intensity() : alpha;
    sampler->channels = flags & withoutChannels || channels.isEmpty() ? nullptr : &channels;
    sampler->volumes = &volumes;

    // Lasts until the function returns, so the layers are filled while the bump is in force.
    const BumpScope scope(ctx, sampler->bump);
    // The material's own flag is taken off, as the layers know only BSDFFlags.
    layers.fill(ctx, *sampler, flags & ~withoutChannels);
    // From here on the context carries this material's environment and exclusion. No return may
    // come between these calls and the handing out of the sampler, or finish would never undo
    // them.
    environment.enter(ctx);
    exclusion.enter(ctx);
    return sampler;
}

// Undoes newBSDF in reverse: the exclusion was entered last and is left first, then the
// environment is popped, then the layers go back.
void MtlOrlith::finish(KeloContext& ctx, MtlOrlithBRDFSampler& sampler) {
    exclusion.leave(ctx);
    environment.leave(ctx);
    giveBackLayers(ctx, sampler);
    // The fragment gets the address of the material's own colour. Rays without a fragment have no
    // channel to write to.
    if (ctx.result.fragment) ctx.result.fragment->setValue(channelMaterialID, &materialIDColor);
}

// The description is built at the first call and then stays for the life of the library, so the
// reference remains valid.
KeloPluginDesc& mtlOrlith() {
    static PluginType<MtlOrlith> type("MtlOrlith", 0x2EC700E9B3, {MaterialInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("MtlOrlith",
                    "Complex Kelo Material that supports many common material features ( bump, alpha "
                    "contribution, brdfs, environment settings, etc...)",
                    mtlOrlith)
