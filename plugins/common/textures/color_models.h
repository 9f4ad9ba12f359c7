#pragma once

// Colours by hue, in degrees from red over green to blue, and two measures of how strong and how bright.

#include "sdk/types/color.h"

namespace KUtils {

struct HSL {
    float hue, saturation, lightness;
};
struct HSV {
    float hue, saturation, value;
};

float getHue(const Color&); // 0 to 360; 0 for grey
HSL toHSL(const Color&);
HSV toHSV(const Color&);

// A hue may lie a little outside the circle; far outside, it is not brought back.
Color toRGB(const HSL&);
Color toRGB(const HSV&);

} // namespace KUtils
