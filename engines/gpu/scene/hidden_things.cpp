// Finds what a device shows otherwise than the processor, so that the render can say so.

#include "engines/gpu/losses.h"

#include "plugins/common/gpu/gpu_losses.h"
#include "sdk/params/parameter.h"
#include "sdk/plugin/plugin_manager.h"

#include <kelo/environment.h>
#include <kelo/geometry.h>
#include <kelo/light.h>
#include <kelo/mesh.h>
#include <kelo/plugin.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/setup.h>
#include <kelo/volume.h>

namespace KUtils::gpu {

// An empty text means that nothing is lost, so callers may pass on the result of a search
// unchecked. In that case, or if the plugin is no KeloPlugin, the data passed on holds no loss.
void Losses::tell(PluginBase* plugin, const std::string& how) {
    OCLData data;
    if (KeloPlugin* told = getKeloPlugin(plugin); told && !how.empty()) data.addLoss(*told, how);
    tell(data);
}

namespace {

struct PluginLosses : EnumPluginCallback {
    PluginLosses(Losses& losses, bool asCode, bool hasBackdrop)
        : losses(losses), asCode(asCode), hasBackdrop(hasBackdrop) {}

    int process(Plugin* given) override {
        KeloPlugin* plugin = getKeloPlugin(given);
        if (!plugin || queryInterface<LightInterface>(plugin)) return 1;
        // The test given to the search is true for parameters to pass over, hence the negation:
        // only settings that isLost names are reported.
        if (queryInterface<RenderSettingsInterface>(plugin))
            losses.tell(plugin, findIgnoredParameters(*plugin, [&](auto& name) { return !isLost(name); }));
        // Here the test names the few parameters that are not to be reported, so any other ignored
        // one is.
        if (queryInterface<GeomGenInterface>(plugin))
            losses.tell(plugin, findIgnoredParameters(*plugin, isOfNode));
        // The remaining checks concern only sources of static geometry.
        if (!queryInterface<StaticGeomSourceInterface>(plugin)) return 1;
        if (queryInterface<InfiniteGeomGenInterface>(plugin)) losses.tell(plugin, "is not seen");
        // Without a backdrop the mesh counts as null, which skips the test below.
        auto* mesh = hasBackdrop ? queryInterface<GeomMeshInterface>(plugin) : nullptr;
        if (mesh && mesh->isEnvironmentGeometry())
            losses.tell(plugin, "is no background, but an object like others");
        if (plugin->paramList.isSet("mesh"))
            losses.tell(plugin, "shows its base mesh"); // the processor renders a finer one
        // A plugin without this parameter is reported no more than one whose value is not 0 at the
        // list's current time.
        if (KeloPluginParameter* visibility = plugin->paramList.getParam("primary_visibility"))
            if (!visibility->getInt(0, plugin->paramList.getTime()))
                losses.tell(plugin, "is seen by the camera");
        return 1;
    }
    static bool isOfNode(const std::string& parameter) {
        return parameter == "transform" || parameter == "geometry" || parameter == "material" ||
               parameter == "visible";
    }

    // Some settings are lost in any case, others only if the sky or materials run as code:
    // "saturation" is lost with asCode, but "ao_on" without it too.
    bool isLost(const std::string& setting) const {
        static const std::set<std::string> always{"ao_on", "mtl_transpMaxLevels"},
            inCode{"mtl_limitDepth", "mtl_glossy", "geom_backfaceCull", "saturation", "contrast"};
        return always.contains(setting) || (asCode && inCode.contains(setting));
    }

    Losses& losses;
    const bool asCode, hasBackdrop; // the environment may have objects of its own
};

} // namespace

void tellOfHiddenThings(KeloRenderer& renderer, Losses& losses, bool asCode) {
    KeloSequenceData* sequence = renderer.getSequenceData();
    // Whether the sequence offers the interface at all decides about the backdrop; the pointer
    // serves as a bool.
    PluginLosses ofPlugins(losses, asCode, queryInterface<SequenceDataEnvironmentGeometry>(sequence));
    if (PluginManager* plugins = renderer.getPluginManager()) plugins->enumPlugins(&ofPlugins);
    // The linker is reported if it exists, whether or not it links anything.
    if (auto* linker = queryInterface<LightLinkerInterface>(&renderer))
        losses.tell(linker->getPlugin(), "is ignored");
    // Volumes that do not offer VolumetricInterface are passed over silently.
    if (auto* air = queryInterface<SequenceDataEnvironmentVolumes>(sequence))
        for (KeloVolume* volume : air->volumes)
            if (auto* fog = dynamic_cast<VolumetricInterface*>(volume))
                losses.tell(fog->getPlugin(), "is not seen");
}

} // namespace KUtils::gpu
