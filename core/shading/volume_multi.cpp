// Several media in one place: light passes through each of them.

#include "core/shading/layers.h"
#include "core/shading/shading.h"
#include "sdk/plugin/with_interfaces.h"

#include <kelo/library.h>

namespace KUtils {

namespace {

// Materials create a VolumeMulti during their own set-up, so it collects its volumes as soon as a parameter
// is set, not only in frameBegin.
class VolumeMulti final : public WithInterfaces<KeloPlugin, VolumetricInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.addUnbound<KeloPluginList>("volumes", VolumetricInterface::ID,
                                         "The volumes that fill the space together");
    }

    // The base class goes first, because collect() reads the list back from paramList. Its answer
    // is passed on, so the caller still learns whether the parameter is known.
    int setParameter(KeloPluginParameter* parameter) override {
        const int known = KeloPlugin::setParameter(parameter);
        collect();
        return known;
    }
    void frameBegin(KeloRenderer* renderer) override {
        KeloPlugin::frameBegin(renderer);
        collect();
    }

    // The volumes shade the same context in turn, so each one's work is bracketed by begin() and
    // end(). The total goes into ctx.result last and replaces what the last volume left there.
    void shadeVolume(KeloContext& ctx) override {
        Layers layers(ctx);
        for (KeloVolume* volume : volumes) {
            layers.begin();
            volume->shadeVolume(ctx);
            layers.end();
        }
        ctx.result = layers.total;
    }
    // The first volume in list order with an index other than 1 decides: 1, 1.33, 1.5 gives 1.33.
    // An empty list gives 1.
    float getIOR(KeloContext& ctx) override {
        for (KeloVolume* volume : volumes)
            if (float ior = volume->getIOR(ctx); ior != 1) return ior;
        return 1;
    }
    // The factors multiply, so two volumes with 0.5 each give 0.25, and an empty list gives 1.
    double getMaxFog(KeloContext& ctx) override {
        double product = 1;
        for (KeloVolume* volume : volumes) product *= volume->getMaxFog(ctx);
        return product;
    }

private:
    // Starts from an empty vector, so that repeated calls do not add a volume twice. Index 0 is
    // read even if getCount() gives zero or less; entries without a VolumetricInterface are left
    // out, and a missing parameter leaves no volumes.
    void collect() {
        volumes.clear();
        KeloPluginParameter* list = paramList.getParam("volumes");
        for (int i = 0; list && i < std::max(1, list->getCount(0)); i++)
            if (auto* volume = queryInterface<VolumetricInterface>(list->getObject(i, 0)))
                volumes.push_back(volume);
    }

    // Borrowed pointers in list order; they are not deleted here.
    std::vector<KeloVolume*> volumes;
};

} // namespace

KeloPluginDesc& volumeMulti() {
    static PluginType<VolumeMulti> type("VolumeMulti", 2005072410001, {VolumetricInterface::ID});
    return type;
}

} // namespace KUtils
