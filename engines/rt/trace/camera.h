#pragma once

#include "engines/common/gpu_engine.h"

#include <kelo/context.h>

namespace KUtils {

// The sample's ray, through the lens and from the eye that its bundle asks for. False: the camera has none.
bool setSampleRay(KeloContext&, const RTSample&);

} // namespace KUtils
