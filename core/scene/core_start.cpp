/*
 * Keeps the GUIHandler that the host passes to keloInit, for the core to fetch until keloDone
 * forgets it.
 */
#include "core/scene/core_start.h"

#include <kelo/core.h>
#include <kelo/gui.h>

#include <atomic>

namespace KUtils {

namespace {

std::atomic<GUIHandler*> guiHandler = nullptr; // set by the host

} // namespace

GUIHandler* getGUIHandler() { return guiHandler; }

int keloInit(int, GUIHandler* handler) {
    // No handler, or a second call, counts as success and changes nothing.
    if (guiHandler || !handler) return 1;
    if (!handler->InitGuiThread(0)) return 0;
    guiHandler = handler;
    return 1;
}

void keloDone() { guiHandler = nullptr; }

} // namespace KUtils
