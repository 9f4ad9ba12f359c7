#pragma once

// What both the noise texture and its GPU text know of the pattern as a whole.

#include <kelo/plugin.h>

namespace KUtils {

// The texture's parameters, those that may vary at the middle of their bounds.
struct TypicalNoise {
    explicit TypicalNoise(const KeloParameterList&);
    float averageValue() const; // of the pattern

    int type;
    float size, phase, levels, low, high;
};

float getMeanAbsoluteNoise(); // of one octave

} // namespace KUtils
