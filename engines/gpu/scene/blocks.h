#pragma once

// The blocks and tables by which kernels learn of the camera, the settings and the frame.

#include "engines/common/gpu_engine.h"
#include "engines/gpu/records.h"

namespace KUtils::gpu {

CameraBlock makeCameraBlock(KeloRenderer&, const RTBundleHeader&);

// A number in [0, 1) that changes the noise from frame to frame.
float getFrameRandom(int frame);

// The tables of the sampler and the noise, and the other arguments that never change.
Uploads packConstants();

} // namespace KUtils::gpu
