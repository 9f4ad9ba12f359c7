#pragma once

// Small formulas that the textures of this library share. Where they clamp, NaN becomes the lower end.

#include "plugins/common/textures/range.h"
#include "plugins/common/textures/texture.h"

namespace KUtils {

inline float smoothCurve(float t) { return t * t * (3 - 2 * t); }
inline float smoothRamp(float x, float from, float to) {
    return smoothCurve(saturated((x - from) / (to - from)));
}

inline Color saturated(const Color& c) { return {saturated(c.r), saturated(c.g), saturated(c.b)}; }

inline int truncated(float x) { return x > -1e9f ? int(std::min(x, 1e9f)) : -1000000000; }

// From the darkest to the brightest channel.
inline Range<float> getChannelRange(const Range<AColor>& colors) {
    return {colors.min.color.minComponentValue(), colors.max.color.maxComponentValue()};
}

// The range of a function that only rises or only falls, from its values at both ends.
template<class From, class Function> auto mapEnds(const Range<From>& range, Function function) {
    const auto a = function(range.min), b = function(range.max);
    return Range<std::remove_const_t<decltype(a)>>{lesser(a, b), greater(a, b)};
}

// Joined with a range it gives that range; alone it says that the bounds are not known.
template<class Value> Range<Value> getEmptyRange() { return Range<Value>::between(1e18f, -1e18f); }

constexpr float mostOctaves = 32; // further ones add nothing that a float could hold

// Each octave is twice as fine and half as strong as the one before. When "levels" has a fraction, the last
// octave counts by it.
template<class Octave> float sumOctaves(float levels, Octave atScale) {
    float sum = 0, scale = 1;
    for (float left = std::min(levels, mostOctaves); left > 0; left--) {
        sum += atScale(scale) * std::min(left, 1.0f) / scale;
        scale *= 2;
    }
    return sum;
}

} // namespace KUtils
