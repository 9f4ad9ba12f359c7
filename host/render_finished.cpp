#include "host/render_finished.h"

#include <QCoreApplication>
#include <QEvent>
#include <QThread>

namespace {

const int renderFinishedEventType = QEvent::registerEventType();

class RenderFinishedEvent : public QEvent {
public:
    RenderFinishedEvent(PythonReference callable, ThingsInUse inUse)
        : QEvent(Type(renderFinishedEventType)), callable(std::move(callable)), inUse(std::move(inUse)) {}

    const PythonReference callable;
    const ThingsInUse inUse;
};

// Belongs to the thread that loads the module, which is the GUI's.
class RenderFinishedListener : public QObject {
public:
    bool event(QEvent* event) override {
        if (event->type() != renderFinishedEventType) return false;
        if (const auto& callable = static_cast<RenderFinishedEvent*>(event)->callable) {
            InterpreterLock lock;
            callAndReport(callable.get());
        }
        return false;
    }
} listener;

// A script without an event loop handles its events between two of its own steps, as it does with signals.
int handleEventsOfScript(void*) {
    if (QThread::currentThread() == listener.thread() && QThread::currentThread()->loopLevel() == 0)
        QCoreApplication::sendPostedEvents(&listener, renderFinishedEventType);
    return 0;
}

} // namespace

void postRenderFinished(PythonReference callable, ThingsInUse inUse) {
    if (!callable && inUse.empty()) return;
    QCoreApplication::postEvent(&listener, new RenderFinishedEvent(std::move(callable), std::move(inUse)));
    if (Py_IsInitialized()) Py_AddPendingCall(handleEventsOfScript, nullptr);
}
