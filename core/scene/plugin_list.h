#pragma once

#include <sdk/plugin/plugin_manager.h>

#include <string>
#include <vector>

namespace KUtils {

// All instances by ascending id, as they are now: whoever walks them may create and delete others.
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

// For messages: its type, and its name where it has one.
inline std::string describe(Plugin& plugin) {
    const std::string type = plugin.getPluginTypeName() ? plugin.getPluginTypeName() : "plug-in";
    return plugin.getName() ? type + " \"" + plugin.getName() + "\"" : type;
}

} // namespace KUtils
