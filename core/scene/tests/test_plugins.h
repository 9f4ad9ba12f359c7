/*
 * Gives the scene tests a plug-in type with parameters of many kinds, a manager in which it is
 * registered, and two lookups for checking results. A test makes "Node" instances through the
 * manager or a scene, finds them again by name and reads their parameters. The manager frees
 * itself through Made, but the fixtures delete its plug-ins first.
 */
#pragma once

// Small plug-in types for tests, and a manager that has them.

#include "sdk/params/def_params.h"
#include "sdk/progress/tests/messages.h"
#include "sdk/types/made.h"

#include <kelo/library.h>
#include <kelo/scene.h>

namespace testplugins {

using namespace KUtils;

class Node : public KeloPlugin {
public:
    // Counts instances up here and down in the destructor, so tests can tell whether a failed read
    // left one behind.
    explicit Node(KeloPluginDesc* desc) : KeloPlugin(desc) { living++; }
    ~Node() override { living--; }
    PluginBase* getPlugin() override { return this; }
    static inline int living = 0;
};

// Has a parameter of every kind.
inline KeloPluginDesc& node() {
    // The description is static, so every manager made here shares it. Names such as "part" and
    // "parts" stand side by side because one takes a single value and the other a list.
    static PluginType<Node> type("Node", 1001, {KeloPluginInterface::ID}, [](auto& params) {
        params.addParamBool("on", false);
        params.addParamInt("subdivs", 8);
        params.addParamFloat("mult", 1);
        params.addParamDouble("span", 0);
        params.addParamString("file", "");
        params.addParamColor("tint", Color());
        params.addParamAColor("cover", AColor());
        params.addParamVector("up", Vector());
        params.addParamMatrix("axes", Matrix());
        params.addParamTransform("place", 0, Transform::identity());
        params.addParamPlugin("part", 0);
        params.addParamPlugin("parts", 0, 0);
        params.addParamTexture("map");
        params.addParamTexture("maps", 0);
        params.addParamTextureFloat("amount", 1);
        params.addParam("vertices", paramtype_vector, 0);
        params.addParam("faces", paramtype_int, 0);
        params.addParam("weights", paramtype_float, 0);
        params.addParam("names", paramtype_string, 0);
        params.addParam("covers", paramtype_acolor, 0);
        params.addParam("channels", paramtype_list, 0);
        params.addParam("anything", paramtype_list, 0);
        params.addOutputParamTextureFloat("out_alpha", "");
    });
    return type;
}

using Manager = Made<DefaultPluginManager, deleteDefaultPluginManager>;

inline Manager newManager() {
    Manager manager(newDefaultPluginManager());
    manager->registerPluginDesc(&node(), nullptr);
    return manager;
}

// Returns the first plug-in with exactly this name, case included, or null if there is none.
inline Plugin* find(PluginManager& manager, const char* name) {
    struct : EnumPluginCallback {
        int process(Plugin* plugin) override {
            // Unnamed plug-ins are passed over before the comparison, since a string_view must not
            // be built from null.
            if (!plugin->getName() || std::string_view(plugin->getName()) != name) return 1;
            found = plugin;
            // Zero ends the enumeration at the first match.
            return 0;
        }
        std::string_view name;
        Plugin* found = nullptr;
    } search;
    search.name = name;
    manager.enumPlugins(&search);
    return search.found;
}

// Accepts the null that find returns for an unknown name. The result is also null for a declared
// parameter that was not set, which tests use to see that a value was refused.
inline KeloPluginParameter* param(Plugin* plugin, const char* name) {
    return plugin ? getKeloPlugin(plugin)->paramList.getParam(name) : nullptr;
}

} // namespace testplugins
