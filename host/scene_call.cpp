/*
 * Makes a script's calls on one scene take turns. The constructor loops until no render and no
 * other call stands in the way, then enters its thread as the caller; the destructor puts the
 * former caller back. The caller field has no lock of its own: it is read and written while the
 * interpreter's lock is held.
 */
#include "host/scene_call.h"

#include "host/interpreter.h"
#include "platform/events.h"

#include <stdexcept>
#include <utility>

SceneCall::SceneCall(std::shared_ptr<SceneUse> shared, Kind kind) : use(std::move(shared)) {
    const std::thread::id self = std::this_thread::get_id(), nobody;
    while (true) {
        const bool rendering = use->rendering;
        const bool isInTheWay = rendering && (kind == alone || (kind == edit && !use->editable));
        if (!isInTheWay && (use->caller == nobody || (use->caller == self && kind == beside))) break;
        const bool isCallback = rendering && use->renderThreads->getThreadIndex() >= 0;
        if (isInTheWay && (!use->cancelled || isCallback))
            throw std::runtime_error(
                "the scene is being rendered: wait for the end of the render, or cancel it");
        // Waiting here would never end: the call that is under way can finish only after this one
        // has returned.
        if (use->caller == self || isCallback)
            throw std::runtime_error("the renderer is busy with the call that this callback belongs to");
        InterpreterUnlock unlock;
        platform::pumpEvents();
    }
    outer = std::exchange(use->caller, self);
}

std::unique_lock<std::recursive_mutex> SceneUse::lockEdits() {
    if (!editMutex) return {};
    // Tried at once first, so that an edit nobody contends for keeps the interpreter's lock
    // throughout.
    std::unique_lock lock(*editMutex, std::try_to_lock);
    if (lock) return lock;
    waitingEdits++;
    {
        InterpreterUnlock unlock;
        while (!lock.try_lock()) platform::pumpEvents();
    }
    waitingEdits--;
    return lock;
}
