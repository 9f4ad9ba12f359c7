/*
 * Blends linearly between the two keys around a time. The mix overloads stand before the class
 * because at could not find the one for float if it came later.
 */
#pragma once

// Values at evenly spaced times of the frame's motion interval; a single one where nothing moves.

#include "sdk/types/color.h"
#include "sdk/types/vector.h"

#include <vector>

namespace KUtils {

inline float mix(float a, float b, float t) { return a + (b - a) * t; }
inline AColor mix(const AColor& a, const AColor& b, float t) { return a * (1 - t) + b * t; }
inline Vector mix(const Vector& a, const Vector& b, float t) { return a * (1 - t) + b * t; }
inline TracePoint mix(const TracePoint& a, const TracePoint& b, double t) { return a * (1 - t) + b * t; }
// Blends the matrices entry by entry, so a turn shrinks on the way: halfway through 90 degrees the
// axes have length 0.71. Keys should lie close together.
inline Transform mix(const Transform& a, const Transform& b, float t) {
    return {a.m * (1 - t) + b.m * t, mix(a.offs, b.offs, t)};
}
inline TraceTransform mix(const TraceTransform& a, const TraceTransform& b, float t) {
    return {a.m * (1 - t) + b.m * t, mix(a.offs, b.offs, t)};
}

template<class T> class MotionKeys {
public:
    MotionKeys() : MotionKeys(T()) {}
    explicit MotionKeys(const T& still) : keys(1, still) {}
    // The list needs at least one key, since at reads keys[0] when nothing moves.
    explicit MotionKeys(std::vector<T> keys) : keys(std::move(keys)) {}

    // time in [0, 1]
    T at(double time) const {
        const int last = int(keys.size()) - 1;
        if (last == 0) return keys[0];
        const double x = time * last;
        // With 3 keys, time 0.75 gives x = 1.5 and i = 1, halfway between keys 1 and 2. The inner
        // clamp keeps x within the range of int before the cast.
        const int i = std::clamp(int(std::floor(std::clamp(x, -1.0, last + 1.0))), 0, last);
        return i == last ? keys[size_t(last)] : mix(keys[size_t(i)], keys[size_t(i) + 1], float(x - i));
    }
    // The same without a copy where nothing moves. `between` takes the value where it does.
    const T& at(double time, T& between) const { return moving() ? between = at(time) : keys[0]; }
    bool moving() const { return keys.size() > 1; }
    size_t size() const { return keys.size(); }
    T& operator[](size_t i) { return keys[i]; }
    const T& operator[](size_t i) const { return keys[i]; }
    auto begin() { return keys.begin(); }
    auto end() { return keys.end(); }
    auto begin() const { return keys.begin(); }
    auto end() const { return keys.end(); }

private:
    std::vector<T> keys;
};

} // namespace KUtils
