/*
 * Answers a frame buffer's requests for saving, stored settings, stamp texts and a stop of the
 * render. Settings go through HostSettings, one group for the stamp and one for the history, and
 * both directions use the same keys. The stamp methods share one table, whose index is the
 * variable's number. The progress callback is shared between threads and is touched only under
 * progressMutex.
 */
#include "host/frame_buffer_callback.h"

#include "host/channel_files.h"
#include "host/settings.h"
#include "platform/environment.h"
#include "sdk/system/system.h"
#include "sdk/text/format.h"
#include "sdk/threads/thread_manager.h"

#include <QDateTime>
#include <QDir>

using namespace KUtils;

namespace {

// Equals the size of evalStampVariable's buffer. That parameter is really a pointer, so sizeof
// could not give it.
constexpr int stampSize = 128;

struct StampVariable {
    const char *name, *description;
    void (*fill)(char* buffer);
};

void fillWithTime(char* buffer, const char* pattern) {
    copyString(buffer, QDateTime::currentDateTime().toString(pattern).toLatin1().constData(), stampSize);
}

// A new row is counted and served without other changes. The fill functions are plain pointers, so
// their lambdas cannot capture anything.
const StampVariable stampVariables[] = {
    {"numProcessors", "How many processors your machine has available",
     [](char* buffer) { safeSprintf(buffer, stampSize, "%d", getDefaultNumThreads()); }},
    {"amountVirtualRAM", "Size of virtual RAM",
     [](char* buffer) { safeSprintf(buffer, stampSize, "%d MB", getTotalVirtualMemoryMB()); }},
    {"amountPhysicalRAM", "Size of physical RAM",
     [](char* buffer) { safeSprintf(buffer, stampSize, "%d MB", getTotalPhysicalMemoryMB()); }},
    {"osDesc", "Operating system description",
     [](char* buffer) { safeSprintf(buffer, stampSize, "%s", getOSVersionString()); }},
    {"date", "Current date", [](char* buffer) { fillWithTime(buffer, "d MMM yyyy"); }},
    {"time", "Current time", [](char* buffer) { fillWithTime(buffer, "hh:mm"); }},
};

// 0 off, 1 on, 2 the user's choice
uint32_t getMode(const char* variable) {
    // Only the first character counts: "10" gives 1, while an unset variable or other text gives
    // 0.
    const std::string value = platform::getEnvironment(variable).value_or("");
    return value.starts_with('1') ? 1 : value.starts_with('2') ? 2 : 0;
}

PixelBufferInterface* getPixels(KeloKFB* frameBuffer) {
    return queryInterface<PixelBufferInterface>(frameBuffer);
}

} // namespace

void MyKFBCallback::setProgressCallback(ProgressCallback* callback) {
    // Waits for an abortRender that is under way, so once null is set the old callback is no
    // longer used and may be destroyed.
    std::lock_guard lock(progressMutex);
    progressCallback = callback;
}

void MyKFBCallback::abortRender() {
    // Held during SetAbort, which therefore must not call setProgressCallback: the mutex is not
    // recursive.
    std::lock_guard lock(progressMutex);
    if (progressCallback) progressCallback->SetAbort(1);
}

int MyKFBCallback::regionHasChanged(KeloKFB*) {
    if (regionAction) regionAction();
    return 0;
}

void MyKFBCallback::run() { QCoreApplication::sendPostedEvents(); }

void MyKFBCallback::passApplicationName(KeloKFB* target) {
    if (target) target->setApplicationName(QCoreApplication::applicationName().toLatin1().constData());
}

// --- saving

void MyKFBCallback::saveAs(KeloKFB* frameBuffer, const std::function<ErrorCode(const std::wstring&)>& save) {
    // The frame buffer and this object may go while the user is choosing a name. The weak pointer
    // is a local, so it can still tell, and nothing of either is touched if it has expired.
    const std::weak_ptr<bool> stillThere = alive;
    const std::wstring name = askSaveFileName(frameBuffer);
    if (name.empty() || !frameBuffer || stillThere.expired()) return;
    // The save functions run only past the tests above, so they use frameBuffer without testing
    // it.
    if (const ErrorCode error = save(name); error.error()) showSaveError(frameBuffer, name, error);
}

void MyKFBCallback::saveImage(KeloKFB* frameBuffer) {
    saveAs(frameBuffer, [&](const std::wstring& name) {
        const bool dropEmptyAlpha = name.find(L".png") != std::wstring::npos;
        return saveChannel(frameBuffer->getCurrentChannel(), getPixels(frameBuffer), name, dropEmptyAlpha);
    });
}

void MyKFBCallback::saveAll(KeloKFB* frameBuffer) {
    saveAs(frameBuffer,
           [&](const std::wstring& name) { return saveAllChannels(getPixels(frameBuffer), name); });
}

// --- settings

void MyKFBCallback::loadStampSettings(StampSettings* record) {
    // The record gets only a pointer, so the bytes must outlive this call. They hold until the
    // next call on the same thread.
    static thread_local QByteArray text;
    HostSettings settings("FrameStamp");
    record->enabled = settings.value("enabled", 0).toInt();
    text =
        settings.value("text", "Render time: %rendertime | Kelo version: %kelocore | ").toString().toUtf8();
    // With an empty stored text the record keeps the pointer it came with.
    if (!text.isEmpty()) record->text = text.constData();
    record->horizAlign = settings.value("horizAlign", 0).toInt();
    record->vertAlign = settings.value("vertAlign", 0).toInt();
}

void MyKFBCallback::saveStampSettings(const StampSettings* record) {
    HostSettings settings("FrameStamp");
    settings.setValue("enabled", record->enabled);
    // QString reads char text as UTF-8, which is how loadStampSettings hands it out.
    settings.setValue("text", QString(record->text));
    settings.setValue("horizAlign", record->horizAlign);
    settings.setValue("vertAlign", record->vertAlign);
}

void MyKFBCallback::loadHistorySettings(HistorySettings* record) {
    HostSettings settings("RenderHistory");
    record->enabled = settings.value("enabled", 1).toInt();
    record->maxDiskSize = settings.value("maxDiskSize", 3072).toInt();
    record->maxImages = settings.value("maxImages", 5).toInt();
    const QByteArray path = settings.value("path", QDir::homePath()).toString().toUtf8();
    // The path is an array inside the record, so it is copied and needs no storage here; clearing
    // it first leaves no old characters behind the new end.
    std::fill(std::begin(record->path), std::end(record->path), '\0');
    copyString(record->path, path.constData(), sizeof record->path);
}

void MyKFBCallback::saveHistorySettings(const HistorySettings* record) {
    HostSettings settings("RenderHistory");
    settings.setValue("enabled", record->enabled);
    settings.setValue("maxDiskSize", record->maxDiskSize);
    settings.setValue("maxImages", record->maxImages);
    settings.setValue("path", QString(record->path));
}

KFBOptions* MyKFBCallback::getKFBOptions(KFBOptions* options) {
    constexpr uint32_t always = 1u << 1 | 1u << 2 | 1u << 3 | 1u << 9;
    constexpr uint32_t ours = 0x3ff;
    // Bits 0 to 9 are set anew and the caller's higher bits stay. Each mode is at most 2 and fits
    // its two bits: LUT 2 gives 0x20, pixel aspect 1 gives 0x40, and with the fixed 0x20e that
    // makes 0x26e before the host action's flag.
    options->flags = (options->flags & ~ours) | always | getMode("KELO_KFB_LUT") << 4 |
                     getMode("KELO_KFB_PIXEL_ASPECT") << 6 | (hostAction ? KFBOptions::hasHostAction : 0);
    options->sRGBMode = int(getMode("KELO_KFB_SRGB"));
    return options;
}

// --- stamp

int MyKFBCallback::getNumStampVariables() { return std::size(stampVariables); }

void MyKFBCallback::getStampVariable(int i, StampVariableInfo* record) {
    // A number out of range leaves the record as it was.
    if (i < 0 || i >= getNumStampVariables()) return;
    *record = {};
    copyString(record->name, stampVariables[i].name, sizeof record->name);
    copyString(record->description, stampVariables[i].description, sizeof record->description);
}

int MyKFBCallback::evalStampVariable(int i, char buffer[128]) {
    // Out of range, the result is the count of variables and not a length, and the buffer is not
    // written.
    if (i < 0 || i >= getNumStampVariables()) return getNumStampVariables();
    std::fill_n(buffer, stampSize, '\0');
    stampVariables[i].fill(buffer);
    // The length leaves out the closing zero: "09:05" gives 5.
    return int(std::strlen(buffer));
}
