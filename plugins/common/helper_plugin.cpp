/*
 * Drives a plug-in from creation to deletion and keeps its parameters alive meanwhile; after end,
 * create can start over.
 */
#include "plugins/common/helper_plugin.h"

#include "plugins/common/scene_plugins.h"
#include "sdk/params/parameter.h"
#include "sdk/plugin/plugin_manager.h"

#include <utility>

namespace KUtils {

bool HelperPlugin::create(KeloRenderer* renderer, const char* typeName) {
    if (plugin) return true;
    manager = getScenePluginManager(renderer);
    plugin = getKeloPlugin(createScenePlugin(typeName, manager));
    return plugin;
}

bool HelperPlugin::set(std::unique_ptr<KeloPluginParameter> param) {
    if (!plugin || !plugin->setParameter(param.get())) return false;
    const std::string name = param->getName();
    // An earlier parameter of this name is destroyed only here, once the plug-in has taken its
    // successor.
    params[name] = std::move(param);
    return true;
}

void HelperPlugin::frameBegin(KeloRenderer* renderer) {
    if (!plugin) return;
    // end resets the flag, so a helper created anew gets its renderBegin too.
    if (!std::exchange(begun, true)) plugin->renderBegin(renderer);
    plugin->frameBegin(renderer);
}

void HelperPlugin::end(KeloRenderer* renderer) {
    if (!plugin) return;
    plugin->frameEnd(renderer);
    plugin->renderEnd(renderer);
    manager->deletePlugin(std::exchange(plugin, nullptr));
    begun = false;
    // Last, so that the parameters outlive the plug-in that was given pointers to them.
    params.clear();
}

} // namespace KUtils
