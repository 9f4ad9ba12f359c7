#pragma once

// How contexts get the rays of the camera.

#include <kelo/renderer.h>

namespace KUtils {

// Where a sample lies on the image, in bitmap pixels, and on the lens; time is a fraction of the motion
// interval.
struct CameraSample {
    double x, y;
    double lensU = 0, lensV = 0;
    double time = 0;
};

// The frame's camera, moved to the time of the ray. False: there is no ray, the context stays as it is.
bool setCameraRay(KeloContext&, KeloRenderer&, const CameraSample&);

} // namespace KUtils
