#pragma once

// Start and stop of the core, asset paths, and rendering on several machines.

#include "kelo/forward.h"

#include <string>
#include <vector>

class GUIHandler;

namespace KUtils {

// Non-zero: started. On the thread whose event loop serves the GUI; once per process, later calls succeed.
KELO_API int keloInit(int, GUIHandler*);
KELO_API void keloDone();

// Replaces the name by that of the file found on KELO_ASSETS_PATH. false: there is none.
KELO_API bool checkAssetPath(char* inout, int size, ProgressCallback*, bool abortOnMissing);

// For the scenes of strangers: only files below these folders are found, and a missing one ends the render.
// Without folders all files are found again.
KELO_API void confineAssets(const std::vector<std::string>& folders);

// Implemented by the host. The core does all networking and calls it from threads of its own.
class KELO_API KeloDistributedRenderer {
public:
    virtual PStream*
    newSceneStream(int client) = 0; // client: to read the scene; server: to write it; null: none
    virtual void deleteSceneStream(PStream*, int client) = 0;
    virtual void setScene(PStream*) = 0;
    virtual void doneScene() = 0;
    virtual KeloSequenceData* getSequenceData(void* info) = 0;
    virtual KeloFrameData* getFrameData(void* info) = 0;
    virtual KeloImageData* getImageData() = 0;
    virtual int getSequenceInfo(void* record) { return 4; } // null: the record's size
    virtual int getFrameInfo(void* record) { return 4; }
    virtual void reserved() {}
};

// From initClient to doneClient the renderer shares its renders with the servers in KELO_DR_HOSTS. Whoever
// was refused ends nothing.
KELO_API ErrorCode initClient(KeloRenderer*, KeloDistributedRenderer*, int port, ProgressCallback*);
KELO_API void doneClient(KeloRenderer*);
// A process serves with one renderer at a time.
KELO_API ErrorCode initServer(KeloRenderer*, KeloDistributedRenderer*, int port, ProgressCallback*);
KELO_API void doneServer();

} // namespace KUtils
