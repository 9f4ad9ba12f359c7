#pragma once

#include "plugins/common/gpu/gpu_text.h"

enum ColorOperation : int {
    takeA,
    takeB,
    takeProductOfBoth,
    takeSum,
    takeDifference,
    takePower,
    takeQuotient,
    takeMinimum,
    takeMaximum,
    takeDistance
};

int writeColorOpForGpu(KUtils::GpuText&);
// Of its outputs.
int describeColorOperation(KUtils::GpuText&, int operation);
int describeColorChannel(KUtils::GpuText&, TextureOperation);
