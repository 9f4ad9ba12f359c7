#pragma once

// The workstation's part of a render that servers share.

#include <kelo/core.h>

#include <string>
#include <vector>

class AdvancedPluginRenderer;

// The twelve numbers that say which part of the frame is rendered, behind its number.
struct DRFrameRecord {
    int frame;
    float window[4];
    int sizes[8];
};

class XMLDRClient : public KUtils::KeloDistributedRenderer {
public:
    // The core shares the work of one renderer at a time; this one does nothing when it is another's.
    XMLDRClient(AdvancedPluginRenderer&, KUtils::ProgressCallback*, int port);
    virtual ~XMLDRClient();

    virtual std::wstring getSceneFilePath();
    void saveScene(const std::vector<std::string>& xmlFiles); // for the render that is about to start

    PStream* newSceneStream(int client) override;
    void deleteSceneStream(PStream*, int client) override;
    void setScene(PStream*) override {}
    void doneScene() override;
    KUtils::KeloSequenceData* getSequenceData(void* info) override;
    KUtils::KeloFrameData* getFrameData(void* info) override;
    KUtils::KeloImageData* getImageData() override;
    int getSequenceInfo(void* record) override;
    int getFrameInfo(void* record) override;

private:
    AdvancedPluginRenderer* renderer = nullptr;
};
