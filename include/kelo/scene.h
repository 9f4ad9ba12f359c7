#pragma once

// The scene: plug-in instances, the files that hold them, and the log of their changes.

#include "kelo/plugin.h"
#include "sdk/plugin/plugin_manager.h"

#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace KUtils {

// The plug-ins of a manager as one scene. The manager may be deleted before the scene.
class KELO_API KeloScene {
public:
    explicit KeloScene(PluginManager*);
    KeloScene(const KeloScene&) = delete;
    virtual ~KeloScene();
    virtual PluginManager* getPluginManager(KeloRenderer* = nullptr);

    // Adds the file's plug-ins to the scene; after an error none of them stays.
    ErrorCode readFile(const char* path, ProgressCallback*, int flag = 1, const char* text = nullptr);
    void freeMem(); // deletes the parameters that the scene has made
    void clear();   // deletes all plug-ins but the running engine, and their parameters

    Plugin* newPlugin(PluginID, const char* name, InstanceID); // null for an id in use
    void deletePlugin(Plugin*);
    // Sets a parameter to a value that is given as bytes. 0: no such plug-in or name, or no such value. size
    // -1: the caller vouches for the bytes.
    int indirectParamValueChange(InstanceID, const char* name, const void* value, KeloParameterType,
                                 int size = -1);
    // Call this before target is deleted.
    void dropReference(Plugin& holder, const char* parameter, Plugin* target);
    void dropReplacedParams(Plugin&); // only between two frames of the plug-in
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
    // Non-zero: the file was written.
    virtual int exportPlugins(int all, double start, double end, double step, int flag) = 0;

protected:
    virtual ~KeloPluginsExporterBase() = default;
};

// The log of scene changes that progressive engines and render servers replay; thread-safe.
class KELO_API CommandQueue {
public:
    CommandQueue();
    ~CommandQueue();

    bool logging = true;
    // Lock this to change the scene, or to run its plug-ins' hooks, while the host may edit it.
    std::recursive_mutex editMutex;

    void logParamChange(Plugin*, KeloPluginParameter*);
    void logRecompileGeometry();
    void logNewPlugin(Plugin*);
    void logDeletePlugin(Plugin*);
    void logChosenView(Plugin*);
    void commit();            // ends a change set when anything is pending
    int flushCommit();        // makes committed changes visible; returns how many
    int getNumSceneChanges(); // visible records
    // Copies the visible records after the first dataIndex ones, up to *index, and returns their size in
    // bytes. With a null buffer it only tells the size, and sets *index for the second call.
    int copySceneChangesToBuffer(void* buffer, int dataIndex, int* index);
    void dropApplied(int dataIndex); // frees the first dataIndex records, which nobody will ask for again
    void clear();
    int countPending(); // logged since the last commit
    // All texts among the logged values, such as the names of files.
    std::vector<std::string> getTexts(PluginManager&);
    // True while a progressive render applies the changes to the scene. It then deletes the plug-ins too: the
    // host only logs that.
    void setReplayed(bool);
    bool isReplayed() const;

private:
    struct Log;
    std::unique_ptr<Log> log;
};

} // namespace KUtils

// Finds plug-ins by name, and edits and logs a scene that may be rendering.
class KELO_API PluginManagerUtilsBase {
public:
    class Factory; // the host's own class, which keeps parameter objects alive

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
    void logScene(const Plugin* chosenView = nullptr);

private:
    struct Scene;
    Factory* factory = nullptr;
    std::shared_ptr<KUtils::CommandQueue> idleQueue;
    std::shared_ptr<Scene> scene;
};
