/*
 * Hands a callback from the calling thread to the thread that runs Qt, and blocks the caller until
 * it has run there or can no longer run. On the GUI thread execute() runs it directly; elsewhere
 * postAndWait() posts an event to a hidden window, whose event() runs the callback. Caller and
 * event share a PostedCallState, which settles who may still touch the callback. Until start() has
 * succeeded, execute() does nothing.
 */
#include "gui/gui_thread.h"

#include <QApplication>
#include <QDialog>
#include <QEvent>

#include <algorithm>
#include <condition_variable>
#include <memory>

namespace {

QEvent::Type executeCallbackEventType() {
    // The number is only a wish: Qt hands out another if it is taken, so code must compare with
    // this result. The static registers it once.
    static const auto type = QEvent::Type(QEvent::registerEventType(27777));
    return type;
}

// What a caller and its event share, since either may go first.
class PostedCallState {
public:
    // The GUI thread takes the call up, or somebody gives it up: only the first of them succeeds.
    bool claim() { return !claimed.exchange(true); }

    void finish() {
        std::lock_guard lock(mutex);
        finished = true;
        changed.notify_one();
    }

    bool waitBriefly() {
        std::unique_lock lock(mutex);
        return changed.wait_for(lock, std::chrono::milliseconds(1), [&] { return finished; });
    }

private:
    std::atomic<bool> claimed = false;
    std::mutex mutex;
    std::condition_variable changed;
    bool finished = false;
};

// Holds a mere reference to the callback, which belongs to the caller: nothing may use it without
// a successful claim().
class ExecuteCallbackEvent : public QEvent {
public:
    ExecuteCallbackEvent(ExecuteCallback& callback, std::shared_ptr<PostedCallState> state)
        : QEvent(executeCallbackEventType()), callback(callback), state(std::move(state)) {}

    // Qt may drop an event instead of delivering it.
    ~ExecuteCallbackEvent() override {
        // After run() the claim fails and this does nothing. For a dropped event it succeeds, and
        // finish() releases the caller, who would otherwise wait for ever.
        if (state->claim()) state->finish();
    }

    void run(GUIHandler& handler) {
        if (!state->claim()) return;
        callback.execute(&handler);
        state->finish();
    }

private:
    ExecuteCallback& callback;
    const std::shared_ptr<PostedCallState> state;
};

class QtMessageLoop : public MessageLoop {
public:
    void run() override { QCoreApplication::sendPostedEvents(); }
};

} // namespace

// Receives the calls for the GUI thread. This window is never shown.
class MyQtMainFrame : public QDialog {
public:
    explicit MyQtMainFrame(GUIHandler& handler) : handler(handler) {
        const auto close = [this] { closing = true; };
        connect(qApp, &QCoreApplication::aboutToQuit, this, close);
        connect(qApp, &QObject::destroyed, this, close);
    }

    bool event(QEvent* event) override {
        if (event->type() != executeCallbackEventType()) return QDialog::event(event);
        static_cast<ExecuteCallbackEvent*>(event)->run(handler);
        return true;
    }

    const std::thread::id guiThreadId = std::this_thread::get_id();
    std::atomic<bool> closing = false; // the application ends: no event is delivered any more

private:
    GUIHandler& handler;
};

bool GuiThread::start() {
    static QtMessageLoop loop;
    std::lock_guard lock(mutex);
    if (mainFrame) return true;
    if (!qobject_cast<QApplication*>(QCoreApplication::instance())) return false;
    mainFrame = new MyQtMainFrame(handler);
    registry.push_back({std::this_thread::get_id(), &loop});
    return true;
}

bool GuiThread::isCurrent() const {
    const MyQtMainFrame* frame = mainFrame;
    return frame && frame->guiThreadId == std::this_thread::get_id();
}

void GuiThread::execute(ExecuteCallback& callback) {
    if (!mainFrame) return;
    // The waiting caller gives up the interpreter's lock, since the callback may need it on the
    // GUI thread.
    if (!isCurrent())
        guards.unlocked([&] { postAndWait(*mainFrame, callback); });
    else if (QCoreApplication::instance())
        guards.locked([&] { callback.execute(&handler); });
}

void GuiThread::postAndWait(MyQtMainFrame& frame, ExecuteCallback& callback) {
    if (frame.closing) return;
    const auto state = std::make_shared<PostedCallState>();
    QCoreApplication::postEvent(&frame, new ExecuteCallbackEvent(callback, state));
    constexpr int patience = 20;
    int rounds = 0;
    do {
        runOwnLoops();
        // Giving up needs the claim: if the GUI thread has already taken the call up, it is using
        // the callback, and the caller must stay until finish().
        if (frame.closing && state->claim()) return;
        // A round waits up to 1 ms, so this comes at rounds 20, 40 and so on, about every 20 ms if
        // the loops have little to do.
        if (++rounds % patience == 0) guards.interruptScript();
    } while (!state->waitBriefly());
}

void GuiThread::handleCalls() {
    // Delivers the calls alone; other posted events stay in the queue.
    if (isCurrent()) QCoreApplication::sendPostedEvents(mainFrame, executeCallbackEventType());
}

// Runs the calling thread's message loops, the newest first. A loop may make calls, and add or remove loops.
void GuiThread::runOwnLoops() {
    std::unique_lock lock(mutex);
    // A copy, since loops run without the lock and may change the registry. Hence each entry is
    // looked up again before its loop runs.
    const std::vector<MessageLoopEntry> entries(registry.rbegin(), registry.rend());
    for (const MessageLoopEntry& entry : entries) {
        if (entry.thread != std::this_thread::get_id()) continue;
        if (std::ranges::find(registry, entry) == registry.end()) continue;
        lock.unlock();
        entry.loop->run();
        lock.lock();
    }
}

void GuiThread::addLoop(MessageLoop* loop) {
    std::lock_guard lock(mutex);
    if (loop) registry.push_back({std::this_thread::get_id(), loop});
}

void GuiThread::removeLoop(MessageLoop* loop) {
    std::lock_guard lock(mutex);
    const auto entry = std::ranges::find(registry.rbegin(), registry.rend(), loop, &MessageLoopEntry::loop);
    if (entry == registry.rend()) return;
    *entry = registry.back();
    registry.pop_back();
}
