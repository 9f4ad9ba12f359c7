/*
 * Answers the core's calls during a render that is shared with servers: it gives out the scene as
 * streams over a file, and the data of its renderer. The renderer is remembered only when
 * initClient accepted this client; while it is null there are no streams and no data. For each
 * render saveScene comes first, since the streams read the file it writes, and doneScene deletes
 * that file at the end.
 */
#include "host/dr_client.h"

#include "host/advanced_plugin_renderer.h"
#include "host/dr_assets.h"
#include "host/dr_scene.h"
#include "sdk/files/file_stream.h"
#include "sdk/files/folders.h"
#include "sdk/text/format.h"
#include "sdk/text/wide_text.h"

#include <cstddef>
#include <cstring>

using namespace KUtils;

XMLDRClient::XMLDRClient(AdvancedPluginRenderer& wanted, ProgressCallback* progress, int port)
    : folder(QString::fromStdWString(getDRTempFolder()) + "/client") {
    if (!initClient(&wanted, this, port, progress).error()) renderer = &wanted;
}

XMLDRClient::~XMLDRClient() {
    // A client that initClient refused must not do this, as the renderer may be registered for
    // another one.
    if (renderer) doneClient(renderer);
}

std::wstring XMLDRClient::getSceneFilePath() {
    return folder.path().toStdWString() + L"/KeloXMLDRClient_Scene.tmp";
}

void XMLDRClient::saveScene(const std::vector<std::string>& xmlFiles) {
    if (!renderer) return;
    std::vector<std::wstring> files;
    for (const std::string& file : xmlFiles) files.push_back(narrowToWide(file));
    renderer->createSequenceData(); // servers begin with the settings of this render, not of the one before
    if (!XMLDRScene(std::move(files), renderer).saveToFile(getSceneFilePath()))
        debugPrintf("[XMLDRClient::newSceneStream] - failed to serialize and save dr file\n");
}

// Each call opens the file anew, with shared reading, so that several servers can read at their
// own pace. The caller holds the stream until it hands it to deleteSceneStream. Client 0 gets
// none, and deleteSceneStream passes over it in the same way.
PStream* XMLDRClient::newSceneStream(int client) {
    if (!client || !renderer) return nullptr;
    const std::string name = wideToUtf8(getSceneFilePath());
    debugPrintf("[XMLDRClient::newSceneStream] - using %s\n", name.c_str());
    auto stream = std::make_unique<PFileStream>();
    if (stream->setFile(name.c_str(), fileRead, shareRead, openExisting) == 0) return stream.release();
    debugPrintf("[XMLDRClient::newSceneStream] failed to set name for file stream\n");
    return nullptr;
}

void XMLDRClient::deleteSceneStream(PStream* stream, int client) {
    if (!client) return;
    debugPrintf("[XMLDRClient::deleteSceneStream] - deleting stream\n");
    delete stream;
}

void XMLDRClient::doneScene() {
    if (renderer && !deleteFile(getSceneFilePath()))
        debugPrintf("[XMLDRClient::deleteSceneStream] failed to delete scene file\n");
}

KeloSequenceData* XMLDRClient::getSequenceData(void*) {
    debugPrintf("[XMLDRClient::getSequenceData]\n");
    return renderer ? renderer->getHostSequenceData() : nullptr;
}

KeloFrameData* XMLDRClient::getFrameData(void*) {
    debugPrintf("[XMLDRClient::getFrameData]\n");
    return renderer ? renderer->getHostFrameData() : nullptr;
}

KeloImageData* XMLDRClient::getImageData() {
    debugPrintf("[XMLDRClient::getImageData]\n");
    return renderer ? renderer->getImageData() : nullptr;
}

// With a null record the answer is the number of bytes needed, otherwise the record is filled and
// the answer is 1. It holds five ints: a 1, the running mode and three zeros.
int XMLDRClient::getSequenceInfo(void* record) {
    const int info[5] = {1, renderer ? renderer->getRunningMode() : 0};
    if (!record) return sizeof info;
    std::memcpy(record, info, sizeof info);
    return 1;
}

// Asked with null it tells the size, as getSequenceInfo does: 13 fields, 52 bytes at four bytes
// each. Without a frame the record is filled with zeros and the result is 0.
int XMLDRClient::getFrameInfo(void* record) {
    if (!record) return sizeof(DRFrameRecord);
    const FrameData* frame = renderer ? renderer->getHostFrameData() : nullptr;
    DRFrameRecord info{};
    if (frame) {
        const FrameFields& f = *frame;
        info = {
            f.currentFrame,
            {f.rgn_left, f.rgn_width, f.rgn_top, f.rgn_height},
            {f.imgWidth, f.imgHeight, f.bmp_width, f.bmp_height, f.r_left, f.r_width, f.r_top, f.r_height}};
    }
    // Copied as bytes, since nothing is known about the alignment of record.
    std::memcpy(record, &info, sizeof info);
    return frame != nullptr;
}
