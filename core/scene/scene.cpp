// The plug-ins of a scene with the parameters that it owns: reading them from a file, and editing them.

#include "core/params/param_bytes.h"
#include "core/params/param_copy.h"
#include "core/params/param_without.h"
#include "core/scene/plugin_list.h"
#include "core/scene/plugin_roles.h"
#include "core/scene/scene_reader.h"

#include <kelo/engine.h>
#include <kelo/parameter_keeper.h>

#include <unordered_map>

namespace KUtils {

namespace {

// Writes the single value of now into old, if old holds one of the same type. Transforms are left out: they
// would lose the double precision of their offset.
bool overwrite(KeloPluginParameter& old, KeloPluginParameter& now) {
    if (dynamic_cast<ParamWithout*>(&old)) return false; // a new plug-in may lie where the one left out was
    auto* settable = queryInterface<KeloSettableParamInterface>(&old);
    KeloParameterType type = now.getType(0, 0);
    // An interpolating value cannot be carried over as one value, so the caller has to hand over
    // the new parameter itself.
    if (!settable || queryInterface<MyInterpolatingInterface>(&now)) return false;
    // A count of -1 marks a single value here. Lists, and a new value of another type, such as an
    // int for a float, return false and lead to a replacement.
    if (old.getType(0, 0) != type || old.getCount(0) != -1 || now.getCount(0) != -1) return false;
    const char* output = nullptr;
    switch (type) {
    case paramtype_int:
    case paramtype_bool:
        settable->setInt(now.getInt(0, 0), 0, 0);
        return true;
    case paramtype_float:
        settable->setFloat(now.getFloat(0, 0), 0, 0);
        return true;
    case paramtype_double:
        settable->setDouble(now.getDouble(0, 0), 0, 0);
        return true;
    case paramtype_vector:
        settable->setVector(now.getVector(0, 0), 0, 0);
        return true;
    case paramtype_color:
        settable->setColor(now.getColor(0, 0), 0, 0);
        return true;
    case paramtype_acolor:
        settable->setAColor(now.getAColor(0, 0), 0, 0);
        return true;
    case paramtype_matrix:
        settable->setMatrix(now.getMatrix(0, 0), 0, 0);
        return true;
    case paramtype_string:
        settable->setString(now.getString(0, 0), 0, 0);
        return true;
    case paramtype_object: {
        // getObject also fills in output, so a link to one output of a plug-in keeps that output
        // and not just the object.
        PluginBase* object = now.getObject(0, 0, &output);
        settable->setObject(object, output, 0, 0);
        return true;
    }
    default:
        return false;
    }
}

} // namespace

struct KeloScene::State {
    PluginManager* manager;
    bool logChanges = true;
    // The parameters that the scene has made for each plug-in. Replaced ones stay too, as the plug-in may use
    // them up to its next frame.
    std::unordered_map<Plugin*, std::vector<ParamPtr>> params = {};

    // The plug-in goes first, as it may still use its parameters while it is being deleted.
    // Afterwards its pointer serves only as a key.
    void deletePlugin(Plugin* plugin) {
        manager->deletePlugin(plugin);
        params.erase(plugin);
    }
};

KeloScene::KeloScene(PluginManager* manager) : state(new State{manager}) {}
KeloScene::~KeloScene() = default;

PluginManager* KeloScene::getPluginManager(KeloRenderer*) { return state->manager; }

// Reading is all or nothing: after an error the plug-ins made so far are deleted again, and the
// scene's own parameters are untouched.
ErrorCode KeloScene::readFile(const char* path, ProgressCallback* progress, int, const char*) {
    if (!path || !state->manager)
        return ErrorCode("KeloScene::readFile", 1, "No file to read, or no scene to read it into");
    // Declared outside the try block, so that after an exception it still tells which plug-ins
    // were made.
    SceneContents contents;
    ErrorCode error;
    try {
        error = readSceneFile(path, *state->manager, progress, contents);
    } catch (const std::exception& problem) { // no memory, or a plug-in that cannot be made
        error = ErrorCode("KeloScene::readFile", 1, "%s: %s", path, problem.what());
    }
    // On failure the plug-ins are deleted while contents still holds their parameters. On success
    // only the owning pointers move to the scene; the parameters stay at the addresses that the
    // plug-ins were given.
    if (error.error())
        for (Plugin* plugin : contents.plugins) state->manager->deletePlugin(plugin);
    else
        for (auto& [plugin, param] : contents.params) state->params[plugin].push_back(std::move(param));
    return error;
}

// The plug-ins stay in the manager, so none of them may use a parameter owned by the scene after
// this call.
void KeloScene::freeMem() { state->params.clear(); }

// Empties the whole manager except for engines, including plug-ins that the scene did not create.
// Parameters are freed only after the loop, when their plug-ins are gone.
void KeloScene::clear() {
    if (!state->manager) return;
    std::vector<Plugin*> engines;
    for (Plugin* plugin : allPlugins(*state->manager))
        if (plugin->getPluginID() == rtEngine)
            engines.push_back(plugin);
        else
            state->manager->deletePlugin(plugin);
    // the engine stays, and so do its parameters
    std::erase_if(state->params, [&](const auto& entry) {
        return std::ranges::find(engines, entry.first) == engines.end();
    });
}

Plugin* KeloScene::newPlugin(PluginID type, const char* name, InstanceID id) {
    Plugin* plugin = state->manager ? state->manager->newPlugin(type, nullptr, id) : nullptr;
    if (plugin && name) plugin->setName(name);
    return plugin;
}

void KeloScene::deletePlugin(Plugin* plugin) {
    if (plugin && state->manager) state->deletePlugin(plugin);
}

// Returns 1 when the plug-in has the new value, and 0 when the name is not declared, the value
// cannot be read or the plug-in refuses it.
int KeloScene::indirectParamValueChange(InstanceID id, const char* name, const void* value,
                                        KeloParameterType type, int size) {
    Plugin* plugin = touchPlugin(id);
    const ParamDecl* decl = findDeclaration(plugin, name);
    if (!decl) return 0;
    ParamPtr param = readParam(decl->name, type, value, size, *state->manager);
    if (!param) return 0;
    KeloPluginInterface* interface = queryInterface<KeloPluginInterface>(plugin);
    KeloPluginParameter* old = interface->paramList.getParam(name);
    // The short way: a float going from 0.5 to 0.7 is written into the parameter that the plug-in
    // already holds, and the new one is freed on return. A transform fails here and is given as a
    // new parameter below.
    if (old && overwrite(*old, *param)) return 1;
    // The plug-in gets a plain pointer, so the scene must then keep the parameter. If it is
    // refused, param is freed here.
    if (!interface->setParameter(param.get())) return 0;
    state->params[plugin].push_back(std::move(param));
    return 1;
}

// The holder has to be a KeloPlugin that has a parameter of this name, as neither is checked.
void KeloScene::dropReference(Plugin& holder, const char* name, Plugin* target) {
    KeloPlugin& plugin = *getKeloPlugin(&holder);
    KeloPluginParameter* param = plugin.paramList.getParam(name);
    auto* without = dynamic_cast<ParamWithout*>(param);
    if (!without) state->params[&holder].emplace_back(without = new ParamWithout(*param));
    without->leaveOut(target);
    plugin.setParameter(without);
}

// Call this only when the plug-in has finished with its replaced parameters, because they are
// freed at once.
void KeloScene::dropReplacedParams(Plugin& plugin) {
    const auto own = state->params.find(&plugin);
    if (own == state->params.end()) return;
    const auto inUse = findParamsInUse(*getKeloPlugin(&plugin));
    std::erase_if(own->second, [&](const ParamPtr& param) { return !inUse.contains(param.get()); });
}

std::unordered_set<KeloPluginParameter*> findParamsInUse(KeloPlugin& plugin) {
    std::unordered_set<KeloPluginParameter*> inUse;
    for (KeloPluginParameter* param : givenParameters(plugin)) {
        inUse.insert(param);
        // A ParamWithout refers to the parameter that it stands in for, so that one must survive
        // too, although the plug-in no longer holds it. If W wraps list L, both W and L count as
        // in use.
        while (auto* without = dynamic_cast<ParamWithout*>(param)) {
            param = &without->getWhole();
            inUse.insert(param);
        }
    }
    return inUse;
}

bool KeloScene::getLogSceneChanges() const { return state->logChanges; }
void KeloScene::setLogSceneChanges(bool log) { state->logChanges = log; }

// With several render views, the one with the lowest id is returned, since allPlugins sorts by id.
KeloPlugin* KeloScene::getRenderView() {
    if (state->manager)
        for (Plugin* plugin : allPlugins(*state->manager))
            if (isRenderView(*plugin)) return getKeloPlugin(plugin);
    return nullptr;
}

Plugin* KeloScene::touchPlugin(InstanceID id) {
    return state->manager ? state->manager->getPlugin(id) : nullptr;
}

void KeloScene::changeInstanceID(uint32_t low, uint32_t high, InstanceID id) {
    // The high half is converted before the shift, because shifting a 32-bit value by 32 is
    // undefined. High 1 and low 5 give 4294967301.
    if (Plugin* plugin = touchPlugin(id))
        state->manager->setPluginInstanceID(plugin, InstanceID(high) << 32 | low);
}

} // namespace KUtils
