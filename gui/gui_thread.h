#pragma once

// Brings calls from any thread to the one that may touch widgets, in the order in which they come.

#include <kelo/gui.h>

#include <functional>
#include <mutex>
#include <thread>
#include <vector>

class MyQtMainFrame;

// For a program with a script interpreter.
struct InterpreterGuards {
    // Each runs an action, with the interpreter's lock or without it.
    using Guard = void (*)(const std::function<void()>& action);
    Guard locked = [](const std::function<void()>& action) { action(); };
    Guard unlocked = locked;
    // A call has been waiting for some time: perhaps the GUI thread runs a script instead of an event loop.
    void (*interruptScript)() = [] {};
};

class GuiThread {
public:
    GuiThread(GUIHandler& handler, InterpreterGuards guards) : handler(handler), guards(guards) {}

    bool start(); // on the GUI thread; false: there is no application with widgets
    bool isCurrent() const;
    void execute(ExecuteCallback&);
    void handleCalls(); // that have come for the GUI thread, on which this is called
    // For the GUI thread while it waits for the user: others may need the interpreter meanwhile.
    void waitForUser(const std::function<void()>& dialog) const { guards.unlocked(dialog); }

    // A loop is taken out by its own thread, or while that thread makes no call.
    void addLoop(MessageLoop*);
    void removeLoop(MessageLoop*);

private:
    struct MessageLoopEntry {
        std::thread::id thread;
        MessageLoop* loop;
        bool operator==(const MessageLoopEntry&) const = default;
    };

    void postAndWait(MyQtMainFrame&, ExecuteCallback&);
    void runOwnLoops();

    GUIHandler& handler;
    const InterpreterGuards guards;
    std::atomic<MyQtMainFrame*> mainFrame = nullptr; // lives as long as the process

    std::mutex mutex; // never held while a loop runs
    std::vector<MessageLoopEntry> registry;
};
