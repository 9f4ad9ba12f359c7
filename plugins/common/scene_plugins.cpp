#include "plugins/common/scene_plugins.h"

#include "sdk/plugin/plugin_manager.h"

#include <kelo/scene.h>
#include <kelo/sequence.h>

namespace KUtils {

PluginManager* getScenePluginManager(KeloRenderer* renderer) {
    if (auto* plugins = queryInterface<KeloPluginRendererInterface>(renderer))
        if (PluginManager* manager = plugins->getPluginManager(renderer)) return manager;
    auto* access = renderer ? queryInterface<KeloRendererSceneAccess>(renderer->getSequenceData()) : nullptr;
    KeloScene* scene = access ? access->getScene() : nullptr;
    return scene ? scene->getPluginManager(renderer) : nullptr;
}

Plugin* createScenePlugin(const char* typeName, PluginManager* manager) {
    static DontExportInterface dontExport;
    Plugin* plugin = manager ? manager->newPlugin(typeName, nullptr, 0) : nullptr;
    if (!plugin) return nullptr;
    // Takes an id from the end of the range: a scene that is changed later finds its own ids free.
    InstanceID id = -plugin->instanceID;
    while (manager->getPlugin(id)) id--;
    manager->setPluginInstanceID(plugin, id);
    plugin->addInterface(&dontExport, 0);
    return plugin;
}

} // namespace KUtils
