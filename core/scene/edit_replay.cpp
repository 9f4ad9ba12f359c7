/*
 * Marks the time in which progressive engines take edits from the command queue. beginReplay sets
 * the queue's flag and moves the engines to the end of the visible changes, so that they skip what
 * the scene already contains; endReplay clears the flag. Renderers without a queue are left alone.
 */
#include "core/scene/edit_replay.h"

#include "core/scene/plugin_list.h"

#include <kelo/engine.h>
#include <kelo/scene.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

CommandQueue* queueOf(KeloRenderer& renderer) {
    auto* access = queryInterface<CommandQueueInterface>(&renderer);
    return access ? access->getCommandQueue() : nullptr;
}

} // namespace

void beginReplay(KeloRenderer& renderer) {
    CommandQueue* queue = queueOf(renderer);
    PluginManager* manager = renderer.getPluginManager();
    if (!queue || !manager || !queryInterface<RTRendererInterface>(&renderer)) return;
    queue->setReplayed(true);
    // a render server applies all changes from the first on, as its scene consists of them
    if (renderer.getSequenceData()->isServer) return;
    // With 7 visible changes, an engine begins at index 7, the first change still to come.
    for (Plugin* plugin : allPlugins(*manager))
        if (auto* engine = queryInterface<RTEngineInterface>(plugin))
            engine->setDataIndex(queue->getNumSceneChanges());
}

void endReplay(KeloRenderer& renderer) {
    if (CommandQueue* queue = queueOf(renderer)) queue->setReplayed(false);
}

} // namespace KUtils
