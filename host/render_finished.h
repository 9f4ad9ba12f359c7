#pragma once

#include "host/interpreter.h"

#include <memory>
#include <vector>

// Whatever a render uses; the last owner of some of it.
using ThingsInUse = std::vector<std::shared_ptr<void>>;

// Has the callable called on the GUI thread, without arguments. What the render used goes there too: windows
// can end nowhere else, and a script's object may own the renderer, whose end waits for the thread that
// calls.
void postRenderFinished(PythonReference callable, ThingsInUse);
