#pragma once

// Absorbing fog: of the light that enters, a unit of length lets the fog's colour pass.

#include "sdk/types/value_functions.h"

namespace KUtils {

// Lengths count by this power: a positive bias makes thin parts denser, a negative one clearer.
inline float getFogLengthPower(float bias) { return bias > 0 ? 1 / (1 + bias) : 1 - bias; }

inline Color getFogTransmittance(const Color& fog, float length, float lengthPower) {
    return fog == Color::white() ? fog : pow_color(fog, std::pow(length, lengthPower));
}

} // namespace KUtils
