// From a place in the image to the first ray of its path.

#ifndef KELO_CAMERA
#define KELO_CAMERA
#include "cl_raystate.cl"

float4 getLensPoint(__global const CameraBlock* camera, float2 uv) {
    float radius = sqrt(uv.x);
    const float bias = camera->lensBias, around = 2.0f * pi() * uv.y;
    if (bias != 0.0f) radius = power(radius, bias > 0.0f ? 1.0f / (1.0f + bias) : 1.0f - bias);
    if (camera->lensSides) { // the rim of a polygon in this direction
        const float side = 2.0f * pi() / camera->lensSides;
        radius *= cos(side / 2.0f) / cos(side * (fraction(around / side) - 0.5f));
    }
    const float angle = around + camera->lensRotation;
    const float x = cos(angle) * (1.0f - clamp(camera->lensAnisotropy, 0.0f, 1.0f));
    const float y = sin(angle) * (1.0f + clamp(camera->lensAnisotropy, -1.0f, 0.0f));
    return (loadVector(camera->right) * x + loadVector(camera->up) * y) * (radius * camera->aperture);
}

// sample: x, y and the number among the pixel's samples.
void beginPath(Scene scene, RayState* rayState, float4 sample) {
    __global const CameraBlock* camera = scene->camera;
    const RayState fresh = {ZERO};
    *rayState = fresh;
    RAY_STATE_SEED =
        hashPixel((int)floor(sample.x), (int)floor(sample.y)) ^ (uint)(scene->render->frameRandom * 0x1p24f);
    RAY_STATE_TRACE_INDEX = sample.z;
    RAY_STATE_DENSITY_SQR = UNLIMITED;
    rayState->flags = RT_CAMERA;
    rayState->hit.owner = nothingHit;
    rayState->rayMultResult = WHITE;
    rayState->result.w = 1.0f;

    const float x = camera->filmOffset[0] + camera->filmScale[0] * sample.x;
    const float y = camera->filmOffset[1] + camera->filmScale[1] * sample.y;
    rayState->screenU = x / camera->width;
    rayState->screenV = y / camera->height;
    const float pixel = 2.0f * camera->halfWidth / camera->width;
    const float4 across = loadVector(camera->right) * pixel;
    const float4 down = loadVector(camera->up) * (-pixel / camera->pixelAspect);
    const float4 onFilm = across * (x - 0.5f * camera->width) + down * (y - 0.5f * camera->height);

    float4 dir = loadVector(camera->forward); // to the distance 1 along the view
    rayState->rayOrigin = loadVector(camera->camPos);
    if (camera->isOrthographic) {
        rayState->rayOrigin += onFilm;
        rayState->dPdx = across;
        rayState->dPdy = down;
    } else {
        dir += onFilm;
        if (camera->focusMode != noFocus) { // the point in the plane of focus stays
            const float4 onLens = getLensPoint(camera, drawAt(scene, rayState, lensDimension));
            rayState->rayOrigin += onLens;
            dir -= onLens / camera->focusDistance;
        }
        rayState->dDdx = unit(dir + across) - unit(dir);
        rayState->dDdy = unit(dir + down) - unit(dir);
    }
    const float stretch = length(dir) / length(loadVector(camera->forward));
    rayState->rayDir = unit(dir);
    rayState->mint = camera->clipNear * stretch;
    rayState->maxt = fmin(camera->clipFar * stretch, UNLIMITED);
}

#endif
