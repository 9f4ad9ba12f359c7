#pragma once

#include <cmath>

// When light arrives through a shutter that needs time to open and close: x in [0, 1], moved towards the
// middle. Efficiency 1 opens at once, 0.5 and below never stands still.
inline float sqrtEaseCurve(float x, float efficiency) {
    if (efficiency >= 0.999999f) return x;
    const float eased = x < 0.5f ? std::sqrt(x * 0.5f) : 1 - std::sqrt((1 - x) * 0.5f);
    return efficiency <= 0.5f ? eased : x + 2 * (1 - efficiency) * (eased - x);
}
