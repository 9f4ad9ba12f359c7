#pragma once

// How glossy surfaces spread a reflection. Directions follow the light path: `in` towards the surface, `out`
// away from it. Densities are 2 pi times those per solid angle.

#include "sdk/sampling/lobes.h"

#include <kelo/bsdf.h>

namespace KUtils {

enum ReflectionType : int { phongReflection, blinnReflection, wardReflection, keloReflection };
// When glossy rays count as diffuse ones.
enum GlossyAsGI : int { glossyNeverGI, glossyOnGIRays, glossyAlwaysGI };

// The surface's tangents and normal, and the same stretched along the brushing.
struct SurfaceFrame {
    Matrix plain, stretched;
};

SurfaceFrame makeEvenFrame(const Vector& normal);
// The direction of the brushing: the axis, or the other one on a face that the axis stands upright on.
Vector getGrooves(const Vector& normal, const Vector& axis, const Vector& other);
// u and v lie along the surface, of any length; anisotropy in (-1, 1), the angle in radians.
SurfaceFrame makeBrushedFrame(Vector u, Vector v, const Vector& normal, float anisotropy, float angle);

// The normal that rays are bent at: that of the face where the smooth one looks away from the ray.
Vector getBendNormal(const Vector& in, const Vector& normal, const Vector& geomNormal);
// The mirrored direction. It never points into the face.
Vector getMirrorDirection(const Vector& in, const Vector& normal, const Vector& geomNormal);

// Where a lobe stands at one point. The third axis is the mirror direction or the normal.
struct ReflectionLobe {
    float exponent;
    Vector in, normal;
    Matrix toWorld, toLocal;
};

// What becomes of directions that a wide lobe on a slanted surface sends below it.
struct LobeGround {
    Vector up, smoothUp; // the normals of face and surface, towards the ray
    bool foldsUp;        // true: these directions are mirrored at the face
    float soften;        // else all directions below this height are lifted; 0: none are
};

class ReflectionModel {
public:
    // glossiness in [0, 1): 0 spreads widely
    virtual float getExponent(float glossiness) const;
    // True: the lobe spreads directions around the mirror direction. False: it spreads half vectors around
    // the normal.
    virtual bool isAroundMirror() const { return false; }
    virtual LobeSample sample(const ReflectionLobe&, float u, float v) const = 0;
    virtual float getDensity(const ReflectionLobe&, const Vector& out) const = 0;

    ReflectionLobe makeLobe(float exponent, const Vector& in, const Vector& mirror,
                            const SurfaceFrame&) const;

    bool keepAbove(const ReflectionLobe&, const LobeGround&, LobeSample&) const; // false: the sample is lost
    // The density of a direction above the face, with that of the one below which the face mirrors into it.
    // A light counts as much of the latter as it fills of the sky.
    float getDensityAbove(const ReflectionLobe&, const LobeGround&, const Vector& out, float lightPdf) const;

    // The density by which a highlight shares lamps with the rays of a broader reflection.
    float getSharedDensity(const ReflectionLobe& hilight) const;

    static const ReflectionModel* get(int type); // null: there is no such one
};

// What a lobe of this density reflects of a light sample. The layer's own rays may find the light too, and
// have their share of it: see lights/area_light.h. shared: the density by which both weigh, or 0 for that of
// the direction.
inline float weighHilight(double density, float lightPdf, float shared = 0) {
    return float(density / 2) * powerHeuristic(lightPdf, shared > 0 ? shared : density);
}
inline float getRayDensity(const LobeSample& sample, float shared) {
    return shared > 0 ? shared : std::max(sample.pdf, 1e-6f);
}

// Where a reflection becomes perfectly sharp.
constexpr float sharpGlossiness = 0.99999f;

// cos^exponent around the third axis or around a direction, and its density.
Vector sampleCosineLobe(double exponent, float u, float v);
Vector sampleCosineLobe(const Vector& axis, double exponent, float u, float v);
float getCosineLobeDensity(double exponent, float u);

// Directions that a bumpy surface would send into itself are lifted: a height in [-1, limit] comes to lie in
// [0, limit].
Vector liftAbove(const Vector& dir, const Vector& normal, float limit);

} // namespace KUtils
