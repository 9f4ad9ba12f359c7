#pragma once

// A script's calls on a scene take turns with one another and with its render. Each begins and ends with the
// interpreter's lock held, and may let go of it in between.

#include "sdk/threads/thread_manager.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <thread>

// Who uses a scene. A manager shares it with its copies.
struct SceneUse {
    std::atomic<bool> rendering = false, cancelled = false;
    bool editable = false;                          // the render takes edits
    KUtils::ThreadManager* renderThreads = nullptr; // while it renders
    std::thread::id caller;                         // of the call that is under way

    // An interactive render takes edits between its own changes of the scene. Python may run meanwhile.
    std::unique_lock<std::recursive_mutex> lockEdits();
    std::recursive_mutex* editMutex = nullptr; // the renderer's
    std::atomic<int> waitingEdits = 0;
};

class SceneCall {
public:
    enum Kind {
        alone,  // no render may run
        edit,   // only an interactive one may
        beside, // leaves the scene alone: about frame buffers and callbacks
    };

    // Waits for other threads' calls and for a render that was cancelled. Throws when waiting cannot help.
    SceneCall(std::shared_ptr<SceneUse>, Kind);
    ~SceneCall() { use->caller = outer; }
    SceneCall(const SceneCall&) = delete;

private:
    const std::shared_ptr<SceneUse> use;
    std::thread::id outer;
};
