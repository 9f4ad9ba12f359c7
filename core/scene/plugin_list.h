#pragma once

#include "sdk/plugin/plugin_manager.h"

#include <string>
#include <vector>

namespace KUtils {

// A copy of the manager's list by ascending id, so that plug-ins can be created and deleted in a loop over
// it.
inline std::vector<Plugin*> allPlugins(PluginManager& manager) {
    struct : EnumPluginCallback {
        int process(Plugin* plugin) override {
            plugins.push_back(plugin);
            return 1;
        }
        std::vector<Plugin*> plugins;
    } list;
    manager.enumPlugins(&list);
    return std::move(list.plugins);
}

// What messages call a plug-in: its type, and its name if it has one.
inline std::string describe(Plugin& plugin) {
    const std::string type = plugin.getPluginTypeName() ? plugin.getPluginTypeName() : "plug-in";
    return plugin.getName() ? type + " \"" + plugin.getName() + "\"" : type;
}

} // namespace KUtils
