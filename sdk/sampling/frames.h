#pragma once

// Frames of triangles and cameras.

#include "sdk/types/vector.h"

#include <array>
#include <optional>

// The frame's third axis stands across a and b, and is as long as they are on average.
KUtils::Matrix frameFromTwoVectors(const KUtils::Vector& a, const KUtils::Vector& b);

// Maps e1 to t1 and e2 to t2; nothing when either pair is parallel.
std::optional<KUtils::Matrix> computeFrameMappingMatrix(const KUtils::Vector& e1, const KUtils::Vector& e2,
                                                        const KUtils::Vector& t1, const KUtils::Vector& t2);
// As computeFrameMappingMatrix, for the edges of the triangle p and its place q in the texture.
std::optional<KUtils::Matrix> computeFaceMappingMatrix(const KUtils::Vector& p0, const KUtils::Vector& p1,
                                                       const KUtils::Vector& p2, const KUtils::Vector& q0,
                                                       const KUtils::Vector& q1, const KUtils::Vector& q2);

// The s and t that bring s a + t b nearest to v; zero when a and b are parallel.
std::array<float, 2> decomposeInBasis(const KUtils::Vector& a, const KUtils::Vector& b,
                                      const KUtils::Vector& v);

// A camera frame moved back by t along its first axis. Mode 0 keeps the axes; others aim the third at the
// point that lies at the focus distance before the old origin, and mode 1 keeps the axes at right angles too.
KUtils::Transform offsetFrameOrigin(const KUtils::Transform& frame, float t, int mode, float focus);
inline KUtils::Transform offsetFrameOriginForward(const KUtils::Transform& frame, float t, int mode,
                                                  float focus) {
    return offsetFrameOrigin(frame, -t, mode, focus);
}

// The rotation of a matrix as (w, x, y, z).
std::array<float, 4> matrixToQuaternion(const KUtils::Matrix&);
