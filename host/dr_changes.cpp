/*
 * Replays a buffer of logged scene changes on a scene, record by record in their order. Each kind
 * of record has its own branch: it makes a plug-in, sets a parameter, reads a scene file or sets
 * the camera. The scene's own log is switched off for that time and put back to its former state
 * on return.
 */
#include "host/dr_changes.h"

#include "platform/paths.h"

#include <kelo/change_list.h>

#include <algorithm>

using namespace KUtils;

static bool isInside(const std::string& path, const TrustedFolders& folders) {
    return std::ranges::any_of(folders,
                               [&](const std::string& folder) { return platform::isBelow(path, folder); });
}

// Keeps the scene's log from taking up changes that came from another machine.
class UnloggedChanges {
public:
    explicit UnloggedChanges(KeloScene& scene) : scene(scene), logged(scene.getLogSceneChanges()) {
        scene.setLogSceneChanges(false);
    }
    ~UnloggedChanges() { scene.setLogSceneChanges(logged); }

private:
    KeloScene& scene;
    const bool logged;
};

int applySceneChanges(const ChangeBuffer& buffer, KeloScene* scene, const TrustedFolders& folders,
                      std::string* lack, KeloRenderer* renderer) {
    ChangeList list(buffer.data(), buffer.size());
    if (!scene || buffer.size() < 2 * sizeof(int)) return 0;
    std::printf("New data index is %i         \r", list.dataIndex);
    int ended = 0;
    const UnloggedChanges unlogged(*scene);
    for (ChangeRecord record; list.next(record);) {
        if (record.isLocal) continue; // only the progressive engine's servers take these
        if (record.kind == ChangeRecord::createPlugin) {
            // A missing description is only noted in lack. newPlugin is called all the same, and
            // the records that follow are still applied.
            if (!scene->getPluginManager()->getPluginDesc(record.type) && lack)
                *lack = "There is no plug-in library for \"" + std::string(record.name) + "\" (type " +
                        std::to_string(record.type) + ")";
            scene->newPlugin(record.type, record.name, record.instance);
        } else if (record.kind == ChangeRecord::changeParam) {
            record.setParameter(*scene);
        } else if (record.kind == ChangeRecord::readFile) {
            // The order of the tests matters: a name outside the folders is never opened, and lack
            // comes last so that the file is read even for a caller that passes none. A later lack
            // replaces an earlier one.
            if ((!isInside(record.name, folders) || scene->readFile(record.name, nullptr).error()) && lack)
                *lack = "The scene file \"" + std::string(record.name) + "\" cannot be read";
        } else if (record.kind == ChangeRecord::chooseView && renderer) {
            record.setCamera(*renderer);
        } else if (record.kind == ChangeRecord::endOfSet) {
            // Without this record the result stays 0, although the changes before it have been
            // applied.
            ended = 1;
        }
    }
    return ended;
}
