#pragma once

// Products of directions that are kept in double precision.

#include "sdk/types/vector.h"

namespace KUtils {

constexpr double dot(const TracePoint& a, const TracePoint& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr TracePoint cross(const TracePoint& a, const TracePoint& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

} // namespace KUtils
