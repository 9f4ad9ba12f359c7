/*
 * Keeps a scene's plug-in instances reachable by name on top of the SDK's own manager. The index
 * holds instance ids instead of pointers, so a lookup asks the manager for the id afresh and then
 * checks that the instance still has the name. new_plugin indexes single instances, indexPlugins
 * whatever a scene file has brought. Copies share the instances and the parameter factory but have
 * an index of their own, and clear() deletes what is shared only in a default-constructed manager.
 */
#include "host/advanced_plugin_manager.h"

#include "host/interpreter.h"
#include "host/plugin_dump.h"
#include "host/problem_report.h"
#include "sdk/text/wide_text.h"

#include <algorithm>
#include <atomic>
#include <cwctype>
#include <fstream>

using namespace KUtils;

namespace {

// Element 0 decides for the whole list whether it holds objects. A count below 1 still gives one
// pass, so a parameter that is no list has its single value replaced too.
void replaceReferences(KeloPluginParameter& parameter, PluginBase* old, PluginBase* now) {
    auto* settable = queryInterface<KeloSettableParamInterface>(&parameter);
    if (!settable || parameter.getType(0, 0) != paramtype_object) return;
    for (int i = 0, count = std::max(parameter.getCount(0), 1); i < count; i++)
        if (parameter.getObject(i, 0) == old) settable->setUserObject(now, i, 0);
}

// A script sees its plug-ins either whole or not at all.
void deleteAll(PluginManager& manager) {
    // Declared outside the if so that the lock is held until the instances are gone, not just
    // while the hook runs.
    std::optional<InterpreterLock> lock;
    if (AdvancedPluginManager::pluginsGo) {
        lock.emplace();
        AdvancedPluginManager::pluginsGo(getKeloPlugins(manager));
    }
    manager.deleteAll();
}

} // namespace

void (*AdvancedPluginManager::pluginsGo)(const std::vector<KeloPlugin*>&) = nullptr;

// Two names are the same when neither sorts before the other, as with "/Cam" and "/cam". towlower
// depends on the C locale, so a change of locale while the index has entries could upset their
// order.
bool AdvancedPluginManager::IgnoringCase::operator()(const std::wstring& a, const std::wstring& b) const {
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(), [](wchar_t x, wchar_t y) {
        return std::towlower(x) < std::towlower(y);
    });
}

AdvancedPluginManager::AdvancedPluginManager()
    : sceneUse(std::make_shared<SceneUse>()),
      factory(std::make_shared<Factory>()),
      pluginManager(newDefaultPluginManager(),
                    [](PluginManager* made) {
                        deleteAll(*made); // it would leave them behind
                        deleteDefaultPluginManager(static_cast<DefaultPluginManager*>(made));
                    }),
      ownsPluginManager(true) {}

AdvancedPluginManager::AdvancedPluginManager(const AdvancedPluginManager& other)
    : sceneUse(other.sceneUse),
      factory(other.factory),
      pluginManager(other.pluginManager),
      ownsPluginManager(false),
      pluginsByName(other.pluginsByName) {}

AdvancedPluginManager::~AdvancedPluginManager() { clear(); }

std::vector<KeloPlugin*> AdvancedPluginManager::getPlugins() { return getKeloPlugins(*pluginManager); }

std::vector<KeloPlugin*> getKeloPlugins(PluginManager& manager) {
    struct : EnumPluginCallback {
        int process(Plugin* plugin) override {
            if (KeloPlugin* found = getKeloPlugin(plugin)) plugins.push_back(found);
            return 1;
        }
        std::vector<KeloPlugin*> plugins;
    } callback;
    manager.enumPlugins(&callback);
    return std::move(callback.plugins);
}

bool AdvancedPluginManager::load_library(const char* mask, SimplifiedProgressCallback* listener) {
    ProblemReport report(listener);
    if (pluginManager->loadLibrary(mask, nullptr, &report)) return true;
    report.ErrorMsg("There is no plug-in library %s\n", mask);
    return false;
}

KeloPlugin* AdvancedPluginManager::new_plugin(const char* type, const std::wstring& name) {
    Plugin* plugin = pluginManager->newPlugin(type, nullptr, 0);
    if (!plugin) return nullptr;
    plugin->setName(wideToUtf8(name).c_str());
    KeloPlugin* made = getKeloPlugin(plugin);
    if (made) indexPlugin(name, *made);
    return made;
}

// A renamed instance is found under neither name until it is indexed again: the old entry fails
// the comparison, and the new name has no entry.
KeloPlugin* AdvancedPluginManager::find_plugin(const std::wstring& name) {
    const auto found = pluginsByName.find(name);
    Plugin* plugin = found != pluginsByName.end() ? pluginManager->getPlugin(found->second) : nullptr;
    if (!plugin || !plugin->getName()) return nullptr;
    const std::wstring own = narrowToWide(plugin->getName()); // the next scene has the same ids
    return IgnoringCase()(own, name) || IgnoringCase()(name, own) ? nullptr : getKeloPlugin(plugin);
}

// An entry whose instance has gone or changed its name counts as free and is overwritten. The
// qualified call keeps to this index, where the renderer's override may ask rtUtils instead.
void AdvancedPluginManager::indexPlugin(const std::wstring& name, KeloPlugin& plugin) {
    if (!AdvancedPluginManager::find_plugin(name)) pluginsByName[name] = plugin.instanceID;
}

bool AdvancedPluginManager::replace_plugin_references(const std::wstring& name, PluginBase* newPlugin) {
    KeloPlugin* old = find_plugin(name);
    if (!old) return false;
    for (KeloPlugin* plugin : getPlugins())
        for (int i = 0; KeloPluginParameter* parameter = plugin->paramList.getParam(i); i++)
            replaceReferences(*parameter, old, newPlugin);
    return true;
}

// The factory owns the parameter before the plug-in sees it, so after a call without null
// arguments the caller must not delete it, whatever the result.
int AdvancedPluginManager::set_plugin_parameter(KeloPlugin* plugin, KeloPluginParameter* parameter,
                                                bool logChange) {
    if (!plugin || !parameter) return 0;
    factory->insert(parameter);
    return lendParameter(*plugin, *parameter, logChange);
}

int AdvancedPluginManager::lendParameter(KeloPlugin& plugin, KeloPluginParameter& parameter, bool) {
    return plugin.setParameter(&parameter);
}

// Ids repeat between scenes, so the pointers decide: where both scenes have an instance 5, asking
// for the other's 5 finds this scene's own, which is a different plug-in.
bool AdvancedPluginManager::refersToOthers(KeloPluginParameter& parameter) {
    const auto edits = sceneUse->lockEdits();
    if (parameter.getType(0, 0) != paramtype_object) return false;
    for (int i = 0, count = std::abs(parameter.getCount(0)); i < count; i++)
        if (KeloPlugin* plugin = getKeloPlugin(parameter.getObject(i, 0)))
            if (pluginManager->getPlugin(plugin->instanceID) != plugin) return true;
    return false;
}

std::wstring AdvancedPluginManager::generate_unique_url() {
    static std::atomic<unsigned> counter = 0;
    std::wstring url;
    do url = L"/___AutogeneratedDummyUrl" + std::to_wstring(counter++) + L"___";
    while (find_plugin(url));
    return url;
}

std::set<std::wstring> AdvancedPluginManager::getPluginNames() {
    std::set<std::wstring> names;
    for (KeloPlugin* plugin : getPlugins())
        if (plugin->getName()) names.insert(narrowToWide(plugin->getName()));
    return names;
}

// Messages call the second OrlithNode of a scene file "/OrlithNode 2", if it has no name of its own.
void AdvancedPluginManager::indexPlugins() {
    // Names already given are indexed first, so that no made-up name takes one of them. Named
    // instances count too: with two nameless nodes before one called "/OrlithNode 2", the first
    // becomes "/OrlithNode 1", and the second finds 2 taken and becomes "/OrlithNode 3".
    const std::vector<KeloPlugin*> plugins = getPlugins();
    for (KeloPlugin* plugin : plugins)
        if (plugin->getName()) indexPlugin(narrowToWide(plugin->getName()), *plugin);
    std::map<std::wstring, int> counts;
    for (KeloPlugin* plugin : plugins) {
        const std::wstring type = narrowToWide(plugin->getPluginTypeName());
        int& count = counts[type];
        count++;
        if (plugin->getName()) continue;
        std::wstring name;
        while (find_plugin(name = L"/" + type + L" " + std::to_wstring(count))) count++;
        plugin->setName(wideToUtf8(name).c_str());
        indexPlugin(name, *plugin);
    }
}

// A copy only empties its index. The owner deletes the plug-ins before the parameters they may
// still use.
void AdvancedPluginManager::clear() {
    pluginsByName.clear();
    if (!ownsPluginManager) return;
    deleteAll(*pluginManager);
    factory->deleteAll();
}

bool AdvancedPluginManager::enum_libraries(const char* path) {
    std::ofstream out(path);
    if (!out) return false;
    writeLibraries(*pluginManager, out);
    // Closing writes out what is still buffered, so a full disk may show only in the state tested
    // after it.
    out.close();
    return bool(out);
}

bool AdvancedPluginManager::export_plugman_as_xml(const char* path) {
    std::ofstream out(path);
    if (!out) return false;
    writePlugins(*pluginManager, out);
    out.close();
    return bool(out);
}

void setIntParameter(KeloPlugin* plugin, const char* name, int value) {
    KeloPluginParameter* parameter = plugin ? plugin->getParameter(name) : nullptr;
    if (auto* settable = queryInterface<KeloSettableParamInterface>(parameter)) settable->setInt(value, 0, 0);
}
