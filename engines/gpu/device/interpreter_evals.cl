// The steps of a texture's program that look at the hit, and those with arithmetic of their own.

#ifndef KELO_INTERPRETER_EVALS
#define KELO_INTERPRETER_EVALS
#include "misc_tracekernels.cl"
#include "noise.cl"
#include "ray_misc.cl"

typedef __global const TextureSlot* Step;

// Returns the place of the hit on the step's map, before it is wrapped.
float4 getPlacedUVW(Scene scene, const RayState* rayState, Step step) {
    if (step->mapChannel == objectSpaceChannel)
        return transformPoint(step->transform,
                              transformPoint(getWorldToObject(scene, rayState), rayState->rayHitPoint));
    const MapFace face = getMapFace(scene, rayState, step->mapChannel);
    return transformPoint(step->transform, interpolate(rayState, face.indices + face.firstIndex,
                                                       face.vertices + face.firstVertex, 3));
}

// Wraps a coordinate around 0, as texture generators do by default: a texture covers -0.5 to 0.5. valid
// becomes 0 where the coordinate is cropped.
float wrapCoordinate(float x, int addressing, int* valid) {
    enum { wrapOff, wrapRepeat, wrapMirror };
    const int crop = addressing & 3, wrap = addressing >> 6 & 3;
    if (crop && !(fabs(x) <= 0.5f)) *valid = 0;
    if (wrap == wrapOff) return x;
    x = fraction(x + 0.5f) - 0.5f;
    return wrap == wrapMirror ? fabs(x) : x;
}

// Finds the place of the hit on the step's map. False: it is cropped away there.
SHARED int findUVW(Scene scene, const RayState* rayState, Step step, float4* uvw) {
    const float4 placed = getPlacedUVW(scene, rayState, step);
    int valid = 1;
    *uvw = vector(wrapCoordinate(placed.x, step->addressing, &valid),
                  wrapCoordinate(placed.y, step->addressing >> 2, &valid),
                  wrapCoordinate(placed.z, step->addressing >> 4, &valid));
    return valid;
}

int isOnWhiteSquare(float4 uvw) {
    uvw += 1e-5f + 1e-6f * fabs(uvw); // see pastRounding in plugins/common/textures/texture.h
    return (fraction(uvw.x) < 0.5f) == (fraction(uvw.y) < 0.5f);
}

float getNoiseAmount(Scene scene, float4 uvw, __global const float* values) {
    enum { size, phase, low, high, iterations, type, average, frequency };
    enum { regular, fractal, turbulence };
    if (values[iterations] < -3.0f) return values[average];
    const NoiseParams params = {values[frequency]};
    const int kind = (int)values[type];
    float sum = 0.0f, scale = 1.0f;
    for (float left = kind == regular ? 1.0f : clamp(values[iterations], 1.0f, 64.0f); left > 0.0f;
         left -= 1.0f) {
        const float n = noise4(&params, uvw * (scale / values[size]), values[phase], scene->samplerBase3,
                               noisePermutation, noiseGradients);
        sum += (kind == turbulence ? fabs(n) : n) * fmin(left, 1.0f) / scale;
        scale *= 2.0f;
    }
    float amount = kind == turbulence ? sum : kind == regular || kind == fractal ? 0.5f * (sum + 1.0f) : 0.0f;
    if (values[high] > values[low]) amount = (amount - values[low]) / (values[high] - values[low]);
    return clamp(amount, 0.0f, 1.0f);
}

// Returns the direction that a falloff compares with the normal.
float4 getFalloffDirection(Scene scene, const RayState* rayState, __global const float* values) {
    enum { viewZ, viewX, viewY, explicitly, localX, worldX = 7 };
    const int which = (int)values[blendDirection];
    if (which == viewZ) return -rayState->rayViewDir;
    if (which == viewX) return getViewAxis(rayState, rayState->dPdx);
    if (which == viewY) return -getViewAxis(rayState, rayState->dPdy);
    if (which == explicitly) return unit(loadVector(values + blendExplicitDir));
    if (which >= localX && which < worldX)
        return unit(loadVector(getObjectToWorld(scene, rayState) + 3 * (which - localX)));
    return vector(which == worldX, which == worldX + 1, which == worldX + 2);
}

// Returns how much of the second input a falloff shows.
float getFalloffAmount(Scene scene, const RayState* rayState, __global const float* values) {
    enum { fresnelTexture = 3 };
    enum { towardsAway, perpendicular, fresnel, byDistance = 4 };
    const float4 normal = rayState->rayHitNormal;
    const float4 dir = getFalloffDirection(scene, rayState, values);
    const float cosine = dot(dir, normal);
    const int type = (int)values[blendType], isFresnelTexture = (int)values[blendKind] == fresnelTexture;
    if (type == fresnel) {
        // Rays enter a surface from both sides, but leave glass that they are in.
        const int leaves = isFresnelTexture && rayState->isInside && rayState->backSide;
        const float4 view = cosine < 0.0f && !leaves ? dir : -dir;
        int internal;
        const float4 bent = getRefractDir(
            view, normal, values[isFresnelTexture ? blendRefractIor : blendFresnelIor], &internal);
        // Total reflection is up to the glass itself.
        const float reflected = internal ? 0.0f : getFresnel(view, normal, bent, values[blendFresnelIor]);
        return isFresnelTexture ? 1.0f - reflected : reflected;
    }
    if (type == byDistance) {
        const float distance = length(rayState->rayHitPoint - loadVector(scene->camera->camPos));
        if (values[blendNear] == values[blendFar]) return distance < values[blendFar];
        return clamp((distance - values[blendFar]) / (values[blendNear] - values[blendFar]), 0.0f, 1.0f);
    }
    return type == towardsAway ? 0.5f - 0.5f * cosine : type == perpendicular ? 1.0f - fabs(cosine) : 0.0f;
}

float getMixAmount(float amount, __global const float* values) {
    enum { lower, upper, usesCurve };
    if (values[usesCurve] == 0.0f) return amount;
    if (amount < values[lower] || amount >= values[upper]) return amount >= values[lower];
    return rise((amount - values[lower]) / (values[upper] - values[lower]));
}

// in: the first colour, its multiplier, the second colour, its multiplier.
float4 combineColors(const float4* in, int mode) {
    enum { first, second, product, sum, difference, raised, quotient, minimum, maximum, apart };
    const float4 a = in[0] * intensity(in[1]), b = in[2] * intensity(in[3]);
    float4 c = a;
    switch (mode) {
    case second:
        return withAlpha(b, in[2].w);
    case product:
        return a * b;
    case quotient:
        return a / b;
    case minimum:
        return fmin(a, b);
    case maximum:
        return fmax(a, b);
    case sum:
        c = a + b;
        break;
    case difference:
        c = a - b;
        break;
    case apart:
        c = fabs(a - b);
        break;
    case raised:
        pow_color(&c, intensity(in[3]));
        break;
    }
    return withAlpha(c, in[0].w);
}

#endif
