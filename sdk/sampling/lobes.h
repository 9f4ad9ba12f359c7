#pragma once

// Glossy reflection lobes, and rays that carry their derivatives over a reflection or refraction. Directions
// point the way the light path is followed: `in` towards the surface, `dir` away from it. Densities are 2 pi
// times those per solid angle, and unlimited (1e18) for a mirror.

#include "sdk/types/vector.h"

#include <utility>

struct LobeSample {
    KUtils::Vector dir;
    float pdf;
};

// toWorld turns a frame with the normal as third axis into the scene, toLocal turns back.
KUtils::Vector sampleWardLobe(float u, float v, float c, const KUtils::Vector& in,
                              const KUtils::Matrix& toWorld);

// The lobe's shape goes from a cosine lobe (c = 0) to a mirror (c = 1).
LobeSample sampleTheKeloLobe(float u, float v, float c, const KUtils::Vector& in,
                             const KUtils::Matrix& toWorld, const KUtils::Matrix& toLocal);
float evalTheKeloLobe(const KUtils::Vector& dir, float c, const KUtils::Vector& in,
                      const KUtils::Matrix& toLocal);

// a and b in the mirror that stands across the way from p0 to p1.
std::pair<KUtils::Vector, KUtils::Vector> reflectVectorsAboutDirection(const KUtils::Vector& p0,
                                                                       const KUtils::Vector& p1,
                                                                       const KUtils::Vector& a,
                                                                       const KUtils::Vector& b);

struct Refraction {
    KUtils::Vector dir, dDir1, dDir2;
    bool totalReflection;
};
// ior is that of the side behind the normal, relative to the side before it.
Refraction refractWithDerivatives(const KUtils::Vector& in, const KUtils::Vector& normal, float ior,
                                  const KUtils::Vector& dIn1, const KUtils::Vector& dIn2);
