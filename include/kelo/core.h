#pragma once

// Start and stop of the core, asset paths, and rendering on several machines.

#include "kelo/forward.h"

#include <string>
#include <vector>

class GUIHandler;

namespace KUtils {

// Starts the core, once per process; later calls do nothing and succeed. Call it on the thread whose event
// loop serves the GUI. 0: it failed.
KELO_API int keloInit(int, GUIHandler*);
KELO_API void keloDone();

// Replaces the name by that of the file found on KELO_ASSETS_PATH. false: there is none.
KELO_API bool checkAssetPath(char* inout, int size, ProgressCallback*, bool abortOnMissing);

// For scenes of people whom the host does not trust: only files below these folders are found. Files that
// come over the network are put into the first folder. Without folders all files are found again.
KELO_API void confineAssets(const std::vector<std::string>& folders);

// Implemented by the host. The core does all networking and calls it from threads of its own.
class KELO_API KeloDistributedRenderer {
public:
    // A client reads the scene from it, a server writes the scene to it. Null: there is none.
    virtual PStream* newSceneStream(int client) = 0;
    virtual void deleteSceneStream(PStream*, int client) = 0;
    virtual void setScene(PStream*) = 0;
    virtual void doneScene() = 0;
    virtual KeloSequenceData* getSequenceData(void* info) = 0;
    virtual KeloFrameData* getFrameData(void* info) = 0;
    virtual KeloImageData* getImageData() = 0;
    virtual int getSequenceInfo(void* record) { return 4; } // without a record: its size
    virtual int getFrameInfo(void* record) { return 4; }
    virtual void reserved() {}
};

// From initClient to doneClient the renderer shares its renders with the servers in KELO_DR_HOSTS. A caller
// that initClient has refused must not call doneClient: it would end the sharing of another one.
KELO_API ErrorCode initClient(KeloRenderer*, KeloDistributedRenderer*, int port, ProgressCallback*);
KELO_API void doneClient(KeloRenderer*);
// Has this process render for others. Only one of its renderers can do so at a time.
KELO_API ErrorCode initServer(KeloRenderer*, KeloDistributedRenderer*, int port, ProgressCallback*);
KELO_API void doneServer();

} // namespace KUtils
