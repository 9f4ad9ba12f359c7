#pragma once

// How a texture lies on a map: in a frame that covers a part of it and is moved and turned, and within the
// frame repeated, shifted and turned again.

#include "plugins/common/gpu/gpu_text.h"

#include <array>

namespace KUtils {

// Angles are in radians.
enum PlacementValue : size_t {
    coverageU,
    coverageV,
    frameU,
    frameV,
    frameAngle,
    repeatU,
    repeatV,
    offsetU,
    offsetV,
    uvAngle,
    noiseU,
    noiseV,
    placementValueCount
};
using Placement2D = std::array<float, placementValueCount>;
constexpr const char* placementNames[] = {
    "coverage_u", "coverage_v", "translate_frame_u", "translate_frame_v", "rotate_frame", "repeat_u",
    "repeat_v",   "offset_u",   "offset_v",          "rotate_uv",         "noise_u",      "noise_v"};

inline Transform turnAboutMiddle(float angle) {
    if (angle == 0) return Transform::identity();
    const float c = std::cos(angle), s = std::sin(angle);
    const Matrix turn({c, s, 0}, {-s, c, 0}, {0, 0, 1});
    const Vector middle(0.5f, 0.5f, 0);
    return {turn, middle - turn * middle};
}

int writePlace2DForGpu(GpuText&);

} // namespace KUtils
