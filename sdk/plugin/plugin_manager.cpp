/*
 * Keeps two tables: the libraries with their descriptors, and the live instances by id. Loading a
 * file asks its getLibDesc for a library descriptor, records it and lets attach declare the
 * parameters of its types. newPlugin then finds a type among the libraries, has it make the
 * instance and enters that in the map, from which deletePlugin takes it before the type destroys
 * it. Nothing here locks, so calls that change either table must not overlap with others.
 * Instances must be gone before their library is unloaded, as its code destroys them.
 */
#include "sdk/plugin/plugin_manager.h"

#include "platform/paths.h"
#include "platform/shared_library.h"
#include "sdk/files/path_lists.h"
#include "sdk/files/paths.h"
#include "sdk/files/stream.h"
#include "sdk/progress/progress_callback.h"
#include "sdk/text/format.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory_resource>
#include <new>
#include <string>
#include <utility>
#include <vector>

using KUtils::ProgressCallback;

Plugin* PluginManager::newPlugin(const char* typeName, PluginHost* host, InstanceID id) {
    PluginDesc* desc = getPluginDesc(typeName);
    return desc ? newPlugin(desc->getPluginID(), host, id) : nullptr;
}

bool PluginManager::loadPluginFolders(const char* folders, const char* masks, PluginHost* host,
                                      ProgressCallback* callback) {
    bool good = true;
    KUtils::PathCollection folderList, maskList;
    for (const char* folder = folderList.first(folders); folder; folder = folderList.next())
        for (const char* mask = maskList.first(masks); mask; mask = maskList.next()) {
            std::string path = std::string(folder) + "/" + mask;
            path.erase(0, path.find_first_not_of(" \t"));
            KUtils::collapseSlashes(path.data() + (path.size() > 1 ? 1 : 0)); // a network path keeps its two
            if (callback) callback->InfoMsg("Loading plugins from \"%s\"\n", path.c_str());
            // An exception ends only this pair of folder and mask; the others are still tried. A
            // mask that loads nothing returns null and does not count as a failure.
            try {
                loadLibrary(path.c_str(), host, callback);
            } catch (...) {
                if (callback) callback->ErrorMsg("Fatal error loading plugins.\n");
                good = false;
            }
        }
    if (callback) callback->InfoMsg("Finished loading plugins.\n");
    return good;
}

namespace {

// Calls a function for each descriptor until it returns false.
template<class Function> struct DescCallback : EnumPluginDescCallback {
    explicit DescCallback(Function function) : function(function) {}
    int process(PluginDesc* desc) override { return function(desc); }
    Function function;
};

template<class Function> void forEachDesc(PluginLibDesc* library, Function function) {
    DescCallback callback(function);
    library->enumPluginDescs(&callback);
}

// Descriptors that code of this library registers.
class SystemLibDesc : public PluginLibDesc {
public:
    const char* getName() override { return "SystemLib"; }
    const char* getDescription() override { return "System plugins"; }
    int enumPluginDescs(EnumPluginDescCallback* callback) override {
        if (callback)
            for (size_t i = 0; i < descs.size(); i++)
                if (!callback->process(descs[i])) return int(i);
        return int(descs.size());
    }

    std::vector<PluginDesc*> descs;
};

struct LoadedLibrary {
    std::string path;
    PluginLibDesc* desc;
    void* module; // null for the built-in library
};

class Manager final : public DefaultPluginManager {
public:
    // The built-in library takes index 0 and stays there: unloading starts from the end and stops
    // at index 1.
    Manager() { libraries.push_back({"", &systemLibrary, nullptr}); }
    ~Manager() override {
        // Libraries go first, then the built-in types; both unregister their parameters with a
        // null host. Instances are not deleted here, so deleteAll belongs before this.
        unloadAll(nullptr);
        unregisterAllPluginDescs(nullptr);
    }

    using PluginManager::newPlugin;
    PluginLibDesc* loadLibrary(const char* mask, PluginHost*, ProgressCallback*) override;
    int unloadLibrary(PluginLibDesc*, PluginHost*) override;
    int unloadAll(PluginHost*) override;
    int registerPluginDesc(PluginDesc*, PluginHost*) override;
    int unregisterPluginDesc(PluginDesc*, PluginHost*) override;
    int unregisterAllPluginDescs(PluginHost*) override;
    int enumLibraries(EnumLibraryCallback*) override;
    int enumPluginDescs(EnumPluginDescCallback*) override;
    PluginDesc* getPluginDesc(const char* name) override;
    PluginDesc* getPluginDesc(PluginID) override;
    Plugin* newPlugin(PluginID type, PluginHost*, InstanceID) override;
    void deletePlugin(Plugin*) override;
    void deleteAll() override;
    int enumPlugins(EnumPluginCallback*) override;
    Plugin* getPlugin(InstanceID) override;
    bool writeInstanceCounter(PStream*) override;
    bool readInstanceCounter(PStream*) override;
    void setPluginInstanceID(Plugin*, InstanceID) override;
    bool getPluginFileName(Plugin*, char* buffer, int size) override;
    void setLastInstanceID(InstanceID id) override { lastID = id; }
    void* getLibraryProcAddress(const char* library, const char* procName) override;
    void deleteThis() override { delete this; }

private:
    PluginLibDesc* loadFile(const std::string& path, PluginHost*, ProgressCallback*);
    void attach(PluginLibDesc*, PluginHost*, ProgressCallback*);
    bool unload(size_t index, PluginHost*);
    template<class Matches> PluginDesc* findDesc(Matches);
    void forget(Plugin*);

    SystemLibDesc systemLibrary;
    std::vector<LoadedLibrary> libraries; // the first is the built-in one
    // Large scenes are walked over and over: a pool keeps the map's nodes side by side.
    std::pmr::unsynchronized_pool_resource instanceNodes;
    // Must stand after the pool, since members are destroyed in reverse order and the map gives
    // its nodes back to it.
    std::pmr::map<InstanceID, Plugin*> instances{&instanceNodes};
    InstanceID lastID = 0;
};

// One mask may match several files. The result is the last library that loaded, or null when none
// did.
PluginLibDesc* Manager::loadLibrary(const char* mask, PluginHost* host, ProgressCallback* callback) {
    if (callback) callback->DetailMsg("loadLibrary(%s)\n", mask);
    std::vector<std::string> names = platform::findFiles(mask);
    if (names.empty()) return nullptr;

    std::string folder = platform::fullPath(platform::folderOf(mask));
    if (!folder.ends_with('/')) folder += '/';
    PluginLibDesc* last = nullptr;
    int loaded = 0;
    for (const std::string& name : names)
        if (PluginLibDesc* library = loadFile(folder + name, host, callback)) {
            last = library;
            loaded++;
        }
    if (callback) {
        callback->InfoMsg("%d plugin(s) loaded successfully\n", loaded);
        callback->flush();
    }
    return last;
}

PluginLibDesc* Manager::loadFile(const std::string& path, PluginHost* host, ProgressCallback* callback) {
    std::string error;
    void* module = platform::loadLibrary(path, error);
    if (!module) {
        if (callback)
            callback->ErrorMsg("Error loading plugin library \"%s\" (%i): %s\n", path.c_str(), 0,
                               error.c_str());
        return nullptr;
    }
    auto getLibDesc = reinterpret_cast<PluginLibDesc* (*)()>(platform::findSymbol(module, "getLibDesc"));
    if (!getLibDesc) return nullptr; // any other library stays loaded: its code may have started threads

    // The record is added before attach runs, so an exception from there must take it out again;
    // this is the size to go back to.
    size_t known = libraries.size();
    try {
        if (PluginLibDesc* library = getLibDesc()) {
            libraries.push_back({path, library, module});
            attach(library, host, callback);
            if (callback) callback->DetailMsg("Plugin library \"%s\" loaded.\n", path.c_str());
            return library;
        }
    } catch (...) {
        libraries.resize(known);
    }
    if (callback) callback->ErrorMsg("Error loading plugin library \"%s\"\n", path.c_str());
    return nullptr;
}

// A type whose id is taken stays in its library's list, but its parameters are never declared.
void Manager::attach(PluginLibDesc* library, PluginHost* host, ProgressCallback* callback) {
    forEachDesc(library, [&](PluginDesc* desc) {
        PluginDesc* other = nullptr;
        DescCallback findOther([&](PluginDesc* known) {
            // The new library is already listed, so this search also meets desc itself, which does
            // not count as a duplicate.
            if (known != desc && known->getPluginID() == desc->getPluginID()) other = known;
            return !other;
        });
        enumPluginDescs(&findOther);
        if (other) {
            constexpr const char* text = "Duplicate plugin IDs: %s and %s\n";
            // Some types come in two libraries.
            const bool isSame = std::strcmp(other->getName(), desc->getName()) == 0;
            if (callback && isSame) callback->DetailMsg(text, other->getName(), desc->getName());
            if (callback && !isSame) callback->WarningMsg(text, other->getName(), desc->getName());
        } else {
            if (callback) callback->DetailMsg("Found plugin \"%s\"\n", desc->getName());
            desc->registerParameters(host);
        }
        return true;
    });
}

bool Manager::unload(size_t index, PluginHost* host) {
    LoadedLibrary& library = libraries[index];
    // The descriptors live in the library's own code, so they must be called while it is still
    // loaded.
    forEachDesc(library.desc, [&](PluginDesc* desc) {
        desc->unregisterParameters(host);
        return true;
    });
    if (!platform::unloadLibrary(library.module)) return false;
    // Fills the gap with the last record, so the order changes: of four libraries, unloading index
    // 1 puts the one from index 3 there. The test avoids moving a record onto itself.
    if (index + 1 < libraries.size()) library = std::move(libraries.back());
    libraries.pop_back();
    return true;
}

int Manager::unloadLibrary(PluginLibDesc* library, PluginHost* host) {
    for (size_t i = libraries.size(); i-- > 1;)
        if (libraries[i].desc == library) return unload(i, host);
    return 0;
}

int Manager::unloadAll(PluginHost* host) {
    bool all = true;
    // Runs from the end, so a record that unload moves into a gap has had its turn already. &= has
    // no short cut: after one failure the others are still unloaded.
    for (size_t i = libraries.size(); i-- > 1;) all &= unload(i, host);
    return all;
}

int Manager::registerPluginDesc(PluginDesc* desc, PluginHost* host) {
    // Registering a type twice leaves one entry: the earlier one goes first, with its parameters.
    unregisterPluginDesc(desc, host);
    systemLibrary.descs.push_back(desc);
    desc->registerParameters(host);
    return 1;
}

int Manager::unregisterPluginDesc(PluginDesc* desc, PluginHost* host) {
    auto& descs = systemLibrary.descs;
    auto found = std::find(descs.begin(), descs.end(), desc);
    // A type that is not registered counts as done. Otherwise the last entry takes its place, so
    // the order is not kept.
    if (found == descs.end()) return 1;
    *found = descs.back();
    descs.pop_back();
    desc->unregisterParameters(host);
    return 1;
}

int Manager::unregisterAllPluginDescs(PluginHost* host) {
    auto& descs = systemLibrary.descs;
    for (size_t i = descs.size(); i-- > 0;) descs[i]->unregisterParameters(host);
    descs.clear();
    return 1;
}

int Manager::enumLibraries(EnumLibraryCallback* callback) {
    if (callback)
        for (size_t i = libraries.size(); i-- > 0;)
            if (!callback->process(libraries[i].desc)) break;
    return int(libraries.size());
}

int Manager::enumPluginDescs(EnumPluginDescCallback* callback) {
    int count = 0;
    // forEachDesc can end only one library's enumeration; this flag carries the stop to the outer
    // loop. The count includes the type at which it stopped: with three types in the last library,
    // ending at the second returns 2.
    bool more = true;
    for (size_t i = libraries.size(); i-- > 0 && more;)
        forEachDesc(libraries[i].desc, [&](PluginDesc* desc) {
            count++;
            return more = !callback || callback->process(desc);
        });
    return count;
}

// Searches from the front of the list, unlike enumPluginDescs, so of several matches the one in
// the built-in or an earlier library wins.
template<class Matches> PluginDesc* Manager::findDesc(Matches matches) {
    PluginDesc* found = nullptr;
    for (const LoadedLibrary& library : libraries) {
        forEachDesc(library.desc, [&](PluginDesc* desc) {
            if (matches(desc)) found = desc;
            return !found;
        });
        if (found) break;
    }
    return found;
}

PluginDesc* Manager::getPluginDesc(const char* name) {
    return name ? findDesc([=](PluginDesc* desc) { return std::strcmp(desc->getName(), name) == 0; })
                : nullptr;
}

PluginDesc* Manager::getPluginDesc(PluginID id) {
    return findDesc([=](PluginDesc* desc) { return desc->getPluginID() == id; });
}

Plugin* Manager::newPlugin(PluginID type, PluginHost* host, InstanceID id) {
    if (id == 0) {
        // Counts up to the first id that is neither 0 nor taken. With lastID 5 and 6 in use, the
        // new instance gets 7; after the highest value the counter wraps to 0, which is passed
        // over.
        do id = ++lastID;
        while (id == 0 || getPlugin(id));
    } else {
        if (getPlugin(id)) return nullptr;
        // Later automatic ids start above this one: with lastID 5, an id of 9 makes the next one
        // 10. The comparison is signed, so at lastID 5 an id with its top bit set counts as
        // negative and leaves the counter alone.
        if (int64_t(id) > int64_t(lastID)) lastID = id;
    }
    PluginDesc* desc = getPluginDesc(type);
    Plugin* plugin = desc ? desc->newPlugin(host) : nullptr;
    if (!plugin) return nullptr;
    plugin->instanceID = id;
    return instances[id] = plugin;
}

void Manager::forget(Plugin* plugin) {
    auto own = instances.find(plugin->instanceID);
    // The pointer is compared as well, because a copied Plugin carries the id of its original,
    // whose entry must stay.
    if (own != instances.end() && own->second == plugin) instances.erase(own);
}

void Manager::deletePlugin(Plugin* plugin) {
    if (!plugin) return;
    forget(plugin);
    plugin->deleteByDesc();
}

void Manager::deleteAll() {
    // Walks the map itself, so no instance may add or delete others through this manager while it
    // is destroyed.
    for (auto [id, plugin] : instances) plugin->deleteByDesc();
    instances.clear();
    lastID = 0;
}

int Manager::enumPlugins(EnumPluginCallback* callback) {
    // The callback must not delete the instance it is given: the walk needs that map entry to go
    // on. The result is the number of all instances, even after an early end.
    if (callback)
        for (auto [id, plugin] : instances)
            if (!callback->process(plugin)) break;
    return int(instances.size());
}

Plugin* Manager::getPlugin(InstanceID id) {
    auto found = instances.find(id);
    return found == instances.end() ? nullptr : found->second;
}

void Manager::setPluginInstanceID(Plugin* plugin, InstanceID id) {
    if (getPlugin(id)) return; // another instance would be lost
    // Runs while the instance still has its old id, by which its entry is found. One that was not
    // in the map is simply added. lastID stays, since newPlugin passes over taken ids anyway.
    forget(plugin);
    plugin->instanceID = id;
    instances[id] = plugin;
}

// The stream holds four bytes of version, then the eight of lastID, in the machine's byte order;
// readInstanceCounter accepts this version only.
static constexpr int32_t counterVersion = 256;

bool Manager::writeInstanceCounter(PStream* stream) {
    unsigned written;
    stream->write(&counterVersion, sizeof counterVersion, written);
    stream->write(&lastID, sizeof lastID, written);
    return true;
}

bool Manager::readInstanceCounter(PStream* stream) {
    // Both values are read into locals, so a short read or a different version leaves lastID as it
    // was.
    int32_t version = 0;
    InstanceID id = 0;
    unsigned count = 0;
    stream->read(&version, sizeof version, count);
    if (count != sizeof version || version != counterVersion) return false;
    stream->read(&id, sizeof id, count);
    if (count != sizeof id) return false;
    lastID = id;
    return true;
}

bool Manager::getPluginFileName(Plugin* plugin, char* buffer, int size) {
    if (!plugin) return false;
    // The search goes by type, not by instance: the first library that lists this id gives the
    // file name.
    PluginID id = plugin->getPluginID();
    for (const LoadedLibrary& library : libraries) {
        bool found = false;
        forEachDesc(library.desc, [&](PluginDesc* desc) {
            found = desc->getPluginID() == id;
            return !found;
        });
        if (!found) continue;
        KUtils::copyString(buffer, library.path.c_str(), size);
        return true;
    }
    return false;
}

void* Manager::getLibraryProcAddress(const char* name, const char* procName) {
    if (!name || !procName) return nullptr;
    // The first library with this file name decides: when it lacks the symbol, later ones are not
    // asked.
    for (const LoadedLibrary& library : libraries)
        if (platform::fileNameOf(library.path) == name)
            return library.module ? platform::findSymbol(library.module, procName) : nullptr;
    return nullptr;
}

} // namespace

DefaultPluginManager* newDefaultPluginManager() { return new (std::nothrow) Manager; }

void deleteDefaultPluginManager(DefaultPluginManager* manager) {
    // deleteThis is virtual, so the delete runs in the library that made the manager.
    if (manager) manager->deleteThis();
}
