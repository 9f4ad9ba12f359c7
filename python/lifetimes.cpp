/*
 * Ties the lives of the scripts' objects to those of native plug-ins and parameters. A Keeper,
 * attached to its native owner as an interface, holds Python references until the owner ends; the
 * registry finds keepers by owner and plug-ins by scene. noteScene() has to come before a script
 * gets a plug-in, because setParameterOf() and the checks for a running render look it up there.
 * forgetPlugins() has to come before plug-ins are deleted: it clears the parameters that refer to
 * them and detaches the scripts' objects, so that later use raises instead of reaching freed
 * memory.
 */
#include "python/bindings.h"

#include <kelo/parameter_keeper.h>

#include <map>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

using namespace KUtils;

namespace {

class Keeper;

// Never destroyed: native objects may go after the end of the module.
struct Registry {
    // of() adds an entry and Keeper::release() erases it, so no pointer here outlives its keeper.
    std::unordered_map<PluginBase*, Keeper*> keepers; // by their owners
    // Parameters that have referred to plug-ins of a scene.
    std::unordered_set<KeloPluginParameter*> referring;
    // The plug-ins of each scene that scripts know.
    std::map<std::shared_ptr<SceneUse>, std::unordered_set<PluginBase*>> scenes;
}& registry = *new Registry;

// Holds the scripts' objects that a native object uses, its owner. It is one of the owner's interfaces, and
// so goes with it.
class Keeper final : public Interface<2026122611, "EXT_SCRIPT_OBJECTS"> {
public:
    // Looks without creating, so that questions about an owner do not attach a keeper to it; of()
    // is the one that creates.
    static Keeper* find(PluginBase* owner) {
        const auto found = registry.keepers.find(owner);
        return found == registry.keepers.end() ? nullptr : found->second;
    }
    static Keeper& of(PluginBase& owner) {
        if (Keeper* keeper = find(&owner)) return *keeper;
        auto keeper = std::make_unique<Keeper>(owner);
        // Until the owner has accepted the interface, the unique_ptr still owns the keeper and
        // frees it on the throw. After that the keeper ends through release().
        if (!owner.addInterface(keeper.get(), 1)) throw std::bad_alloc();
        return *(registry.keepers[&owner] = keeper.release());
    }

    explicit Keeper(PluginBase& owner) : owner(owner) {}
    PluginBase* getPlugin() override { return nullptr; }
    void release() override {
        // The members hold Python references, and dropping those needs the lock on whichever
        // thread ends the owner.
        InterpreterLock lock;
        invalidateParts();
        registry.keepers.erase(&owner);
        // Erases by key: for a keeper that never set referring this looks for null, which is never
        // inserted, and does nothing.
        registry.referring.erase(referring);
        delete this;
    }

    void invalidateParts() {
        // The exchange empties the member before the loop starts, so a nested call finds nothing
        // left to do and cannot disturb the iteration.
        for (const auto& [part, reference] : std::exchange(parts, {})) invalidate(part);
        for (PluginBase* part : std::exchange(nativeParts, {}))
            if (Keeper* keeper = find(part)) keeper->invalidateParts();
    }

    static void invalidate(PyObject* object) {
        // An object without an address has been detached already, so a second call for it does
        // nothing.
        auto* wrapper = reinterpret_cast<sipSimpleWrapper*>(object);
        if (InterpreterLock::isPossible() && sipGetAddress(wrapper)) sipInstanceDestroyed(wrapper);
    }

    // If the owner is a plug-in: the parameters that it has of scripts, and its own copies of those that
    // belong to other plug-ins.
    std::unordered_map<KeloPluginParameter*, PythonReference> given;
    std::vector<std::unique_ptr<KeloPluginParameter>> copies;

    // If it is a parameter: the script's objects that it refers to, the parameter itself once it has referred
    // to a plug-in of a scene, and whether such a plug-in has gone.
    std::unordered_map<PyObject*, PythonReference> used;
    KeloPluginParameter* referring = nullptr;
    bool hasLostReference = false;

    // The script's objects for parts of the owner, which end with it, and the parts that may have parts of
    // their own.
    std::unordered_map<PyObject*, PythonReference> parts;
    std::unordered_set<PluginBase*> nativeParts;

private:
    PluginBase& owner;
};

// Ownership in sip is the whole test: what Python owns counts as made by a script, the rest as
// lent by native code.
bool isScripts(PyObject* object) { return sipIsOwnedByPython(reinterpret_cast<sipSimpleWrapper*>(object)); }

void dropReferences(KeloPluginParameter& holder, const std::unordered_set<PluginBase*>& gone) {
    auto* settable = queryInterface<KeloSettableParamInterface>(&holder);
    // A single value has a negative count: -1 becomes 1 here, so its one element at index 0 is
    // looked at as well.
    for (int i = 0, count = std::abs(holder.getCount(0)); settable && i < count; i++) {
        if (!gone.contains(holder.getObject(i, 0))) continue;
        settable->setUserObject(nullptr, i, 0);
        // From now on keepParameter() refuses this parameter, until noteReference() is told of a
        // new target.
        Keeper::of(holder).hasLostReference = true;
    }
}

// Returns a shared pointer of its own, so the scene stays alive for the caller even if its entry
// is erased meanwhile. Null means that the plug-in has not been noted for a scene.
std::shared_ptr<SceneUse> findScene(PluginBase* plugin) {
    for (const auto& [scene, plugins] : registry.scenes)
        if (plugins.contains(plugin)) return scene;
    return nullptr;
}

[[noreturn]] void refuseDuringRender() {
    throw std::runtime_error("the scene is being rendered: wait for the end of the render");
}

} // namespace

// Null and None pass through, as does a part that the script owns. Otherwise the way depends on
// who owns the whole: one owned by Python is kept alive by the part, while a native one gets the
// part noted in its keeper and takes it down with it.
PyObject* lendPart(PyObject* part, PyObject* wholeObject, PluginBase* whole) {
    if (!part || part == Py_None || isScripts(part)) return part;
    if (isScripts(wholeObject) || !whole) {
        sipKeepReference(part, -1, wholeObject);
        return part;
    }
    Keeper& keeper = Keeper::of(*whole);
    // Holding the wrapper keeps it available for invalidateParts() to detach. A part that is lent
    // twice is held once.
    keeper.parts.try_emplace(part, holdReference(part));
    if (sipCanConvertToType(part, sipType_PluginBase, SIP_NO_CONVERTORS))
        keeper.nativeParts.insert(toNative<PluginBase>(part, sipType_PluginBase));
    return part;
}

// A null parameter becomes None in the conversion, and lendPart() hands that back unchanged.
PyObject* lendParameter(KeloPluginParameter* parameter, PyObject* pluginObject, KeloPluginInterface& plugin) {
    return lendPart(sipConvertFromType(parameter, sipType_KUtils_KeloPluginParameter, nullptr), pluginObject,
                    static_cast<KeloPlugin*>(&plugin));
}

void noteReference(KeloPluginParameter& holder, PyObject* target) {
    Keeper& keeper = Keeper::of(holder);
    keeper.hasLostReference = false;
    // None clears the mark of a lost reference and leaves nothing to hold.
    if (!target || target == Py_None) return;
    if (isScripts(target)) {
        // Entries stay until the holder ends, even when it refers to something else later.
        keeper.used.try_emplace(target, holdReference(target));
    } else {
        // A plug-in of a scene gets no reference, as the scene decides when it ends. The holder is
        // registered instead, so that forgetPlugins() can clear it in time.
        keeper.referring = &holder;
        registry.referring.insert(&holder);
    }
}

KeloPluginParameter* keepParameter(KeloPlugin& plugin, KeloPluginParameter& parameter, PyObject* object) {
    if (const Keeper* keeper = Keeper::find(&parameter); keeper && keeper->hasLostReference)
        throw std::runtime_error("the parameter refers to a plug-in that has been deleted");
    if (isScripts(object)) {
        Keeper::of(plugin).given.try_emplace(&parameter, holdReference(object));
        return &parameter;
    }
    // The plug-in finds this very parameter under its name, so it has it already and needs neither
    // a copy nor a reference.
    if (plugin.getParameter(parameter.getName()) == &parameter) return &parameter;
    auto* cloneable = queryInterface<KeloCloneableParamInterface>(&parameter);
    // Holders of references are tracked by their address. A clone has a new one, so a plug-in that
    // it refers to could go without the clone being cleared.
    if (!cloneable || parameter.getType(0, 0) == paramtype_object)
        throw std::runtime_error("the parameter belongs to another plug-in and cannot be copied");
    return Keeper::of(plugin).copies.emplace_back(cloneable->clone()).get();
}

void dropReplacedParameters(const std::vector<Plugin*>& plugins) {
    if (!InterpreterLock::isPossible()) return;
    // Has to stand before dropped: locals end in reverse order, so the references are released
    // while the lock is still held.
    InterpreterLock lock;
    std::vector<PythonReference> dropped; // released last: the end of an object may run a script's code
    for (Plugin* plugin : plugins) {
        Keeper* keeper = Keeper::find(plugin);
        KeloPlugin* holder = getKeloPlugin(plugin);
        if (!keeper || !holder) continue;
        const auto inUse = findParamsInUse(*holder);
        for (const auto& [parameter, reference] : keeper->given)
            if (!inUse.contains(parameter)) dropped.push_back(reference);
        std::erase_if(keeper->given, [&](const auto& entry) { return !inUse.contains(entry.first); });
        // A copy that was lent to a script as a part stays even when it is replaced, because the
        // script's object still points at it.
        std::erase_if(keeper->copies, [&](const auto& copy) {
            return !inUse.contains(copy.get()) && !keeper->nativeParts.contains(copy.get());
        });
    }
}

// The first plug-in creates the scene's entry, whose key keeps the scene alive until
// forgetPlugins() has removed the last one.
void noteScene(KeloPlugin* plugin, const std::shared_ptr<SceneUse>& scene) {
    if (plugin) registry.scenes[scene].insert(plugin);
}

int setParameterOf(KeloPlugin& plugin, KeloPluginParameter& parameter, PyObject* object) {
    const std::shared_ptr<SceneUse> scene = findScene(&plugin);
    // A plug-in without a known scene cannot be in its render, so it needs no lock.
    if (!scene) return plugin.setParameter(keepParameter(plugin, parameter, object));
    if (scene->rendering && !scene->editable) refuseDuringRender();
    // Held until setParameter() has returned, so the check of the references and the change are
    // one edit.
    const auto edits = scene->lockEdits();
    // A plug-in that no scene knows, such as one just made by the script, passes; one noted for
    // another scene does not.
    if (parameter.getType(0, 0) == paramtype_object)
        for (int i = 0, count = std::abs(parameter.getCount(0)); i < count; i++)
            if (const auto other = findScene(parameter.getObject(i, 0)); other && other != scene)
                throw std::runtime_error("the parameter refers to a plug-in of another scene");
    return plugin.setParameter(keepParameter(plugin, parameter, object));
}

// During an interactive render a number may change where it lies; lists and texts would move.
void requireUnrendered(KeloPluginParameter& parameter) {
    // A plug-in has the parameter if a script gave it or if it was lent to a script as a part.
    const auto hasIt = [&](PluginBase* plugin) {
        const Keeper* keeper = Keeper::find(plugin);
        return keeper && (keeper->given.contains(&parameter) || keeper->nativeParts.contains(&parameter));
    };
    for (const auto& [scene, plugins] : registry.scenes) {
        if (!scene->rendering || std::ranges::none_of(plugins, hasIt)) continue;
        // An integer with the count -1 may change during an interactive render. A list with the
        // count 5 or a single text is refused there too.
        const bool staysInPlace = parameter.getCount(0) < 0 && parameter.getType(0, 0) != paramtype_string;
        if (!scene->editable || !staysInPlace) refuseDuringRender();
    }
}

void requireUnrendered(KUtils::MapChannel& channel) {
    // Compares addresses: a channel with the same index in another parameter is not this one.
    const auto holdsIt = [&](KeloPluginParameter* parameter) {
        auto* channels = dynamic_cast<MapChannelParam*>(parameter);
        return channels && channels->getChannel(channel.idx) == &channel;
    };
    const auto hasIt = [&](PluginBase* plugin) {
        const Keeper* keeper = Keeper::find(plugin);
        return keeper && std::ranges::any_of(keeper->given | std::views::keys, holdsIt);
    };
    // Unlike for parameters, an interactive render refuses as well.
    for (const auto& [scene, plugins] : registry.scenes)
        if (scene->rendering && std::ranges::any_of(plugins, hasIt)) refuseDuringRender();
}

// None is let through as an argument left out. An object that invalidate() has detached has no
// address any more, which is how it is recognized.
void requireAlive(std::initializer_list<PyObject*> objects) {
    for (PyObject* object : objects)
        if (object != Py_None && !sipGetAddress(reinterpret_cast<sipSimpleWrapper*>(object)))
            throw std::runtime_error("the plug-in has been deleted at the end of its render");
}

void forgetPlugins(const std::vector<KeloPlugin*>& plugins) {
    if (!InterpreterLock::isPossible() || plugins.empty()) return;
    InterpreterLock lock;
    for (auto& [scene, known] : registry.scenes)
        for (KeloPlugin* plugin : plugins) known.erase(plugin);
    // Dropping an entry also gives up the registry's share in the scene.
    std::erase_if(registry.scenes, [](const auto& entry) { return entry.second.empty(); });
    // Parameters may also refer to native parts of these plug-ins, so the parts join the set
    // before the references are cleared.
    std::unordered_set<PluginBase*> gone(plugins.begin(), plugins.end());
    for (KeloPlugin* plugin : plugins)
        if (const Keeper* keeper = Keeper::find(plugin))
            gone.insert(keeper->nativeParts.begin(), keeper->nativeParts.end());
    for (KeloPluginParameter* holder : registry.referring) dropReferences(*holder, gone);
    for (KeloPlugin* plugin : plugins) {
        if (Keeper* keeper = Keeper::find(plugin)) keeper->invalidateParts();
        // One instance may have an object of each of these classes.
        for (const sipTypeDef* type : {sipType_KUtils_KeloPlugin, sipType_Plugin, sipType_PluginBase})
            if (const PythonReference object = holdReference(sipGetPyObject(plugin, type)))
                Keeper::invalidate(object.get());
    }
}

void forgetPlugins(PluginManager& manager) { forgetPlugins(getKeloPlugins(manager)); }
