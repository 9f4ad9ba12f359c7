// The state of a path from the camera: its ray, what that has met, and the light so far. Plug-ins write code
// that uses the differentials and all fields and macros whose names begin with "ray", "RAY" and "RT": these
// names are fixed.

#ifndef KELO_RAYSTATE
#define KELO_RAYSTATE
#include "mega_kernel_params.cl"
#include "nmc.cl"

enum RayFlags {
    RT_CAMERA = 0x1,
    RT_GI = 0x2,
    RT_REFLECTION = 0x4,
    RT_REFRACTION = 0x8,
    RT_TRANSP_SHADOW = 0x10,
    RT_SHADED_PER_ITER = 0x20,
    RT_INACTIVE = 0x40,
    RT_NO_LIGHTS = 0x80, // the light sample where the ray starts has brought all that lights would
    // The flags from here on last for the path, the first three of them only until its next diffuse bounce.
    RT_PATH_REFLECTION = 0x100,
    RT_PATH_REFRACTION = 0x200,
    RT_PATH_FROSTED = 0x1000, // it has passed frosted glass
    RT_PATH_GI = 0x400,
    RT_PATH_NOSPECULAR = 0x800,
    RT_PATH_FLAGS = 0x1F00,
};

// The owner of a triangle: one of these, or the number of an instance of a mesh on demand.
enum { nothingHit = -3, movingSet = -2, staticSet = -1 };

typedef struct {
    int owner, triangle;
} TriangleId;

typedef struct {
    float4 rayOrigin, rayDir, rayViewDir;
    // Both normals are those of the front.
    float4 rayHitPoint, rayHitNormal, rayHitGeomNormal, rayHitEdge1, rayHitEdge2;
    float4 dPdx, dPdy, dDdx, dDdy;
    float4 rayMultResult;
    float4 rayMiscParams2, rayMiscParams3;
    float4 lastScatter;                 // where the path has last drawn a light sample
    float4 result;                      // the light that the path has found, and alpha
    float rayHit_bary_v, rayHit_bary_u; // the weights of corner 1 and corner 2
    float mint, maxt, hitDistance;
    float lift;        // how far from the hit a ray must start to be clear of it
    float passedUntil; // up to this distance, the ray leaves out the object whose surface it has left
    int touches;       // the hit lies right where the ray has left another surface
    int isInside;      // the ray is in a refracting object
    float screenU, screenV;
    int flags;
    int surfaces; // how many the path has met
    TriangleId hit;
    int node, face;
    int material, light; // -1: none
    int backSide;
} RayState;

#define RAY_STATE_DEPTH (rayState->rayMiscParams2.x)
#define RAY_STATE_GI_DEPTH (rayState->rayMiscParams2.y)
#define RAY_STATE_SEED (rayState->rayMiscParams2.z)
#define RAY_STATE_TRACE_INDEX (rayState->rayMiscParams2.w)
#define RAY_STATE_PATH_CHOOSER (rayState->rayMiscParams3.x)
#define RAY_STATE_DENSITY_SQR (rayState->rayMiscParams3.y) // UNLIMITED for a mirror
#define RAY_STATE_GET_FLAG(f) (rayState->flags & (f))
#define RAY_STATE_SET_FLAG(f) (rayState->flags |= (f))

int checkRayFlag(const RayState* rayState, int flags) { return RAY_STATE_GET_FLAG(flags) != 0; }

// Starts a ray at the hit. One that goes on behind the surface starts a little before it, for what touches
// it, as a table under a glass. Of two surfaces that touch, a ray from the second starts behind both, or
// comes back through the first.
void leaveSurface(RayState* rayState, float4 dir) {
    const float4 normal = rayState->rayHitGeomNormal;
    const float slope = dot(dir, normal);
    const int comesBack = slope * dot(rayState->rayViewDir, normal) < 0.0f;
    const int startsBefore = comesBack == rayState->touches;
    const float height = (slope < 0.0f) == startsBefore ? rayState->lift : -rayState->lift;
    rayState->rayOrigin = rayState->rayHitPoint + normal * height;
    rayState->passedUntil = startsBefore ? 2.0f * rayState->lift / fmax(fabs(slope), 1e-3f) : 0.0f;
}

void makeSpawnedRay(RayState* rayState, int flags, float4 dir, float mint, float maxt) {
    int lasting = flags & RT_GI ? RT_PATH_GI | RT_PATH_NOSPECULAR : RT_PATH_FLAGS;
    if (flags & RT_REFLECTION) lasting &= ~RT_PATH_REFRACTION; // what a mirror behind glass shows is a reflection
    rayState->flags = (rayState->flags & lasting) | flags;
    rayState->rayDir = unit(withAlpha(dir, 0.0f));
    leaveSurface(rayState, rayState->rayDir);
    rayState->lastScatter = rayState->rayHitPoint;
    rayState->mint = mint;
    rayState->maxt = maxt;
}

// Lets the ray go on behind its hit, in the same direction.
void goStraightOn(RayState* rayState) {
    leaveSurface(rayState, rayState->rayDir);
    rayState->mint = 0.0f;
    rayState->maxt -= rayState->hitDistance;
}

void addLight(RayState* rayState, float4 light) {
    rayState->result += withAlpha(rayState->rayMultResult * light, 0.0f);
}

// Random numbers are drawn in pairs, each under a number of its own, its dimension. Those below
// firstOwnDimension belong to the code of plug-ins, one a bounce; from there on each hit has drawsPerHit of
// them.
enum { firstOwnDimension = 64, lensDimension = 63 };
enum Draw { drawChoices, drawLightPlace, drawDirection, drawLayers, drawsPerHit };

float2 drawAt(Scene scene, const RayState* rayState, int dimension) {
    return drawForPixel((uint)RAY_STATE_SEED, (uint)RAY_STATE_TRACE_INDEX, dimension, scene->samplerBase2,
                        scene->samplerBase3);
}
float2 draw(Scene scene, const RayState* rayState, int what) {
    return drawAt(scene, rayState, firstOwnDimension + rayState->surfaces * drawsPerHit + what);
}

// Whether u falls within the chance. Afterwards u is a fresh random number again.
int decide(float* u, float chance) {
    const int within = *u < chance;
    *u = fmin(within ? *u / chance : (*u - chance) / (1.0f - chance), ALMOST_ONE);
    return within;
}

// Writes the light that the path has found, and the part of it that is the sky as the camera sees it. A sample
// that has gone wrong must not spoil its pixel for good.
void storePathResult(const RayState* rayState, __global float4* out) {
    const float4 size = fabs(rayState->result);
    const int isGood = size.x + size.y + size.z + size.w < 1e30f;
    out[0] = isGood ? rayState->result : (float4)(0.0f, 0.0f, 0.0f, 1.0f);
    out[1] = isGood && rayState->result.w < 1.0f ? rayState->rayMultResult : ZERO;
}

#endif
