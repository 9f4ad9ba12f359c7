#pragma once

// The plug-in manager as scripts use it: instances are found by their names, letter case ignored, and
// parameters are kept alive until the scene is cleared.

#include "host/factory.h"
#include "host/scene_call.h"

#include <kelo/plugin.h>
#include <sdk/progress/simplified_progress.h>

#include <map>
#include <set>
#include <string>
#include <vector>

class AdvancedPluginManager {
public:
    AdvancedPluginManager();
    AdvancedPluginManager(const AdvancedPluginManager&); // shares the other's instances, never deletes them
    AdvancedPluginManager& operator=(const AdvancedPluginManager&) = delete;
    virtual ~AdvancedPluginManager();

    // Libraries that are left out, and why, are told to the listener, or else on standard error.
    virtual bool load_library(const char* mask, SimplifiedProgressCallback* listener = nullptr);
    virtual KUtils::KeloPlugin* new_plugin(const char* type, const std::wstring& name);
    virtual KUtils::KeloPlugin* find_plugin(const std::wstring& name);
    virtual bool replace_plugin_references(const std::wstring& name, PluginBase* newPlugin);
    // The parameter is owned from here on, unless there is no plug-in to take it.
    int set_plugin_parameter(KUtils::KeloPlugin*, KUtils::KeloPluginParameter*, bool logChange);
    // The parameter stays the caller's, who keeps it for as long as the plug-in may use it.
    virtual int lendParameter(KUtils::KeloPlugin&, KUtils::KeloPluginParameter&, bool logChange);

    bool refersToOthers(KUtils::KeloPluginParameter&); // to plug-ins of other scenes

    std::wstring generate_unique_url();
    virtual void clear();
    bool enum_libraries(const char* path);
    bool export_plugman_as_xml(const char* path);

    const std::shared_ptr<SceneUse> sceneUse;

    // Told of all instances that are about to go: scripts may still have objects for them.
    static void (*pluginsGo)(const std::vector<KUtils::KeloPlugin*>&);

protected:
    struct IgnoringCase {
        bool operator()(const std::wstring&, const std::wstring&) const;
    };

    std::vector<KUtils::KeloPlugin*> getPlugins();
    void indexPlugin(const std::wstring& name, KUtils::KeloPlugin&); // the first of a name stays
    std::set<std::wstring> getPluginNames();
    void indexPlugins(); // all instances, also those of scene files; the nameless get a name

    const std::shared_ptr<Factory> factory;
    const std::shared_ptr<PluginManager> pluginManager; // goes first: its plug-ins use the parameters
    const bool ownsPluginManager;
    std::map<std::wstring, InstanceID, IgnoringCase> pluginsByName; // an instance may have gone since
};

std::vector<KUtils::KeloPlugin*> getKeloPlugins(PluginManager&);

// Writes an integer parameter in place; a plug-in without it stays as it is.
void setIntParameter(KUtils::KeloPlugin*, const char* name, int value);
