#include "host/windows.h"

#include "gui/progress_window.h"
#include "gui/qt_gui_handler.h"
#include "host/interpreter.h"
#include "platform/events.h"
#include "platform/threads.h"

#include <QEventLoop>
#include <QGuiApplication>
#include <QThread>
#include <QTimer>

namespace {

const platform::Interruptible scriptThread; // the one that loads the module

void runLocked(const std::function<void()>& action) {
    std::optional<InterpreterLock> lock;
    if (Py_IsInitialized()) lock.emplace();
    action();
}

void runUnlocked(const std::function<void()>& action) {
    InterpreterUnlock unlock;
    action();
}

void interruptScript();

QtGuiHandler& getHandler() {
    // Never deleted: windows may live longer than static objects, and need their handler.
    static auto& handler = *new QtGuiHandler({runLocked, runUnlocked, interruptScript});
    return handler;
}

// A script without an event loop takes up the calls between two of its steps, or while it waits for a lock.
// Python looks for them when its thread gets the interpreter's lock back.
void interruptScript() {
    if (!InterpreterLock::isPossible()) return;
    const auto handleCalls = [](void*) {
        if (QThread::currentThread()->loopLevel() == 0) getHandler().handleCalls();
        return 0;
    };
    Py_AddPendingCall(handleCalls, nullptr);
    { InterpreterLock lock; }
    scriptThread.interrupt();
}

void deleteOnItsThread(QtProgressWindow* window) {
    if (window->thread() == QThread::currentThread())
        delete window;
    else
        window->deleteLater();
}

void handleEvents(QEventLoop::ProcessEventsFlags flags) {
    QCoreApplication::processEvents(flags);
    // Outside an event loop nothing else deletes the widgets of windows that have gone.
    if (QThread::currentThread()->loopLevel() == 0)
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

// A thread that waits for a render handles its events meanwhile: the render may need the GUI thread.
const bool pumpsEvents = (platform::setEventPump([] { handleEvents(QEventLoop::AllEvents); }), true);

} // namespace

GUIHandler& getGuiHandler() { return getHandler(); }

std::shared_ptr<QtProgressWindow> makeProgressWindow(void* parentWindow) {
    std::shared_ptr<QtProgressWindow> window;
    MN_GUI::onGuiThread(getGuiHandler(), [&] {
        QWidget* parent = QWidget::find(reinterpret_cast<WId>(parentWindow));
        window.reset(new QtProgressWindow("Kelo progress window", 0, 1, parent,
                                          Qt::Dialog | Qt::WindowTitleHint | Qt::WindowSystemMenuHint |
                                              Qt::WindowMinMaxButtonsHint | Qt::WindowCloseButtonHint),
                     deleteOnItsThread);
    });
    return window;
}

bool hasScreen() {
    const QString platform = QGuiApplication::platformName();
    return !platform.isEmpty() && platform != "offscreen" && platform != "minimal";
}

void processEvents(double seconds) {
    if (!QCoreApplication::instance()) return;
    InterpreterUnlock unlock;
    QTimer limit;
    limit.start(seconds > 0 ? int(std::min(seconds * 1000, double(INT32_MAX))) : 0);
    handleEvents(QEventLoop::WaitForMoreEvents);
}
