#pragma once

// What both the noise texture and its GPU text know of the pattern as a whole.

#include <kelo/plugin.h>

namespace KUtils {

// The noise texture's parameters as plain numbers. Where a texture varies a parameter, the middle of its
// bounds counts.
struct TypicalNoise {
    explicit TypicalNoise(const KeloParameterList&);
    float averageValue() const; // of the pattern

    int type;
    float size, phase, levels, low, high;
};

float getMeanAbsoluteNoise(); // of one octave

} // namespace KUtils
