#pragma once

#include "kelo/sequence.h"

#include <algorithm>
#include <climits>
#include <cmath>

namespace KUtils {

// The number in the name of a frame's file.
inline int getFileNumber(const SequenceDataOutputOptions& output, int frame) {
    if (!output.renumberOn) return frame;
    const float number =
        output.renumberStart + (float(frame) - output.renumberFirstFrame) * output.renumberStep;
    return int(std::clamp<double>(std::floor(number + 0.5f), INT_MIN, INT_MAX));
}

} // namespace KUtils
