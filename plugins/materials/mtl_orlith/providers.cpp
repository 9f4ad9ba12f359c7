/*
 * Prepares, once per frame, what a material gives to the node that carries it: the settings for
 * displacing its geometry and the volume that fills it. Both providers bind their parameters in
 * describe and turn them into final values in frameBegin; afterwards the getters only hand these
 * out. Displacement merges the material's values with the scene's. The volume side gathers what
 * the layers provide and joins several volumes into one helper plugin, which it owns and must
 * release at the end of the render.
 */
#include "plugins/materials/mtl_orlith/providers.h"

#include "sdk/params/def_params.h"

namespace KUtils {

// --- displacement

// The default of displace_water_level stands for no water at all; as a level it would drown everything.
constexpr float noWater = 1e30f;

void DisplacementProvider::describe(Parameters& table) {
    table.add("displace_on", on, false, "true if we want displacement turned on");
    table.add("displace_tex", settings.texture, TextureInterface::ID,
              "displacement texture, can be float or color");
    table.add("displace_tex_mult", settings.mult, 1, "displacement multiplier ( displace amount )");
    table.add("displace_shift", settings.shift, 0, "a constant value added to the displacement");
    table.add("displace_water_level", settings.waterLevel, noWater,
              "A cutoff point for displacement - can be used for a clipping effect");
    table.add("displace_view_dependent", settings.viewDependent, true,
              "Whether or not to use view-dependant tesselation");
    table.add("displace_use_globals", settings.useGlobals, true,
              "Whether to use the global settings for our displacement. They always count, unless "
              "override_on of SettingsDefaultDisplacement is false");
    table.add("displace_max_subdivs", settings.maxSubdivs, IntDefault(256, mostSubdivs),
              "The maximum number of subdivisions to use");
    table.add("displace_edge_length", settings.edgeLength, 4, "The approximate edge length");
    table.add("displace_continuity", settings.continuity, true, "enable continuity feature of displacement");
}

// Works directly on the fields that the parameters are bound to, so the values are final for
// getDisplacementSettings afterwards.
void DisplacementProvider::frameBegin(const KeloSequenceData& sequence) {
    // The scene can switch displacement off but not on: both must agree.
    on = on && sequence.options.geom_displacement;
    // The one texture is offered in both forms, as colour and as float, and the reader of the
    // settings chooses.
    settings.colorTex = getColorTexture(settings.texture);
    settings.floatTex = queryInterface<TextureFloatInterface>(settings.texture);
    // The default of 1e30 becomes -1e30, a level that any real displacement lies above, so nothing
    // is cut off. A level of 0.5 stays as it is.
    if (settings.waterLevel >= noWater) settings.waterLevel = -noWater;

    const auto& scene = sequence.defaultDisplacement;
    // With useGlobals, DisplacementParams::resolve applies the scene's values later.
    if (!scene.override_on || settings.useGlobals) return;
    // The scene's amount scales the material's own, while the values below replace it. With mult
    // 2, shift 0.5 and amount 3, the result is mult 6 and shift 1.5.
    settings.mult *= scene.amount;
    settings.shift *= scene.amount;
    settings.edgeLength = scene.edgeLength;
    settings.viewDependent = scene.viewDependent;
    settings.maxSubdivs = scene.maxSubdivs;
}

// --- volumes

void VolumeProvider::describe(Parameters& table) {
    table.add("disable_volume_fog", disabled, false,
              "Set this flag to disable any volumetric effects that sub-brdfs might need");
}

// One volume is passed on as it is, and several are wrapped in a VolumeMulti. None leaves provided
// null.
void VolumeProvider::frameBegin(KeloRenderer* renderer, const KeloPluginList& layers) {
    std::vector<PluginBase*> volumes;
    for (PluginBase* layer : layers) {
        auto* provider = queryInterface<OrlVolumeProviderInterface>(layer);
        // Layers that have no such interface, or no volume at present, are left out and do not
        // count.
        if (PluginBase* found = provider ? provider->getProvidedVolume() : nullptr) volumes.push_back(found);
    }
    count = int(volumes.size());
    provided = count == 1 ? volumes.front() : nullptr;
    // A combiner left from a frame with more volumes is not needed any more and is released.
    if (count < 2) {
        volumeCombiner.end(renderer);
    } else if (volumeCombiner.create(renderer, "VolumeMulti")) {
        // The list holds the volumes in the order of the layers. Its size is set before the
        // entries are filled in.
        auto list = std::make_unique<DefPluginListParam>("volumes");
        list->setCount(count, 0);
        for (int i = 0; i < count; i++) list->setObject(volumes[size_t(i)], nullptr, i, 0);
        volumeCombiner.set(std::move(list));
        volumeCombiner.frameBegin(renderer);
        // Reached only if the combiner could be created; otherwise provided stays null.
        provided = volumeCombiner.get();
    }
    volume = queryInterface<VolumetricInterface>(provided);
}

// The pointers are cleared along with the combiner, since provided and volume may point to it.
void VolumeProvider::renderEnd(KeloRenderer* renderer) {
    count = 0;
    provided = nullptr;
    volume = nullptr;
    volumeCombiner.end(renderer);
}

} // namespace KUtils
