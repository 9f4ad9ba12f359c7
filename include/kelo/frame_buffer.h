#pragma once

// The frame buffer: keeps the image, and shows it in a window once it is asked to.

#include "kelo/gui.h"
#include "kelo/output.h"
#include "kelo/sequence.h"

namespace KUtils {

struct StampSettings {
    int enabled = 0;
    const char* text = nullptr;        // a shared buffer: copy at once
    int horizAlign = 0, vertAlign = 0; // 0 left or top, 1 centre, 2 right or bottom
};
struct StampVariableInfo {
    char name[32], description[128];
};
struct HistorySettings {
    int enabled = 0;
    char path[512] = "";
    int maxDiskSize = 0; // MB
    int maxImages = 0;
};
struct KFBOptions {
    uint32_t flags = 0; // bits 4-5 look-up table, 6-7 pixel aspect: 0 off, 1 on, 2 the user's choice
    int sRGBMode = 0;

    enum Mode { off, on, usersChoice };
    static constexpr uint32_t hasHostAction = 1u << 8;
};

// What the frame buffer asks of its host.
class KELO_API KeloKFBNotifyCallback : public PluginBase {
public:
    PluginInterface* newInterface(InterfaceID) override;
    virtual void abortRender() = 0;
    virtual void saveImage(KeloKFB*) = 0;
    virtual int clone(KeloKFB*) { return 0; }
    virtual void* getParentWindow() = 0;
    virtual void loadStampSettings(StampSettings*) = 0;
    virtual void saveStampSettings(const StampSettings*) = 0;
    virtual int getNumStampVariables() = 0;
    virtual void getStampVariable(int, StampVariableInfo*) = 0;
    virtual int evalStampVariable(int, char buf[128]) = 0;
    virtual KFBOptions* getKFBOptions(KFBOptions*) = 0; // asked again at every need
    virtual void loadHistorySettings(HistorySettings*) = 0;
    virtual void saveHistorySettings(const HistorySettings*) = 0;
    virtual int created(KeloKFB*) { return 0; }
    virtual int getOverwriteFile(const char*) { return 0; }
    virtual const char* getText() { return nullptr; }
    virtual int runHostAction() = 0;
    virtual int clearbuffer() { return 0; }
    virtual void passApplicationName(KeloKFB* target) = 0;
    virtual int load(KeloKFB*) { return 0; }
    virtual int regionHasChanged(KeloKFB*) { return 0; }
};

class KELO_API KeloKFBNotifyCallback2 : public KeloKFBNotifyCallback {};

class KELO_API KeloKFBSaveAll : public Interface<2011021711, "EXT_KELO_KFB_SAVEALL"> {
public:
    virtual void saveAll(KeloKFB*) = 0;
};

class KELO_API KeloLensEffectsReceiver {
public:
    virtual void setParams(const LensEffectsParams&) = 0;
};

class KELO_API KeloKFB : public PluginBase {
public:
    virtual RegionDoneCallback* getRegionDoneCallback(int) = 0;
    virtual void releaseRegionDoneCallback(RegionDoneCallback*) = 0;
    virtual void clear() = 0;
    static constexpr int noImage = -1; // code of saveImage's error where the render has made no pixel yet
    // Saves the shown channel, in the format that the file's extension names.
    virtual ErrorCode saveImage(const char* path, int, int, int) = 0;
    virtual int isShown() = 0;
    virtual void show(bool) = 0;
    virtual void hide() = 0;
    virtual void* getWindowHandle() = 0; // null before the window exists
    virtual MN_GUI::GenWnd* getWindow() = 0;
    virtual int getCurrentChannel() = 0;
    virtual void reserved15() {}
    virtual void reserved16() {}
    virtual void reserved17() {}
    virtual void reserved18() {}
    // 1: the user has set a render region.
    virtual int getRegion(int& left, int& top, int& right, int& bottom) = 0;
    virtual KeloLensEffectsReceiver* getLensEffects() { return nullptr; }
    virtual void setApplicationName(const char*) {}

    static KeloKFB* fromCallback(RegionDoneCallback*); // null for a callback that is no frame buffer's
};

// index 0: the frame buffer that the user sees, 1: the one behind a redirected render. The callback outlives
// the frame buffer.
KELO_API KeloKFB* newDefaultKeloKFB(KeloKFBNotifyCallback2*, int index);
KELO_API void deleteDefaultKeloKFB(KeloKFB*);

} // namespace KUtils

using KUtils::deleteDefaultKeloKFB;
using KUtils::newDefaultKeloKFB;
