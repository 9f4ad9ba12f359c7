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

// What tracing the context asks the ray server first. Answered, it can be the context's knownHit.
KELO_API void makeRayQuery(KeloContext&, RayQuery& out);

} // namespace KUtils
