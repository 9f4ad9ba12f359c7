// Directions: drawn about the z axis, mirrored and bent. Densities are 2 pi times those per solid angle, and
// `view` points towards the surface.

#ifndef KELO_RAY_MISC
#define KELO_RAY_MISC
#include "matrix.cl"

float4 getDirBySine(float sineSqr, float v) {
    const float sine = sqrt(sineSqr), phi = 2.0f * pi() * (v - 0.5f);
    return vector(sine * cos(phi), sine * sin(phi), sqrt(fmax(1.0f - sineSqr, 0.0f)));
}
float4 getDiffuseDir(float u, float v) { return getDirBySine(1.0f - u, v); }
float4 getSphereDir(float cosTheta, float v) {
    float4 dir = getDirBySine(fmax((1.0f - cosTheta) * (1.0f + cosTheta), 0.0f), v);
    dir.z = cosTheta;
    return dir;
}

// getSpecularDir and getSpecularDensity go by the sine, because in narrow lobes the cosine rounds to 1.
float4 getSpecularDir(float u, float v, float exponent) {
    const float x = 2.0f * log(fmax(u, 1e-30f)) / (exponent + 1.0f);
    return getDirBySine(x > -0.01f ? fabs(x) * (1.0f + 0.5f * x) : 1.0f - exp(x), v);
}
float getSpecularDensity(float4 dir, float4 axis, float exponent) {
    const float cosine = dot(dir, axis);
    if (cosine < 1e-6f) return 0.0f;
    const float4 across = cross(dir, axis);
    const float sineSqr = dot(across, across);
    const float logCosine = sineSqr < 0.01f ? -0.5f * sineSqr * (1.0f + 0.5f * sineSqr) : log(cosine);
    return exp(exponent * logCosine) * (exponent + 1.0f);
}
float4 getSpecularDirEx(float u, float v, float exponent, float* density) {
    *density = power(u, exponent / (exponent + 1.0f)) * (exponent + 1.0f);
    return getSpecularDir(u, v, exponent);
}

float4 turnTo(float4 axis, float4 aboutZ) {
    Matrix33 frame;
    makeNormalMatrixM(axis, &frame, ZERO);
    return matPostMultVec(&frame, aboutZ);
}

float4 getReflectDir(float4 view, float4 normal) { return view - normal * (2.0f * dot(view, normal)); }

// Bends a ray. ior is that of the side behind the normal. internal: the ray cannot leave that side, and is
// reflected. A ray that cannot enter it is let in at a flat angle.
float4 getRefractDir(float4 view, float4 normal, float ior, int* internal) {
    const float cosIn = dot(view, normal);
    const int entering = cosIn < 0.0f;
    const float ratio = entering ? 1.0f / fmax(ior, 1e-6f) : ior;
    float sinOut = length(cross(normal, view)) * ratio;
    *internal = sinOut >= 1.0f && !entering;
    if (*internal) return getReflectDir(view, normal);
    if (sinOut >= 1.0f) sinOut = 0.95f;
    const float cosOut = sqrt(1.0f - sinOut * sinOut);
    return unit((view - normal * cosIn) * ratio + normal * (entering ? -cosOut : cosOut));
}

float reflectedShare(float ratio) { return squared((ratio - 1.0f) / (ratio + 1.0f)); }

float getFresnel(float4 view, float4 normal, float4 refracted, float ior) {
    if (fabs(ior - 1.0f) < 1e-6f) return 0.0f;
    const float cosIn = -dot(normal, view), cosOut = -dot(normal, refracted);
    if (cosIn == 0.0f || cosOut == 0.0f) return 1.0f;
    const float both = reflectedShare(ior * cosIn / cosOut) + reflectedShare(ior * cosOut / cosIn);
    return clamp(0.5f * both, 0.0f, 1.0f);
}
// For the code of plug-ins. bendIor is not needed: `refracted` was bent by it already.
float getFresnelCoeff(float4 view, float4 normal, float4 refracted, float ior, float bendIor) {
    return getFresnel(view, normal, refracted, ior);
}

// Returns the weight of a sample that was drawn with the density `own`, where another way to draw it has the
// density `other`.
float powerHeuristic(float own, float other) {
    if (own >= UNLIMITED) return 1.0f;
    return own > 0.0f ? 1.0f / (1.0f + squared(other / own)) : 0.0f;
}

#endif
