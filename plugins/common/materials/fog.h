#pragma once

// Absorbing fog.

#include "sdk/types/value_functions.h"

#include <kelo/context.h>

namespace KUtils {

// Lengths count by this power: a positive bias makes thin parts denser, a negative one clearer.
inline float getFogLengthPower(float bias) { return bias > 0 ? 1 / (1 + bias) : 1 - bias; }

// By how much a stretch that begins at rayOrigin raises the length that counts. The power is taken of the
// whole way from spawnOrigin, where the ray came into the fog: cut-out leaves may divide that way into
// stretches.
inline float getFogLength(const KeloContext& ctx, float length, float power) {
    if (power == 1) return length;
    const float before = float((ctx.rayOrigin - ctx.spawnOrigin).length());
    return std::pow(before + length, power) - std::pow(before, power);
}

// Of the light that enters, a unit of length lets the colour pass, to the power of the density. The two stay
// apart: for coloured glass in a scene in metres, that share is less than a float can hold.
struct Fog {
    Color color;
    float density;

    Color getTransmittance(float length) const {
        const bool isClear = color == Color::white() || density == 0;
        return isClear ? Color::white() : pow_color(color, density * length);
    }
    // Of the colour that gets farthest, a unit of length lets getMost() pass, and any length
    // exp(-getExtinction() * length). The extinction is infinite where nothing passes.
    double getMost() const { return std::pow(double(color.maxComponentValue()), density); }
    float getExtinction() const { return -density * std::log(color.maxComponentValue()); }
};

} // namespace KUtils
