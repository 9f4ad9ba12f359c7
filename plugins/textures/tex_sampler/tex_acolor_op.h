/*
 * Lists the ways to combine two colours and declares the functions that describe such a
 * combination, or one colour channel, as GPU text.
 */
#pragma once

#include "plugins/common/gpu/gpu_text.h"

// The numbers follow from the order, from 0 for takeA to 9 for takeDistance, so inserting one
// renumbers those after it.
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
// The descriptors of the texture's outputs.
int describeColorOperation(KUtils::GpuText&, int operation);
int describeColorChannel(KUtils::GpuText&, TextureOperation);
