#pragma once

// A render server: takes the scene of a workstation into its own renderer.

#include "host/advanced_plugin_renderer.h"
#include "host/dr_scene.h"
#include "host/frame_buffer_callback.h"
#include "host/interpreter.h"
#include "sdk/progress/simplified_progress.h"

#include <kelo/core.h>

#include <string>

class XMLDRSlave : public KUtils::KeloDistributedRenderer {
public:
    // The script's object, which may be missing, has its cleanup() called after each scene.
    XMLDRSlave(PyObject* script, AdvancedPluginRenderer&, int port);
    virtual ~XMLDRSlave();

    bool isServing() const { return renderer; }
    const std::string& getProblem() const { return problem; } // why it does not serve
    virtual std::wstring getSceneFilePath();
    virtual std::wstring getSceneDescriptionPath();

    PStream* newSceneStream(int client) override;
    void deleteSceneStream(PStream*, int client) override;
    void setScene(PStream*) override;
    void doneScene() override;
    KUtils::KeloSequenceData* getSequenceData(void* info) override;
    KUtils::KeloFrameData* getFrameData(void* info) override;
    KUtils::KeloImageData* getImageData() override;
    int getSequenceInfo(void* record) override { return record ? 0 : 5 * sizeof(int); }
    int getFrameInfo(void* record) override;

private:
    void callCleanup();

    const PythonReference script;
    OStreamProgressCallback progress;
    MyKFBCallback kfbCallback;
    KUtils::KeloKFB* kfb = nullptr;
    AdvancedPluginRenderer* renderer = nullptr;
    std::string problem;
    const TrustedFolders trustedFolders;  // as they were before the first scene came
    std::unique_ptr<XMLDRScene> received; // the scene that has come, until it is applied
    bool sceneApplied = false;
    KUtils::KeloImageData imageData;
};
