/*
 * Takes a workstation's scene into a temporary file, reads it, and replays its changes into the
 * renderer. The scene arrives through newSceneStream and setScene, which only fills received; the
 * first getSequenceData applies it, and getFrameData then sets the sizes of a frame. sceneApplied
 * keeps further sequences from replaying the changes until doneScene clears it. The renderer
 * pointer doubles as the sign that the server listens, so a failed start puts it back to null.
 */
#include "host/dr_server.h"

#include "host/dr_assets.h"
#include "host/dr_client.h"
#include "platform/environment.h"
#include "sdk/files/file_stream.h"
#include "sdk/files/folders.h"
#include "sdk/files/path_lists.h"
#include "sdk/files/paths.h"
#include "sdk/text/format.h"
#include "sdk/text/wide_text.h"

#include <cstring>
#include <iostream>

using namespace KUtils;

// The temporary folder heads the list even when KELO_ASSETS_PATH is not set.
static TrustedFolders findTrustedFolders() {
    const std::string paths = platform::getEnvironment("KELO_ASSETS_PATH").value_or("");
    TrustedFolders folders{wideToUtf8(getDRTempFolder())};
    for (std::string& folder : splitPaths(paths)) folders.push_back(std::move(folder));
    return folders;
}

XMLDRSlave::XMLDRSlave(PyObject* script, AdvancedPluginRenderer& wanted, int port)
    : script(holdReference(script)), progress(std::cout), trustedFolders(findTrustedFolders()) {
    if (getDRTempFolder().empty()) {
        problem = "cannot make a folder for received files in " + findWritableTempDir();
        return;
    }
    // Everything is ready before the server listens: a workstation may call at once.
    renderer = &wanted;
    // The frame buffer has to exist before initServer, as getSequenceData reads its window handle
    // without a test.
    kfb = newDefaultKeloKFB(&kfbCallback, 0);
    // On success renderer stays set; otherwise it returns to null, so isServing() is false and the
    // destructor skips doneServer.
    if (!initServer(&wanted, this, port, &progress).error()) return;
    renderer = nullptr;
    problem = "cannot listen on port " + std::to_string(port);
}

XMLDRSlave::~XMLDRSlave() {
    InterpreterUnlock unlock; // the end of the last scene calls the script
    // The server stops while the frame buffer still exists, since the sequence data holds its
    // window handle.
    if (renderer) doneServer();
    if (kfb) kfb->hide();
    deleteDefaultKeloKFB(kfb);
}

std::wstring XMLDRSlave::getSceneFilePath() { return getDRTempFolder() + L"/KeloXMLDRSlave_Scene.tmp"; }
std::wstring XMLDRSlave::getSceneDescriptionPath() {
    return getDRTempFolder() + L"/KeloXMLDRSlave_SceneDescription.xml";
}

PStream* XMLDRSlave::newSceneStream(int client) {
    // Only client 0 gets a stream, and deleteSceneStream ignores the same clients.
    if (client) return nullptr;
    debugPrintf("XMLDRSlave::newSceneStream - entering now...client=%d", client);
    const std::string name = wideToUtf8(getSceneFilePath());
    debugPrintf("[XMLDRSlave::newSceneStream] - %s\n", name.c_str());
    // Tries whether the file can be created; the temporary handle ends with this condition, before
    // the stream opens the same path.
    if (!FileHandle(fopenUtf8(name.c_str(), "wb"))) {
        debugPrintf("[XMLDRSlave::newSceneStream] - failed to create file stream\n");
        return nullptr;
    }
    auto stream = std::make_unique<PFileStream>();
    // setFile gives 0 on success. The caller then owns the stream and hands it back to
    // deleteSceneStream; on failure the unique_ptr deletes it.
    if (stream->setFile(name.c_str(), fileWrite, shareRead, openTruncated) == 0) return stream.release();
    debugPrintf("[XMLDRSlave::newSceneStream] failed to create file stream\n");
    return nullptr;
}

void XMLDRSlave::deleteSceneStream(PStream* stream, int client) {
    if (client) return;
    debugPrintf("[XMLDRSlave::deleteSceneStream]\n");
    delete stream;
}

void XMLDRSlave::setScene(PStream* stream) {
    if (!stream) return debugPrintf("[XMLDRSlave::setScene] - null stream...\n");
    // getSequenceData and getFrameData dereference these two records, so they are made before
    // either can be asked for.
    renderer->createSequenceData();
    renderer->createFrameData();
    const std::wstring path = getSceneFilePath();
    debugPrintf("[XMLDRSlave::setScene] - %s\n", wideToUtf8(path).c_str());
    // Closed before the load, which reads the very file that this stream wrote. The object itself
    // stays with the caller.
    stream->close();
    received = std::make_unique<XMLDRScene>(getSceneDescriptionPath(), renderer);
    if (received->LoadFromFile(path)) return;
    debugPrintf("[XMLDRSlave::setScene] - could not load file\n");
    throw std::runtime_error("The scene that was sent cannot be read");
}

KeloSequenceData* XMLDRSlave::getSequenceData(void* info) {
    debugPrintf("[XMLDRSlave::getSequenceData]\n");
    confineAssets(trustedFolders);
    int mode = 0;
    // info holds the five ints that getSequenceInfo announces; the mode is the second, 4 bytes in.
    // Zero means that the changes in received make up the scene.
    std::memcpy(&mode, static_cast<const int*>(info) + 1, sizeof mode);
    if (mode != 0) {
        // The engine asks for the scene itself. Its number leaves room for those of the workstation.
        constexpr InstanceID engineID = 1ull << 40;
        KeloPlugin* engine = getKeloPlugin(
            renderer->getScene()->newPlugin(RTEngineInterface::pluginType, "/RTEngine", engineID));
        if (!engine) throw std::runtime_error("There is no plug-in library for the progressive engine");
        applyRTEngineMode(engine, mode);
    } else if (!sceneApplied && received) {
        std::string lack;
        // All buffers are applied in their order before lack is looked at.
        for (const ChangeBuffer& buffer : received->changes)
            applySceneChanges(buffer, renderer->getScene(), trustedFolders, &lack, renderer);
        if (!lack.empty())
            throw std::runtime_error(lack); // its buckets would show less than those of other machines
        progress.InfoMsg("[XMLDRSlave::setScene] - successfully set DR scene\n");
    }
    // Set in both modes, so a later sequence of this scene keeps what is there. The changes are no
    // longer needed and are freed.
    sceneApplied = true;
    received = nullptr;

    SequenceData& sequence = *renderer->getHostSequenceData();
    sequence.animStart = 0;
    sequence.animEnd = 1;
    sequence.distributedRenderer = this;
    sequence.frameBufferWindow = kfb->getWindowHandle();
    sequence.progress = &progress;
    progress.SetDone(0);
    // An abort left from an earlier sequence would otherwise still be set for this one.
    progress.SetAbort(0);
    return &sequence;
}

int XMLDRSlave::getFrameInfo(void* record) { return record ? 0 : sizeof(DRFrameRecord); }

KeloFrameData* XMLDRSlave::getFrameData(void* info) {
    debugPrintf("[XMLDRSlave::getFrameData]\n");
    progress.SetDone(0);
    DRFrameRecord record;
    // Copied out as bytes, so info need not be aligned for the record.
    std::memcpy(&record, info, sizeof record);
    FrameData& frame = *renderer->getHostFrameData();
    FrameFields& f = frame;
    f.currentFrame = record.frame;
    // The window comes as left, width, top, height: 10, 200, 20, 100 is a region 200 wide and 100
    // high at x 10, y 20.
    f.rgn_left = record.window[0];
    f.rgn_width = record.window[1];
    f.rgn_top = record.window[2];
    f.rgn_height = record.window[3];
    f.imgWidth = record.sizes[0];
    f.imgHeight = record.sizes[1];
    f.bmp_width = record.sizes[2];
    f.bmp_height = record.sizes[3];
    f.r_left = record.sizes[4];
    f.r_width = record.sizes[5];
    f.r_top = record.sizes[6];
    f.r_height = record.sizes[7];
    renderer->frameHook(frame, *renderer->getHostSequenceData());
    return &frame;
}

KeloImageData* XMLDRSlave::getImageData() {
    debugPrintf("[XMLDRSlave::getImageData]\n");
    return &imageData;
}

void XMLDRSlave::callCleanup() {
    if (!script || !Py_IsInitialized()) return;
    InterpreterLock lock;
    // A missing cleanup sets a Python error, which printPythonError shows and clears; the
    // attribute found is a new reference, so it is released here.
    if (PyObject* cleanup = PyObject_GetAttrString(script.get(), "cleanup")) {
        callAndReport(cleanup);
        Py_DECREF(cleanup);
    } else {
        printPythonError();
    }
    PyGC_Collect();
}

void XMLDRSlave::doneScene() {
    debugPrintf("[XMLDRSlave::doneScene]\n");
    // The script cleans up first, while the renderer still holds the scene.
    callCleanup();
    const std::wstring scene = getSceneFilePath(), description = getSceneDescriptionPath();
    if (!deleteFile(scene)) debugPrintf("Failed to delete dr temp file \"%s\"", wideToUtf8(scene).c_str());
    if (!deleteFile(description))
        debugPrintf("Failed to delete xml scene file \"%s\"", wideToUtf8(description).c_str());
    renderer->cleanUp();
    confineAssets({});
    sceneApplied = false;
}
