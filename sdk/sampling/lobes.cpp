/*
 * Draws reflected directions for two glossy lobes, tells the density of one of them, and bends
 * rays together with their derivatives. Both lobes find a half vector in the frame of the normal
 * and mirror the ray about it. For the second lobe, sampling and evaluation end in the same
 * density function: the sampler goes from p over a to h, the evaluator from h back to a and p.
 */
#include "sdk/sampling/lobes.h"

using KUtils::Matrix, KUtils::Vector;

constexpr float twoPi = 6.2831855f, unlimited = 1e18f;

// The axis must have unit length; its sign does not matter.
static Vector mirrored(const Vector& v, const Vector& axis) { return v - axis * (2 * dot(v, axis)); }

Vector sampleWardLobe(float u, float v, float c, const Vector& in, const Matrix& toWorld) {
    // u = 0 gives the normal itself. u = 0.25 and c = 0.5 give 0.5 * 0.288 = 0.144, a cosine of
    // 0.935. Here c = 0 is the mirror, whereas it is c = 1 in the other lobe.
    double tan2 = c * std::max(0.0, -std::log(1.0 - u));
    double cosTheta = std::sqrt(1 / (tan2 + 1)), sinTheta = std::sqrt(1 - cosTheta * cosTheta),
           phi = twoPi * v;
    Vector half(float(sinTheta * std::cos(phi)), float(sinTheta * std::sin(phi)), float(cosTheta));
    return mirrored(in, normalize0(toWorld * half));
}

// The lobe draws a direction p from a cosine lobe, takes the half vector a between p and the ray, and moves a
// towards the normal to h, around which the ray is reflected. This is a unit half vector with a new height.
static Vector withHeight(const Vector& half, double height) {
    double radius = std::hypot(half.x, half.y), wanted = std::sqrt(std::max(0.0, 1 - height * height));
    double k = radius > 0 ? wanted / radius : 0;
    return {float(half.x * k), float(half.y * k), float(height)};
}

// A reflection about a half vector h spreads solid angles by 4 |s h|, the move towards the normal by 1 - c.
static float theKeloDensity(const Vector& s, const Vector& p, const Vector& a, const Vector& h, float c) {
    // The cosine lobe has 2 p.z in these units. Going from p to a multiplies it by 4 |s a|, going
    // from h to the result divides it by 4 |s h|, and the fours cancel.
    double spread = (1.0 - c) * std::abs(dot(s, h));
    return spread < 1e-12 ? 0 : float(2 * std::max(0.0f, p.z) * std::abs(dot(s, a)) / spread);
}

LobeSample sampleTheKeloLobe(float u, float v, float c, const Vector& in, const Matrix& toWorld,
                             const Matrix& toLocal) {
    Vector s = toLocal * in;
    double radius = std::sqrt(1.0 - u), phi = twoPi * v;
    Vector p(float(radius * std::cos(phi)), float(radius * std::sin(phi)), std::sqrt(u));
    // s points at the surface, so p - s lies midway between p and the way back. With c = 0.5 a
    // height of 0.905 becomes 0.952.
    Vector a = normalize0(p - s), h = withHeight(a, (1.0 - c) * a.z + c);
    Vector dir = mirrored(in, toWorld * h);
    return {dir, 1 - c < 1e-6f ? unlimited : theKeloDensity(s, p, a, h, c)};
}

float evalTheKeloLobe(const Vector& dir, float c, const Vector& in, const Matrix& toLocal) {
    // A reflection changes the ray along h only, so the difference gives h back.
    Vector s = toLocal * in, h = normalize0(toLocal * (dir - in));
    if (1 - c < 1e-6f) return h.z > 1 - 1e-6f ? unlimited : 0;
    double height = (double(h.z) - c) / (1.0 - c);
    // The sampler gives a no height outside 0 to 1. With c = 0.5, an h.z of 0.4 would need -0.2,
    // so the density is 0.
    if (height > 1 || height < 0) return 0;
    Vector a = withHeight(h, height), p = mirrored(s, a);
    return theKeloDensity(s, p, a, h, c);
}

std::pair<Vector, Vector> reflectVectorsAboutDirection(const Vector& p0, const Vector& p1, const Vector& a,
                                                       const Vector& b) {
    Vector axis = normalize0(p1 - p0);
    return {mirrored(a, axis), mirrored(b, axis)};
}

Refraction refractWithDerivatives(const Vector& in, const Vector& normal, float ior, const Vector& dIn1,
                                  const Vector& dIn2) {
    bool leaving = dot(in, normal) >= 0;
    Vector n = leaving ? -normal : normal;
    // Snell's law for a unit `in`. Leaving with ior 1.5 and a sine of 0.8 gives 1 - 2.25 * 0.64 =
    // -0.44: total reflection.
    double eta = leaving ? ior : 1.0 / ior, cosIn = -dot(in, n),
           cos2Out = 1 - eta * eta * (1 - cosIn * cosIn);
    // The limit lies above 0 because the derivative divides by cosOut.
    if (cos2Out <= 1e-6) {
        Vector dir = mirrored(in, n);
        auto [dDir1, dDir2] = reflectVectorsAboutDirection(in, dir, dIn1, dIn2);
        return {dir, dDir1, dDir2, true};
    }
    double cosOut = std::sqrt(cos2Out);
    auto derivative = [&](const Vector& dIn) {
        // The normal is held fixed, so only the change of the ray counts, not a curved surface.
        double dCosIn = -dot(dIn, n), dCosOut = eta * eta * cosIn * dCosIn / cosOut;
        return dIn * float(eta) + n * float(eta * dCosIn - dCosOut);
    };
    return {in * float(eta) + n * float(eta * cosIn - cosOut), derivative(dIn1), derivative(dIn2), false};
}
