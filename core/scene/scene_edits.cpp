// Edits of a scene by the names of its plug-ins, as hosts make them before and during a render.

#include "core/params/names.h"
#include "core/params/param_copy.h"
#include "core/params/param_without.h"
#include "core/scene/plugin_list.h"

#include <kelo/scene.h>

#include <map>
#include <set>
#include <string>

using namespace KUtils;

// What PluginManagerUtilsBase remembers of the manager's plug-ins. Other code creates and deletes plug-ins
// too: names are read anew when the manager has another number of them than counted.
struct PluginManagerUtilsBase::Scene {
    std::map<std::string, InstanceID, LessIgnoringCase> names;
    // deleted by the host, but still there until the running render deletes them
    std::set<InstanceID> leaving;
    int counted = 0;
    std::vector<ParamPtr> params; // made here, in place of parameters that the host gave
};

PluginManagerUtilsBase::PluginManagerUtilsBase() : idleQueue(new CommandQueue), scene(new Scene) {
    idleQueue->logging = false;
    commandQueue = idleQueue.get();
}

PluginManagerUtilsBase::PluginManagerUtilsBase(const PluginManagerUtilsBase&) = default;

void PluginManagerUtilsBase::configure(PluginManager* manager, Factory* newFactory, CommandQueue* queue) {
    pluginManager = manager;
    factory = newFactory;
    commandQueue = queue ? queue : idleQueue.get();
    scanScene();
}

int PluginManagerUtilsBase::commitChanges() {
    int pending = commandQueue->countPending();
    commandQueue->commit();
    return pending;
}

void PluginManagerUtilsBase::scanScene() {
    scene->names.clear();
    if (!pluginManager) {
        scene->leaving.clear();
        return;
    }
    std::vector<Plugin*> plugins = allPlugins(*pluginManager);
    scene->counted = int(plugins.size());
    std::erase_if(scene->leaving, [&](InstanceID id) { return !pluginManager->getPlugin(id); });
    for (Plugin* plugin : plugins)
        if (plugin->getName() && !scene->leaving.contains(plugin->instanceID))
            scene->names.try_emplace(plugin->getName(), plugin->instanceID);
}

KeloPlugin* PluginManagerUtilsBase::getPlugin(const char* name) {
    if (!pluginManager || !name) return nullptr;
    auto find = [&]() -> KeloPlugin* {
        auto entry = scene->names.find(std::string_view(name));
        Plugin* plugin = entry == scene->names.end() ? nullptr : pluginManager->getPlugin(entry->second);
        const LessIgnoringCase less;
        bool same =
            plugin && plugin->getName() && !less(plugin->getName(), name) && !less(name, plugin->getName());
        return same ? getKeloPlugin(plugin) : nullptr;
    };
    KeloPlugin* found = find();
    if (found || pluginManager->enumPlugins(nullptr) == scene->counted) return found;
    scanScene();
    return find();
}

KeloPlugin* PluginManagerUtilsBase::newPlugin(const char* name, const char* type, bool& isNew, bool log, bool,
                                              bool) {
    isNew = false;
    if (!pluginManager || !type) return nullptr;
    if (KeloPlugin* existing = getPlugin(name)) return existing;
    Plugin* plugin = pluginManager->newPlugin(type, nullptr, 0);
    if (!plugin) return nullptr;
    isNew = true;
    scene->counted++;
    if (name) {
        plugin->setName(name);
        scene->names.insert_or_assign(name, plugin->instanceID);
    }
    if (log) commandQueue->logNewPlugin(plugin);
    return getKeloPlugin(plugin);
}

static void logParameters(CommandQueue& queue, Plugin* plugin) {
    if (auto* interface = queryInterface<KeloPluginInterface>(plugin))
        for (int i = 0; KeloPluginParameter* param = interface->paramList.getParam(i); i++)
            if (!isOutputType(param->getType(0, 0))) queue.logParamChange(plugin, param);
}

void PluginManagerUtilsBase::rescanPlugin(Plugin* plugin, bool commit) {
    if (!pluginManager || !plugin) return;
    commandQueue->logNewPlugin(plugin);
    if (plugin->getName()) scene->names.insert_or_assign(plugin->getName(), plugin->instanceID);
    logParameters(*commandQueue, plugin);
    if (commit) commitChanges();
}

namespace {

// Replaces old by now in the parameter; false when the parameter does not refer to old.
bool replaceIn(KeloPluginParameter& param, PluginBase* old, PluginBase* now) {
    if (auto* list = dynamic_cast<NestedListParam*>(&param)) {
        bool found = false;
        for (size_t i = 0; i < list->size(); i++) found |= replaceIn((*list)[i], old, now);
        return found;
    }
    auto* settable = queryInterface<KeloSettableParamInterface>(&param);
    bool found = false;
    for (int i = 0, n = std::abs(param.getCount(0)); i < n && settable; i++) {
        const char* output = nullptr;
        if (param.getObject(i, 0, &output) != old) continue;
        settable->setObject(now, output, i, 0);
        found = true;
    }
    return found;
}

bool refersTo(KeloPluginParameter& param, PluginBase* target) {
    bool found = false;
    forEachReference(param, [&](PluginBase* object, const char*) { found |= object == target; });
    return found;
}

// Removes target from the parameters of all plug-ins. Key frames and nested lists cannot be written to: a
// ParamWithout, kept in standIns, takes their place.
void dropReferences(PluginManager& manager, Plugin* target, std::vector<ParamPtr>& standIns) {
    for (Plugin* holder : allPlugins(manager))
        for (KeloPluginParameter* param : givenParameters(*holder)) {
            if (!refersTo(*param, target)) continue;
            if (!isNestedList(*param, 0)) replaceIn(*param, target, nullptr);
            if (refersTo(*param, target)) {
                auto without = std::make_unique<ParamWithout>(*param);
                without->leaveOut(target);
                param = standIns.emplace_back(std::move(without)).get();
            }
            getKeloPlugin(holder)->setParameter(param); // some plug-ins read a list when they get it
        }
}

} // namespace

void PluginManagerUtilsBase::replacePlugin(Plugin* old, Plugin* now, bool deleteOld) {
    if (!pluginManager || !old || old == now) return;
    for (Plugin* plugin : allPlugins(*pluginManager)) {
        auto* interface = queryInterface<KeloPluginInterface>(plugin);
        for (int i = 0; KeloPluginParameter* param = interface ? interface->paramList.getParam(i) : nullptr;
             i++) {
            if (isNestedList(*param, 0)) { // a nested list can only be replaced as a whole
                auto copy = copyNestedList(*param, 0);
                if (!replaceIn(*copy, old, now)) continue;
                param = scene->params.emplace_back(asKnownList(std::move(copy))).get();
                interface->setParameter(param);
            } else if (storedType(*param, 0, 0) != paramtype_object || !replaceIn(*param, old, now)) {
                continue;
            }
            commandQueue->logParamChange(plugin, param);
        }
    }
    if (deleteOld) deletePluginAndParams(old, true);
}

void PluginManagerUtilsBase::deletePluginAndParams(Plugin* plugin, bool) {
    if (!pluginManager || !plugin) return;
    commandQueue->logDeletePlugin(plugin);
    auto named = plugin->getName() ? scene->names.find(plugin->getName()) : scene->names.end();
    if (named != scene->names.end() && named->second == plugin->instanceID) scene->names.erase(named);
    if (commandQueue->isReplayed()) {
        scene->leaving.insert(plugin->instanceID);
    } else {
        dropReferences(*pluginManager, plugin, scene->params);
        pluginManager->deletePlugin(plugin);
        scene->counted--;
    }
}

void PluginManagerUtilsBase::logScene(const Plugin* chosenView) {
    if (!pluginManager) return;
    commandQueue->clear();
    const std::vector<Plugin*> plugins = allPlugins(*pluginManager);
    // all of them before the parameters, which refer to them
    for (Plugin* plugin : plugins) commandQueue->logNewPlugin(plugin);
    for (Plugin* plugin : plugins) logParameters(*commandQueue, plugin);
    for (Plugin* plugin : plugins) // the chosen one may have been deleted since
        if (plugin == chosenView) commandQueue->logChosenView(plugin);
    commandQueue->commit();
    commandQueue->flushCommit();
}
