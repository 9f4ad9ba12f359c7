/*
 * Runs a preview render and copies its regions to a collector. init creates the frame buffer and
 * the redirect, prepareSequence hands them to the sequence, and renderOperation takes them down
 * afterwards. Renders under way are registered under a mutex, so that endAllRenders can abort them
 * and wait until none is left.
 */
#include "host/preview_renderer.h"

#include "host/interpreter.h"
#include "imageio/region/region_data.h"
#include "platform/events.h"

#include <mutex>
#include <set>

using namespace KUtils;

static std::mutex runningMutex;
// A multiset, because two renderers may share one progress callback and each must remove just its
// own entry.
static std::multiset<PreviewRenderProgressCallback*> running;
static bool isProcessEnding = false;

void PreviewKFBRedirectCallback::updateRegion(KLRegionData* region, int flag) {
    RedirectRegionDoneCallback::updateRegion(region, flag);
    int r[8] = {};
    region->getRegion(r);
    const int left = r[0], top = r[1], right = r[2], bottom = r[3], width = r[4];
    const std::vector<Color> colors = getRegionColors(*region, width, r[5]);
    // Else a script's collector gets a new state of the interpreter for each pixel.
    const InterpreterLock lock;
    // Pixels lie row by row: with a width of 4, index 6 is column 2 of row 1.
    for (size_t i = 0; i < colors.size(); i++)
        collector.setPixel(left + int(i) % width, top + int(i) / width, colors[i]);
    regionDone(left, top, right, bottom);
}

void PreviewKFBRedirectCallback::markRegion(const Color& color, int value, int left, int top, int right,
                                            int bottom) {
    RedirectRegionDoneCallback::markRegion(color, value, left, top, right, bottom);
    const InterpreterLock lock;
    for (int row = top; row < bottom; row++)
        for (int column = left; column < right; column++) collector.setPixel(column, row, color);
}

void PreviewKFBRedirectCallback::regionDone(int left, int top, int right, int bottom) {
    RedirectRegionDoneCallback::regionDone(left, top, right, bottom);
    collector.updateRect(left, top, right, bottom);
}

void PreviewRenderer::init(PreviewOutputCollector* collector, PreviewRenderProgressCallback* callback) {
    releaseOutput();
    if (!collector || !callback) return;
    progress = callback;
    kfb = newDefaultKeloKFB(&kfbCallback, 0);
    kfbRegions = kfb->getRegionDoneCallback(1);
    redirect = std::make_unique<PreviewKFBRedirectCallback>(kfbRegions, *collector);
    progress->SetDone(0);
    progress->SetAbort(0);
}

void PreviewRenderer::prepareSequence(KeloSequenceData& sequence) {
    sequence.progress = progress;
    sequence.regionDone = redirect.get();
}

void PreviewRenderer::render() {
    std::unique_lock lock(runningMutex);
    if (!kfb || isProcessEnding) return;
    // Checked and entered under one lock, so endAllRenders either sees this render or keeps it
    // from starting. Removal goes by iterator, since releaseOutput sets progress to null.
    const auto entry = running.insert(progress);
    lock.unlock();
    AdvancedPluginRenderer::render();
    lock.lock();
    running.erase(entry);
}

void PreviewRenderer::endAllRenders() {
    const auto abortAll = [] {
        std::lock_guard lock(runningMutex);
        isProcessEnding = true;
        for (PreviewRenderProgressCallback* progress : running) progress->SetAbort(1);
        return !running.empty();
    };
    // Render threads need the interpreter's lock to deliver pixels; waiting for them while holding
    // it would deadlock.
    const InterpreterUnlock unlock;
    while (abortAll()) platform::pumpEvents();
}

int PreviewRenderer::renderOperation() {
    const int result = AdvancedPluginRenderer::renderOperation();
    // Must come before releaseOutput, which forgets progress.
    progress->SetDone(1);
    releaseOutput();
    cleanUp();
    return result;
}

void PreviewRenderer::releaseOutput() {
    if (!kfb) return;
    kfb->hide();
    kfb->releaseRegionDoneCallback(kfbRegions);
    deleteDefaultKeloKFB(std::exchange(kfb, nullptr));
    redirect = nullptr;
    progress = nullptr;
}
