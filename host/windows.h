#pragma once

// The host's side of the GUI: the one handler that the core gets, and events for scripts without a loop.

#include <kelo/gui.h>

#include <memory>

class QtProgressWindow;

GUIHandler& getGuiHandler(); // runs nothing before the core has started

// From any thread, and any thread may let it go. Null before the core has started.
std::shared_ptr<QtProgressWindow> makeProgressWindow(void* parentWindow);

bool hasScreen(); // false: windows exist, but nobody sees them

// Handles the calling thread's events; when there are none, sleeps until one comes, at most that long.
void processEvents(double seconds);
