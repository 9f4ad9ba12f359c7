#pragma once

// The workstation's part of a render that servers share.

#include <kelo/core.h>

#include <QTemporaryDir>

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
    // A renderer has one client: a second one does nothing.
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
    const QTemporaryDir folder; // the scenes of several renderers have one name
    AdvancedPluginRenderer* renderer = nullptr;
};
