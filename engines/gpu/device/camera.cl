// Makes the first ray of a path from a place in the image.

#ifndef KELO_CAMERA
#define KELO_CAMERA
#include "cl_raystate.cl"

// A ray in the camera's space, which looks along -z with y up. A direction of zero: there is no ray.
typedef struct {
    float4 origin, dir;
} ViewRay;

// --- projections, of a point of the film: x from -1 to 1 over the width, y upwards in the same unit

// Six views onto the sides of a cube, unfolded to a cross. u and v are from 0 to 1, from the top left.
float4 getBoxDirection(float u, float v) {
    const float column = floor(3.0f * u), row = floor(4.0f * v);
    const float s = 2.0f * (3.0f * u - column) - 1.0f, t = 2.0f * (4.0f * v - row) - 1.0f;
    if (row == 1.0f && column == 0.0f) return vector(-1.0f, -t, -s);
    if (row == 1.0f && column == 2.0f) return vector(1.0f, -t, s);
    if (column != 1.0f) return ZERO;
    if (row == 0.0f) return vector(s, 1.0f, -t);
    if (row == 1.0f) return vector(s, -t, -1.0f);
    if (row == 2.0f) return vector(s, -1.0f, t);
    return row == 3.0f ? vector(s, t, 1.0f) : ZERO;
}

float4 turnFromView(float4 film, float angle) {
    return unit(film) * sin(angle) + vector(0.0f, 0.0f, -cos(angle));
}

// The scene in a mirroring ball of radius 1, turned round so that its middle looks ahead.
float4 getFishEyeDirection(__global const CameraBlock* camera, float4 film) {
    const float fromAxis = atan2(length(film) * camera->halfWidth, 1.0f);
    const float sine = camera->ballDistance * sin(fromAxis);
    if (sine > 1.0f) return ZERO;
    const float incidence = 0.5f * pi() - acos(sine);
    return turnFromView(film, incidence - fromAxis + camera->ballCurve * incidence);
}

// Returns the ray through a place in the image; x and y are in pixels.
SHARED ViewRay project(__global const CameraBlock* camera, float x, float y) {
    const float u = x / camera->width, v = y / camera->height;
    const float4 film =
        vector(2.0f * u - 1.0f, (camera->height - 2.0f * y) / (camera->width * camera->pixelAspect), 0.0f);
    const float4 angles = film * (0.5f * camera->fov);
    ViewRay ray = {ZERO, vector(0.0f, 0.0f, -1.0f)};
    switch (camera->projection) {
    case orthographicCamera:
        ray.origin = film * camera->halfWidth;
        break;
    case sphericalCamera:
        ray.dir = vector(sin(angles.x) * cos(angles.y), sin(angles.y), -cos(angles.x) * cos(angles.y));
        if (fabs(angles.y) > 0.5f * pi() + 1e-6f) ray.dir = ZERO;
        break;
    case cylindricalCamera:
        ray.dir = vector(sin(angles.x), angles.y, -cos(angles.x));
        break;
    case cylindricalOrthoCamera:
        ray.origin.y = (0.5f - v) * camera->cylinderHeight;
        ray.dir = vector(sin(angles.x), 0.0f, -cos(angles.x));
        break;
    case boxCamera:
        ray.dir = getBoxDirection(u, v);
        break;
    case fishEyeCamera:
        ray.dir = getFishEyeDirection(camera, film);
        break;
    case warpedSphericalCamera:
        ray.dir = length(angles) > pi() ? ZERO : turnFromView(film, length(angles));
        break;
    default:
        ray.dir += film * camera->halfWidth;
    }
    return ray;
}

// --- lens and eyes

float4 getPointOnCircle(__global const CameraBlock* camera, float turn) {
    const float angle = 2.0f * pi() * turn + camera->lensRotation;
    return vector(cos(angle), sin(angle), 0.0f);
}

float4 getLensPoint(__global const CameraBlock* camera, float2 uv) {
    float radius = sqrt(uv.x);
    const float bias = camera->lensBias;
    if (bias != 0.0f) radius = power(radius, bias > 0.0f ? 1.0f / (1.0f + bias) : 1.0f - bias);
    float4 onLens = getPointOnCircle(camera, uv.y);
    if (camera->lensSides) { // the rim is straight from corner to corner
        const float sides = camera->lensSides, corner = floor(uv.y * sides);
        const float4 from = getPointOnCircle(camera, corner / sides);
        const float4 to = getPointOnCircle(camera, (corner + 1.0f) / sides);
        onLens = from + (to - from) * (uv.y * sides - corner);
    }
    onLens.x *= 1.0f - clamp(camera->lensAnisotropy, 0.0f, 1.0f);
    onLens.y *= 1.0f + clamp(camera->lensAnisotropy, -1.0f, 0.0f);
    return onLens * (radius * camera->aperture);
}

// side: -1 for the right eye, else 1.
float4 turnToWorld(__global const CameraBlock* camera, float side, float4 v) {
    const float4 mirror = vector(side, 1.0f, 1.0f);
    const float4 seen = transformVector(camera->leftEye, v * mirror) * mirror;
    return loadVector(camera->right) * seen.x + loadVector(camera->up) * seen.y -
           loadVector(camera->forward) * seen.z;
}

float4 placeInWorld(__global const CameraBlock* camera, float side, float4 p) {
    const float4 eye = loadVector(camera->camPos) + loadVector(camera->right) * (side * camera->leftEye[9]);
    return eye + turnToWorld(camera, side, p);
}

// Returns how the direction changes from a ray to its neighbour.
float4 getTurn(float4 dir, float4 next) { return length(next) > 0.0f ? unit(next) - unit(dir) : ZERO; }

// Starts a path. sample: x, y and the number among the pixel's samples. False: the camera sees nothing there,
// as outside a fish-eye's circle.
int beginPath(Scene scene, RayState* rayState, float4 sample) {
    __global const CameraBlock* camera = scene->camera;
    const RayState fresh = {ZERO};
    *rayState = fresh;
    RAY_STATE_SEED =
        hashPixel((int)floor(sample.x), (int)floor(sample.y)) ^ (uint)(scene->render->frameRandom * 0x1p24f);
    RAY_STATE_TRACE_INDEX = sample.z;
    RAY_STATE_DENSITY_SQR = UNLIMITED;
    rayState->flags = RT_CAMERA;
    rayState->hit.owner = nothingHit;

    float side = 1.0f;
    if (camera->isStereo) { // side by side, each eye has the whole view at half its size
        if ((int)sample.x >= camera->bitmapWidth / 2) side = -1.0f;
        sample.x = 2.0f * sample.x - (side < 0.0f ? camera->bitmapWidth : 0);
        sample.y = 2.0f * sample.y - 0.5f * camera->bitmapHeight;
    }
    const float x = camera->filmOffset[0] + camera->filmScale[0] * sample.x;
    const float y = camera->filmOffset[1] + camera->filmScale[1] * sample.y;
    rayState->screenU = x / camera->width;
    rayState->screenV = y / camera->height;
    ViewRay ray = project(camera, x, y);
    if (!(length(ray.dir) > 0.0f)) return 0;

    const ViewRay beside = project(camera, x + camera->filmScale[0], y);
    const ViewRay below = project(camera, x, y + camera->filmScale[1]);
    rayState->dPdx = turnToWorld(camera, side, beside.origin - ray.origin);
    rayState->dPdy = turnToWorld(camera, side, below.origin - ray.origin);
    rayState->dDdx = turnToWorld(camera, side, getTurn(ray.dir, beside.dir));
    rayState->dDdy = turnToWorld(camera, side, getTurn(ray.dir, below.dir));
    if (camera->focusMode != noFocus) { // the ray starts on the lens, and aims at the same point in focus
        ray.origin = getLensPoint(camera, drawAt(scene, rayState, lensDimension));
        ray.dir -= ray.origin / camera->focusDistance;
    }
    rayState->rayOrigin = placeInWorld(camera, side, ray.origin);
    rayState->rayDir = unit(turnToWorld(camera, side, ray.dir));

    rayState->maxt = UNLIMITED;
    if (ray.dir.z < 0.0f) { // the clipping planes are at right angles to the view
        const float stretch = length(ray.dir) / -ray.dir.z;
        rayState->mint = camera->clipNear * stretch;
        rayState->maxt = fmin(camera->clipFar * stretch, UNLIMITED);
    }
    rayState->rayMultResult = WHITE;
    rayState->result.w = 1.0f;
    return 1;
}

#endif
