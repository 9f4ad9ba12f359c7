#pragma once

// What several nodes do with colours.

#include "plugins/common/textures/inputs.h"

namespace KUtils {

inline Vector toVector(const AColor& c) { return {c.color.r, c.color.g, c.color.b}; }
inline AColor toColor(const Vector& v) { return {v.x, v.y, v.z, 1}; }
inline AColor opaque(const AColor& c) { return AColor(c.color); }
// Colours that nodes calculate with are opaque, but for the holes of pictures.
inline float getCover(const ColorInput& input, const AColor& c) {
    return input.alphaKind() == AlphaKind::unknown ? 1 : c.alpha;
}

// Converts both ends of a range. These are the bounds of the result if the function only rises.
template<class From, class Convert> auto convertEnds(const Range<From>& range, Convert convert) {
    return Range<decltype(convert(range.min))>{convert(range.min), convert(range.max)};
}

// Hue in degrees, saturation and value stand in the places of red, green and blue. The alpha stays.
AColor toHSVChannels(const AColor&);
AColor fromHSVChannels(const AColor&);

} // namespace KUtils
