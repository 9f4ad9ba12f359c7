#pragma once

// The ways in which an image editor lays one colour on another.

#include "sdk/types/color.h"

namespace KUtils {

enum class BlendMode : int {
    normal,
    average,
    add,
    subtract,
    darken,
    multiply,
    colorBurn,
    linearBurn,
    lighten,
    screen,
    colorDodge,
    linearDodge,
    spotlight,
    spotlightBlend,
    overlay,
    softLight,
    hardLight,
    pinLight,
    hardMix,
    difference,
    exclusion,
    hue,
    saturation,
    color,
    value
};

Color blendLayer(const Color& layer, const Color& base, BlendMode); // black for an unknown mode

} // namespace KUtils
