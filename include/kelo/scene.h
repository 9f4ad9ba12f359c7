#pragma once

// The scene: plug-in instances, the files that hold them, and the log of their changes.

#include "kelo/plugin.h"
#include "sdk/plugin/plugin_manager.h"

#include <memory>
#include <mutex>

namespace KUtils {

// Over a plug-in manager that may be gone before the scene is deleted.
class KELO_API KeloScene {
public:
    explicit KeloScene(PluginManager*);
    KeloScene(const KeloScene&) = delete;
    virtual ~KeloScene();
    virtual PluginManager* getPluginManager(KeloRenderer* = nullptr);

    // Adds to what is there; after an error nothing of the file stays.
    ErrorCode readFile(const char* path, ProgressCallback*, int flag = 1, const char* text = nullptr);
    void freeMem(); // parameters that the scene made
    void clear();   // all instances but the running engine's, then freeMem

    Plugin* newPlugin(PluginID, const char* name, InstanceID); // null for an id in use
    void deletePlugin(Plugin*);
    // 0: unknown instance or name, or bytes that do not hold such a value. The size bounds the decoding.
    int indirectParamValueChange(InstanceID, const char* name, const void* value, KeloParameterType,
                                 int size = -1);
    void dropReference(Plugin& holder, const char* parameter, Plugin* target); // before the target goes
    void dropReplacedParams(Plugin&);                                          // while it is not begun
    bool getLogSceneChanges() const;
    void setLogSceneChanges(bool);
    KeloPlugin* getRenderView();
    Plugin* touchPlugin(InstanceID);
    void changeInstanceID(uint32_t low, uint32_t high, InstanceID);

private:
    struct State;
    std::unique_ptr<State> state;
};

class KELO_API SceneInfoWithPlugMan {
public:
    SceneInfoWithPlugMan(PluginManager* manager, void* params = nullptr, void* settings = nullptr)
        : manager(manager), params(params), settings(settings) {}
    PluginManager* manager;
    void *params, *settings;
};

class KELO_API KeloPluginsExporterBase {
public:
    static KeloPluginsExporterBase* newKeloPluginsExporter(SceneInfoWithPlugMan&, const char* path, int flag);
    static void deleteKeloPluginsExporter(KeloPluginsExporterBase*);
    virtual int exportPlugins(int all, double start, double end, double step,
                              int flag) = 0; // non-zero: written

protected:
    virtual ~KeloPluginsExporterBase() = default;
};

// The log of scene changes that progressive engines and render servers replay; thread-safe.
class KELO_API CommandQueue {
public:
    CommandQueue();
    ~CommandQueue();

    bool logging = true;
    // Held by whoever changes the scene, or takes it through its hooks, while the host may edit it.
    std::recursive_mutex editMutex;

    void logParamChange(Plugin*, KeloPluginParameter*);
    void logRecompileGeometry();
    void logNewPlugin(Plugin*);
    void logDeletePlugin(Plugin*);
    void commit();            // ends a change set when anything is pending
    int flushCommit();        // committed changes become visible; how many
    int getNumSceneChanges(); // visible records
    // The bytes of the records after dataIndex. Null announces, the second call copies up to *index.
    int copySceneChangesToBuffer(void* buffer, int dataIndex, int* index);
    void dropApplied(int dataIndex); // frees the records before it, which nobody will ask for
    void clear();
    int countPending(); // logged since the last commit
    // While a progressive render applies the changes to the scene, deletions are left to it.
    void setReplayed(bool);
    bool isReplayed() const;

private:
    struct Log;
    std::unique_ptr<Log> log;
};

} // namespace KUtils

// Edits of a scene that may be rendering.
class KELO_API PluginManagerUtilsBase {
public:
    class Factory; // the host's: keeps parameter objects alive

    PluginManagerUtilsBase();
    PluginManagerUtilsBase(const PluginManagerUtilsBase&);

    PluginManager* pluginManager = nullptr;
    KUtils::CommandQueue* commandQueue; // never null

    void configure(PluginManager*, Factory*, KUtils::CommandQueue*);
    int commitChanges();
    void rescanPlugin(Plugin*, bool commit);
    void replacePlugin(Plugin* old, Plugin* now, bool deleteOld);
    void deletePluginAndParams(Plugin*, bool);
    KUtils::KeloPlugin* getPlugin(const char* utf8Name);
    KUtils::KeloPlugin* newPlugin(const char* name, const char* type, bool& isNew, bool log, bool, bool);
    void scanScene();
    void logScene();

private:
    struct Scene;
    Factory* factory = nullptr;
    std::shared_ptr<KUtils::CommandQueue> idleQueue;
    std::shared_ptr<Scene> scene;
};
