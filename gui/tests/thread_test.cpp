/*
 * Tests how calls reach the GUI thread: at once when made there, otherwise posted while the caller
 * waits and runs its own message loops. postCall uses such a loop to learn that a call has been
 * posted, so tests can decide what happens before it is handled. The remaining cases cover calls
 * that are dropped, the end of the event loop and a lock that has to be free during waits.
 */
#include "gui/tests/gui_test.h"

namespace {

struct Loop : MessageLoop {
    void run() override {
        runs++;
        action();
    }
    std::atomic<int> runs = 0;
    std::function<void()> action = [] {};
};

// Stays false if the handler gives the call up without running it.
bool isRun(GUIHandler& handler) {
    bool run = false;
    onGuiThread(handler, [&] { run = QThread::currentThread() == qApp->thread(); });
    return run;
}

// A call from another thread, which has been posted when this returns.
std::future<void> postCall(GUIHandler& handler, std::function<void()> action) {
    // Shared with the thread, which still uses the loop after this function has returned.
    const auto loop = std::make_shared<Loop>();
    auto call = std::async(std::launch::async, [&handler, action, loop] {
        handler.RegisterMessageLoop(loop.get());
        onGuiThread(handler, action);
        handler.UnregisterMessageLoop(loop.get());
    });
    while (loop->runs == 0) std::this_thread::yield();
    return call;
}

TEST(GuiThread, RunsCallsAtOnceOrInTheirOrder) {
    std::vector<int> order;
    auto first = postCall(gui(), [&] { order.push_back(1); });
    auto second = postCall(gui(), [&] { order.push_back(2); });
    // Calls made on the GUI thread don't queue behind the two posted ones, not even when nested,
    // so 0 comes first.
    onGuiThread(gui(), [&] { onGuiThread(gui(), [&] { order.push_back(0); }); });
    EXPECT_THAT(order, ElementsAre(0));
    handleEvents();
    EXPECT_THAT(order, ElementsAre(0, 1, 2));
}

TEST(GuiThread, AWaitingThreadRunsItsOwnLoops) {
    Loop own, twice, removed, foreign, added;
    gui().RegisterMessageLoop(&foreign);
    own.action = [&] { // a loop may do whatever its thread may
        // The call below makes this thread wait again, which runs this loop again; without the
        // check it would recurse.
        if (own.runs > 1) return;
        gui().RegisterMessageLoop(&added);
        EXPECT_TRUE(isRun(gui()));
        gui().UnregisterMessageLoop(&added);
    };
    onWorker([&] {
        // One loop is registered twice and unregistered once, so it must still run. The loop
        // registered by the GUI thread must not run in this thread's wait.
        for (Loop* loop : {&removed, &own, &twice, &twice}) gui().RegisterMessageLoop(loop);
        for (Loop* loop : {&removed, &twice, &added}) gui().UnregisterMessageLoop(loop);
        EXPECT_TRUE(isRun(gui()));
        for (Loop* loop : {&own, &twice}) gui().UnregisterMessageLoop(loop);
    });
    gui().UnregisterMessageLoop(&foreign);
    EXPECT_TRUE(own.runs > 0 && twice.runs > 0 && added.runs > 0);
    EXPECT_EQ(removed.runs + foreign.runs, 0);
}

TEST(GuiThread, NobodyWaitsForCallsThatWillNeverRun) {
    // Never deleted, and static so that lambdas without a capture can use it.
    static QtGuiHandler& handler = *new QtGuiHandler;
    EXPECT_FALSE(isRun(handler) || onWorker([] { return isRun(handler); })) << "not started";
    ASSERT_TRUE(handler.InitGuiThread(0));
    EXPECT_TRUE(onWorker([] { return isRun(handler); }));

    auto dropped = postCall(handler, [] { ADD_FAILURE(); });
    // Throws the posted call away before it is handled. Its caller must return all the same, or
    // get would block for good.
    QCoreApplication::removePostedEvents(nullptr, 27777);
    dropped.get();
}

TEST(GuiThreadDeathTest, TheEndOfTheEventLoopEndsTheWait) {
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // a process of its own: the end is for good
    const auto quitWhileOneWaits = [] {
        std::future<void> waiting;
        QObject::connect(qApp, &QCoreApplication::aboutToQuit, [] { std::fputs("quit", stderr); });
        QTimer::singleShot(0, [&] {
            // If the call ran in spite of the exit, the process would end with 1 instead of the
            // expected 0.
            waiting = postCall(gui(), [] { std::_Exit(1); });
            QCoreApplication::exit();
        });
        QApplication::exec();
        waiting.get();
        handleEvents();
        // A call made after the end must come back without running: isRun then gives false, which
        // is exit code 0.
        std::_Exit(std::async(std::launch::async, [] { return isRun(gui()); }).get());
    };
    EXPECT_EXIT(quitWhileOneWaits(), testing::ExitedWithCode(0), "quit");
}

TEST(GuiThread, HoldsTheInterpreterOnlyWhereNobodyIsWaitedFor) {
    // Recursive, so the owning thread could lock it again; isFree therefore tries from another
    // thread.
    static std::recursive_mutex interpreter;
    static QtGuiHandler& handler = *new QtGuiHandler({.locked =
                                                          [](const std::function<void()>& action) {
                                                              std::lock_guard lock(interpreter);
                                                              action();
                                                          },
                                                      .unlocked =
                                                          [](const std::function<void()>& action) {
                                                              interpreter.unlock();
                                                              action();
                                                              interpreter.lock();
                                                          }});
    handler.InitGuiThread(0);
    const auto isFree = [] {
        return std::async(std::launch::async,
                          [] { return std::unique_lock(interpreter, std::try_to_lock).owns_lock(); })
            .get();
    };
    onGuiThread(handler, [&] { EXPECT_FALSE(isFree()); });
    // The worker holds the lock when it calls. Inside the action it must be free, so it has been
    // released for the wait, and the GUI thread hasn't taken it.
    onWorker([&] {
        std::lock_guard lock(interpreter);
        onGuiThread(handler, [&] { EXPECT_TRUE(isFree()); });
    });
    // Set up first, because MessageBox doesn't return until the box is accepted. The lock has to
    // be free while the box is open.
    whenOpen<QDialog>([&](QDialog& box) {
        EXPECT_TRUE(isFree());
        box.accept();
    });
    handler.MessageBox(nullptr, "text", "caption", 0);
}

} // namespace
