#include "host/render_finished.h"

#include "platform/threads.h"

#include <QCoreApplication>
#include <QEvent>
#include <QThread>

#include <thread>

namespace {

const int renderFinishedEventType = QEvent::registerEventType();

class RenderFinishedEvent : public QEvent {
public:
    RenderFinishedEvent(PythonReference callable, ThingsInUse inUse)
        : QEvent(Type(renderFinishedEventType)), callable(std::move(callable)), inUse(std::move(inUse)) {}

    const PythonReference callable;
    const ThingsInUse inUse;
    std::shared_ptr<void> waiting = std::make_shared<char>(); // ends when the event has been handled
};

// This object belongs to the thread that loads the module, which is the GUI thread.
class RenderFinishedListener : public QObject {
public:
    bool event(QEvent* event) override {
        if (event->type() != renderFinishedEventType) return false;
        auto& finished = *static_cast<RenderFinishedEvent*>(event);
        finished.waiting = nullptr;
        if (finished.callable && InterpreterLock::isPossible()) {
            InterpreterLock lock;
            callAndReport(finished.callable.get());
        }
        return false;
    }
} listener;
const platform::Interruptible scriptThread;

// A script without an event loop handles its events between two of its own steps, as it does with signals.
int handleEventsOfScript(void*) {
    if (QThread::currentThread() == listener.thread() && QThread::currentThread()->loopLevel() == 0)
        QCoreApplication::sendPostedEvents(&listener, renderFinishedEventType);
    return 0;
}

} // namespace

std::weak_ptr<void> postRenderFinished(PythonReference callable, ThingsInUse inUse) {
    if (!callable && inUse.empty()) return {};
    auto* event = new RenderFinishedEvent(std::move(callable), std::move(inUse));
    const std::weak_ptr<void> posted = event->callable ? event->waiting : nullptr;
    QCoreApplication::postEvent(&listener, event);
    if (!InterpreterLock::isPossible()) return {};
    Py_AddPendingCall(handleEventsOfScript, nullptr);
    return posted;
}

// Python looks for pending calls when its thread gets the interpreter's lock back, and when a signal ends a
// wait. A signal that comes just before the wait does not, so there are several.
void wakeScript(const std::weak_ptr<void>& posted) {
    constexpr int attempts = 20;
    for (int i = 0; i < attempts && !posted.expired(); i++) {
        { InterpreterLock lock; }
        std::this_thread::sleep_for(std::chrono::milliseconds(1 + i));
        if (!posted.expired()) scriptThread.interrupt();
    }
}
