#pragma once

// The host's edits, from the lists that bundles carry into the scene that is being rendered. They are
// collected until their set ends; then the core begins anew what they touch, and the GPU engine is told.

#include "engines/rt/server/exporting_server.h"
#include "engines/rt/work/bytes.h"

#include <kelo/change_list.h>
#include <kelo/live_scene.h>

#include <chrono>

namespace KUtils {

class SceneChanges {
public:
    // own: the engines' plug-ins, which no edit makes or deletes.
    SceneChanges(KeloRenderer&, std::vector<Plugin*> own, ExportingServer&, RTOpenCLInterface* gpu);

    // True: a set has ended, and the scene is another. Throws where the list does not make a scene.
    bool apply(Bytes list);
    void beginAnew(); // all plug-ins, as they are
    int getDataIndex() const { return dataIndex; }

private:
    void take(const ChangeRecord&);
    void create(const ChangeRecord&);
    void setParameter(const ChangeRecord&);
    void reconstruct(const std::function<void()>& action);
    void clearScene();
    void forget(Plugin&);
    void commit();
    bool isOwn(InstanceID) const;

    KeloRenderer& core;
    KeloScene* scene = nullptr;
    const bool isRemote;
    std::vector<Plugin*> own;
    ExportingServer& server;
    RTOpenCLInterface* gpu;
    LiveScene live;

    int dataIndex = 0;
    LiveScene::Edits edits;
    std::optional<std::chrono::steady_clock::time_point> constructionStart;
};

} // namespace KUtils
