#pragma once

// For engines that send the camera's rays themselves, and look for the first hits of many rays at once.

#include "kelo/renderer.h"

namespace KUtils {

// Where a sample lies on the image, in bitmap pixels, and on the lens; time is a fraction of the motion
// interval.
struct CameraSample {
    double x, y;
    double lensU = 0, lensV = 0;
    double time = 0;
};

// The frame's camera, moved to the time of the ray. False: there is no ray, the context stays as it is.
KELO_API bool setCameraRay(KeloContext&, KeloRenderer&, const CameraSample&);

// The query with which tracing the context would begin. An engine that has answered it may set it as the
// context's knownHit: tracing then does not ask the ray server again.
KELO_API void makeRayQuery(KeloContext&, RayQuery& out);

} // namespace KUtils
