#pragma once

#include "host/interpreter.h"

#include <memory>
#include <vector>

// Holds what a render uses until the render has finished. Some of it has no other owner by then.
using ThingsInUse = std::vector<std::shared_ptr<void>>;

// Has the callable called on the GUI thread, without arguments. What the render used goes there too: windows
// can end nowhere else, and a script's object may own the renderer, whose end waits for the thread that
// calls. The result lives until then.
std::weak_ptr<void> postRenderFinished(PythonReference callable, ThingsInUse);

// A script without an event loop gets the call between two of its steps, or while it waits for a lock.
void wakeScript(const std::weak_ptr<void>& posted);
