// Has the scene's nodes and lights hand their geometry to the ray server, and delete it again.

#include "core/render/guard.h"
#include "core/renderer_state.h"

#include <kelo/material.h>

namespace KUtils {

namespace {

// Calls action for each plug-in that has geometry, in the order of the instances.
template<class Action> void forGeometry(PluginManager& manager, bool infiniteOnly, const Action& action) {
    struct Collect : EnumPluginCallback {
        int process(Plugin* plugin) override {
            if (infiniteOnly && !queryInterface<InfiniteGeomGenInterface>(plugin)) return 1;
            if (auto* geometry = queryInterface<GeomGenInterface>(plugin))
                found.push_back({plugin, geometry});
            return 1;
        }
        struct Found {
            Plugin* plugin;
            GeomGenInterface* geometry;
        };
        std::vector<Found> found;
        bool infiniteOnly;
    } collect;
    collect.infiniteOnly = infiniteOnly;
    manager.enumPlugins(&collect);
    for (auto& [plugin, geometry] : collect.found) action(*plugin, *geometry);
}

} // namespace

// Compiles the geometry and builds the ray trees over it. infiniteOnly may come in the middle of a render:
// all render threads are parked then, so the trees can be changed at once.
void KeloPluginRenderer::compileGeometry(int infiniteOnly) {
    if (!sequenceData || !state->pluginManager) return;
    KeloSequenceData& sequence = *sequenceData;
    forGeometry(*state->pluginManager, infiniteOnly, [&](Plugin&, GeomGenInterface& geometry) {
        if (!isAborted(sequence.progress)) geometry.compileGeometry(this);
    });
    if (!infiniteOnly) {
        state->treesReady = false;
        rayserverStart();
    } else if (sequence.rayServer)
        sequence.rayServer->buildDynamicSet(sequence.numThreads, sequence.resourceManager, sequence.progress,
                                            sequence.threadManager);
}

// Frees the ray trees first, as they point to what the plug-ins delete. A plug-in that fails does not keep
// the others from clearing their geometry.
void KeloPluginRenderer::clearGeometry(int infiniteOnly) {
    if (!sequenceData || !state->pluginManager) return;
    if (!infiniteOnly)
        rayserverEnd();
    else if (sequenceData->rayServer)
        sequenceData->rayServer->freeDynamicSet();
    forGeometry(*state->pluginManager, infiniteOnly, [&](Plugin& plugin, GeomGenInterface& geometry) {
        const char* name = plugin.getName();
        guarded(sequenceData->progress, name ? name : "geometry", [&] { geometry.clearGeometry(this); });
    });
}

void KeloPluginRenderer::rayserverStart() {
    KeloSequenceData* sequence = sequenceData;
    if (!sequence || !sequence->rayServer || state->treesReady || isAborted(sequence->progress)) return;
    sequence->rayServer->buildAccelerators(sequence->numThreads, sequence->resourceManager,
                                           sequence->progress, sequence->threadManager);
    state->treesReady = true;
}

void KeloPluginRenderer::rayserverEnd() {
    if (sequenceData && sequenceData->rayServer) sequenceData->rayServer->freeMem();
    state->treesReady = false;
}

} // namespace KUtils
