#pragma once

// The host's answers to a frame buffer: files to save to, stored settings, what the stamp can tell, and a
// stop of the render.

#include <kelo/frame_buffer.h>

#include <functional>
#include <memory>
#include <mutex>

class MyKFBCallback : public KUtils::KeloKFBNotifyCallback2,
                      public MessageLoop,
                      public KUtils::KeloKFBSaveAll {
public:
    void setParentWindow(void* window) { parentWindow = window; }
    void setHostAction(std::function<int()> action) { hostAction = std::move(action); }
    void setRegionAction(std::function<void()> action) { regionAction = std::move(action); }
    void setProgressCallback(KUtils::ProgressCallback*); // null once the render has ended

    void abortRender() override;
    void saveImage(KUtils::KeloKFB*) override;
    void* getParentWindow() override { return parentWindow; }
    void loadStampSettings(KUtils::StampSettings*) override;
    void saveStampSettings(const KUtils::StampSettings*) override;
    int getNumStampVariables() override;
    void getStampVariable(int, KUtils::StampVariableInfo*) override;
    int evalStampVariable(int, char buffer[128]) override;
    KUtils::KFBOptions* getKFBOptions(KUtils::KFBOptions*) override;
    void loadHistorySettings(KUtils::HistorySettings*) override;
    void saveHistorySettings(const KUtils::HistorySettings*) override;
    int runHostAction() override { return hostAction ? hostAction() : 0; }
    void passApplicationName(KUtils::KeloKFB* target) override;
    int regionHasChanged(KUtils::KeloKFB*) override;

    void run() override; // the calling thread's posted events

    PluginBase* getPlugin() override { return this; }
    void saveAll(KUtils::KeloKFB*) override;

private:
    void saveAs(KUtils::KeloKFB*, const std::function<ErrorCode(const std::wstring&)>& save);

    // Ends with this object and its frame buffer.
    const std::shared_ptr<bool> alive = std::make_shared<bool>();
    void* parentWindow = nullptr;
    std::function<int()> hostAction;
    std::function<void()> regionAction;
    std::mutex progressMutex;
    KUtils::ProgressCallback* progressCallback = nullptr;
};
