// What a renderer keeps for its render threads, and what plug-ins add to it.

#include "core/shading/shading.h"

#include <kelo/fragment.h>

namespace KUtils {

void beginShading(KeloRenderer& renderer) {
    KeloRendererState& state = *renderer.getState();
    state.threads.clear();
    // An entry's place in the list is its thread number, which getThreadData relies on. The places
    // from numThreads on are for GPU workers.
    for (int i = 0; i < renderer.getSequenceData()->numThreads + mostGPUWorkers; i++)
        state.threads.push_back(std::make_unique<KeloThreadData>(&renderer, i));
}

void endShading(KeloRenderer& renderer) {
    KeloRendererState& state = *renderer.getState();
    // Each map goes back to the owner that created it, before the list that holds both pointers is
    // emptied.
    for (auto& entry : state.irradianceMaps) entry.owner->deleteMap(entry.map);
    state.irradianceMaps.clear();
    state.threads.clear();
}

KeloThreadData* KeloPluginRenderer::getThreadData(int thread) {
    // The cast turns a negative number into a huge one: -1 gives null, just as a number past the
    // end does.
    return size_t(thread) < state->threads.size() ? state->threads[size_t(thread)].get() : nullptr;
}

bool KeloPluginRenderer::addInterface(PluginInterface* interface, int owned) {
    if (!KeloRenderer::addInterface(interface, owned)) return false;
    // Only an interface that the base class has accepted gets here. A second linker takes the
    // place of the first.
    if (interface && interface->getInterfaceID() == LightLinkerInterface::ID)
        state->lightLinker = static_cast<LightLinkerInterface*>(interface);
    return true;
}

bool KeloPluginRenderer::removeInterface(PluginInterface* interface) {
    // Forgotten before the base class lets go of it, so that no pointer to a removed linker stays
    // behind.
    if (interface == state->lightLinker) state->lightLinker = nullptr;
    return KeloRenderer::removeInterface(interface);
}

void KeloPluginRenderer::setResult(KeloContext& ctx, const Color& color) {
    ctx.result.set(color, Color(), Color::white(), Color());
    if (ctx.result.fragment) ctx.result.fragment->setColor(color);
}

int KeloPluginRenderer::registerIrradianceMap(IrradianceMapOwner* owner) {
    state->irradianceMaps.push_back({owner, owner->createMap()});
    // The new map's place in the list, 0 for the first, is what getIrradianceMap takes.
    return int(state->irradianceMaps.size()) - 1;
}

IrradianceMap* KeloRenderer::getIrradianceMap(int index) {
    return size_t(index) < state->irradianceMaps.size() ? state->irradianceMaps[size_t(index)].map : nullptr;
}

} // namespace KUtils
