#pragma once

// What the generated bindings are compiled against.

#include "host/basic_renderer.h"

void startRender(BasicKeloRenderer&);
