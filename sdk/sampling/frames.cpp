/*
 * Builds matrices from pairs of vectors, shifts camera frames and reads rotations as quaternions.
 * Vectors stand in f[0], f[1] and f[2] as the images of the three unit axes. The mapping functions
 * complete each pair to a full frame, turn away flat ones, and chain one frame with the inverse of
 * the other.
 */
#include "sdk/sampling/frames.h"

using KUtils::Matrix, KUtils::Transform, KUtils::Vector;

Matrix frameFromTwoVectors(const Vector& a, const Vector& b) {
    double size = std::sqrt((a.lengthSqr() + b.lengthSqr()) / 2);
    return {a, b, size != 0 ? cross(a, b) * float(1 / size) : Vector()};
}

static bool isDegenerate(const Matrix& frame) {
    // The squared dot product equals q when the two are parallel. A zero vector makes both sides
    // 0, so the comparisons need <= to catch it before inverse() is called.
    double q = frame.f[0].lengthSqr() * frame.f[1].lengthSqr(), ab = dot(frame.f[0], frame.f[1]);
    return frame.f[2].lengthSqr() <= 1e-6 * q && std::abs(ab * ab - q) <= 1e-6 * q;
}

std::optional<Matrix> computeFrameMappingMatrix(const Vector& e1, const Vector& e2, const Vector& t1,
                                                const Vector& t2) {
    Matrix from = frameFromTwoVectors(e1, e2), to = frameFromTwoVectors(t1, t2);
    if (isDegenerate(from) || isDegenerate(to)) return std::nullopt;
    // The inverse takes e1 and e2 to the first two unit axes, and `to` carries these on to t1 and
    // t2.
    return to * inverse(from);
}

std::optional<Matrix> computeFaceMappingMatrix(const Vector& p0, const Vector& p1, const Vector& p2,
                                               const Vector& q0, const Vector& q1, const Vector& q2) {
    return computeFrameMappingMatrix(p1 - p0, p2 - p0, q1 - q0, q2 - q0);
}

std::array<float, 2> decomposeInBasis(const Vector& a, const Vector& b, const Vector& v) {
    double aa = a.lengthSqr(), bb = b.lengthSqr(), ab = dot(a, b), av = dot(a, v), bv = dot(b, v);
    // Cramer's rule on the normal equations. For a = (1, 2, 0), b = (0, 1, 1) and v = (3, 4, -2),
    // det is 5 * 2 - 2 * 2 = 6, s = 18 / 6 = 3 and t = -12 / 6 = -2.
    double det = aa * bb - ab * ab;
    if (std::abs(det) < 1e-12) return {0, 0};
    return {float((bb * av - ab * bv) / det), float((aa * bv - ab * av) / det)};
}

Transform offsetFrameOrigin(const Transform& frame, float t, int mode, float focus) {
    const auto& [right, up, back] = frame.m.f;
    Transform result(frame.m, frame.offs - right * t);
    if (mode == 0) return result;
    Vector aim = frame.offs - back * focus - result.offs;
    // The cosine of the turn: focus 4 and t 3 give 4 / 5 = 0.8. The target is now 5 away, where
    // axes of 0.8 span what unit axes span at 4.
    auto shrink = float(focus / std::hypot(double(focus), double(t)));
    result.m.f[2] = normalize0(-aim);
    result.m.f[1] = up * shrink;
    // The cross product needs the two axes set just above.
    result.m.f[0] = mode == 1 ? cross(result.m.f[1], result.m.f[2]) : right * shrink;
    return result;
}

// At half a turn w is 0 and cannot be divided by: the largest of x, y and z takes its part.
std::array<float, 4> matrixToQuaternion(const Matrix& m) {
    const auto& [a, b, c] = m.f;
    if (const float s = a.x + b.y + c.z + 1; s > 1e-6f) {
        const float k = 0.5f / std::sqrt(s);
        return {0.25f / k, k * (c.y - b.z), k * (a.z - c.x), k * (b.x - a.y)};
    }
    // Half a turn about the first axis has the diagonal 1, -1, -1: r is 2 and x is 1.
    if (b.y < a.x && a.x > c.z) {
        const float r = std::sqrt(a.x + 1 - b.y - c.z), g = 0.5f / r;
        return {g * (b.z - c.y), r / 2, g * (b.x + a.y), g * (c.x + a.z)};
    }
    if (b.y > c.z) {
        const float r = std::sqrt(b.y + 1 - a.x - c.z), g = 0.5f / r;
        return {g * (a.z - c.x), g * (b.x + a.y), r / 2, g * (c.y + b.z)};
    }
    const float r = std::sqrt(c.z + 1 - a.x - b.y), g = 0.5f / r;
    return {g * (a.y - b.x), g * (c.x + a.z), g * (c.y + b.z), r / 2};
}
