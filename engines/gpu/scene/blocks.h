#pragma once

// What kernels learn of the frame at every launch.

#include "engines/common/gpu_engine.h"
#include "engines/gpu/records.h"

namespace KUtils::gpu {

CameraBlock makeCameraBlock(KeloRenderer&, const RTBundleHeader&);

// In [0, 1): changes the noise from frame to frame.
float getFrameRandom(int frame);

// The tables of the sampler and the noise, and what else never changes.
Uploads packConstants();

} // namespace KUtils::gpu
