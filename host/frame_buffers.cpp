/*
 * Makes, shows and ends the visible and the redirected frame buffer, each with its own callback
 * object. Both are created and destroyed together, so visible.buffer alone tells whether there are
 * any.
 */
#include "host/frame_buffers.h"

#include "host/windows.h"

#include <kelo/renderer.h>

#include <QFileInfo>
#include <QWidget>

using namespace KUtils;

void FrameBuffers::One::create(void* parentWindow, int index) {
    callback = std::make_unique<MyKFBCallback>();
    callback->setParentWindow(parentWindow);
    buffer = newDefaultKeloKFB(callback.get(), index);
    regions = buffer->getRegionDoneCallback(1);
}

void FrameBuffers::One::destroy() {
    // The regions go back while their buffer exists, and the callback goes last, because the
    // buffer was made with a pointer to it. The reset also nulls the pointers, so a second
    // FrameBuffers::destroy does nothing.
    buffer->releaseRegionDoneCallback(regions);
    deleteDefaultKeloKFB(buffer);
    *this = {};
}

void FrameBuffers::create(void* parentWindow) {
    visible.create(parentWindow, 0);
    redirected.create(nullptr, 1);
}

void FrameBuffers::destroy() {
    if (!visible.buffer) return;
    visible.buffer->hide();
    visible.destroy();
    redirected.destroy();
}

void FrameBuffers::show(bool show, const std::string& scene) {
    if (!visible.buffer) return;
    visible.buffer->show(show);
    void* handle = visible.buffer->getWindowHandle();
    if (!show || !handle) return;
    MN_GUI::onGuiThread(getGuiHandler(), [&] {
        QWidget* window = QWidget::find(WId(handle));
        if (!window) return;
        // Only the part after the last separator is kept, so names do not pile up: "old - Buffer"
        // becomes "new - Buffer".
        const QString separator = " - ", title = window->windowTitle().section(separator, -1);
        const QString name = QFileInfo(QString::fromStdString(scene)).fileName();
        window->setWindowTitle(name.isEmpty() ? title : name + separator + title);
        if (window->isMinimized()) window->showNormal();
        window->activateWindow();
        window->raise();
    });
}

void FrameBuffers::setProgressCallback(ProgressCallback* progress) {
    if (visible.callback) visible.callback->setProgressCallback(progress);
}

std::optional<MN_GUI::Rect> FrameBuffers::getDrawnRegion() const {
    int left, top, right, bottom;
    if (!visible.buffer || !visible.buffer->getRegion(left, top, right, bottom)) return {};
    // Edges become sizes: 10, 20, 110, 70 gives 100 x 50 at 10, 20.
    return MN_GUI::Rect{left, top, right - left, bottom - top};
}
