// The program of two engine modes. In engineIntersectionOnly it traces rays for the processor. In
// engineMultiKernel it does the steps of paths whose materials each have a kernel of their own; the templates
// of these kernels (*.hker) include it for what they share, with KELO_TEMPLATE defined.
//
// Paths wait in a buffer. Every round traces one ray of each path, lets the kernel of what was met do its
// part, and chooses the next ray: the shadow ray, where the hit has a sample of a light, else the path's own.

#include "camera.cl"
#include "get_colors.cl"

enum Stage { pathDone, pathTraces, pathMetSky, pathMetLight, pathMetSurface };

typedef struct {
    RayState ray;
    LightSample light;
    float4 lightOnItsWay; // what the sample adds to the path, if its shadow ray arrives
    // The path's own ray, kept here while its shadow ray is traced.
    float4 origin, dir, dPdx, dPdy;
    float mint, maxt, passedUntil;
    TriangleId hit;
    int node;
    int stage, passedSurfaces;
} Path;
typedef union {
    Path path;
    char bytes[rayStateBytes];
} StoredPath;
typedef char PathsFitTheirPlaces[sizeof(StoredPath) == rayStateBytes ? 1 : -1];

__global Path* getPath(__global void* paths) { return &((__global StoredPath*)paths)[get_global_id(0)].path; }
int isShadowRay(__global const Path* path) { return path->ray.flags & RT_TRANSP_SHADOW; }

// The mesh that was hit, as the code of plug-ins reads it.
typedef struct {
    float worldToObjectTransform[12];
    int mapChannelOffset[mapChannels], indexStarts[mapChannels], vertexStarts[mapChannels];
    __global const int* indices;
    __global const float* vertices;
} MeshView;

void viewMesh(Scene scene, const RayState* rayState, MeshView* view) {
    for (int i = 0; i < 12; i++)
        view->worldToObjectTransform[i] =
            rayState->hit.owner == nothingHit ? i % 4 == 0 : getWorldToObject(scene, rayState)[i];
    for (int channel = 0; channel < mapChannels; channel++) {
        const MapFace face = getMapFace(scene, rayState, channel);
        view->indices = face.indices;
        view->vertices = face.vertices;
        view->indexStarts[channel] = face.firstIndex;
        view->vertexStarts[channel] = face.firstVertex;
        // The code of plug-ins adds three times the face's number, which indexStarts has already.
        view->mapChannelOffset[channel] = -3 * (int)rayState->rayMiscParams3.w;
    }
}

#define KELO_PLUGIN_VARIABLES                                                                                \
    __global const CameraBlock* renderData = scene->camera;                                                  \
    __global const float *prms0 = scene->samplerBase2, *prms1 = scene->samplerBase3;                         \
    MeshView meshView;                                                                                       \
    viewMesh(scene, rayState, &meshView);                                                                    \
    const MeshView *node = &meshView, *mesh = &meshView;                                                     \
    __global const int* uvwIndices = meshView.indices;                                                       \
    __global const float* uvwVertices = meshView.vertices;                                                   \
    const int *uvwIndicesPtrs = meshView.indexStarts, *uvwVerticesPtrs = meshView.vertexStarts;              \
    float4 normal = rayState->rayHitNormal, viewDir = rayState->rayViewDir;                                  \
    int backSide = rayState->backSide;                                                                       \
    const int reflectCaustics = renderData->reflectCaustics, refractCaustics = renderData->refractCaustics;

// Whether a diffuse ray that leaves the hit may find the same lights as the light sample.
int sharesLights(Scene scene, const RayState* rayState) {
    return RAY_STATE_GI_DEPTH < scene->camera->numGIBounces &&
           scene->camera->giFindsLights[RAY_STATE_GI_DEPTH > 0.0f];
}

// Ends the work on a surface, after this has made the path's next ray. shared: what sharesLights has
// answered. giDepth: the count of diffuse bounces before this one.
void finishSurface(Scene scene, RayState* rayState, int rayGenerated, int shared, float giDepth) {
    enum { noRay, newRay, straightOn };
    if (rayGenerated == noRay) RAY_STATE_SET_FLAG(RT_INACTIVE);
    if (rayGenerated == straightOn) goStraightOn(rayState);
    if (rayGenerated == newRay && !shared) RAY_STATE_SET_FLAG(RT_NO_LIGHTS);
    if (RAY_STATE_GI_DEPTH > giDepth) {
        rayState->rayMultResult *= scene->camera->giMultiplier[giDepth > 0.0f];
        rayState->maxt = fmin(rayState->maxt, scene->camera->giDistance);
    }
}

#ifndef KELO_TEMPLATE

KELO_PARAMS_KERNEL

// results: four arrays of count numbers, the distances, the weights of corner 2, those of corner 1, and the
// triangles.
__kernel void traceRayPacket(__global const float4* origins, __global const float4* directions,
                             __global const float* minDistances, __global const float* maxDistances,
                             __global const int* skipped, __global float* results,
                             __global const StaticTriangle* triangles, __global const TreeNode* nodes,
                             __global const int* leafFaces, float4 low, float4 high, int count) {
    const int i = get_global_id(0);
    if (i >= count) return;
    const Tree tree = {staticSet, 0, nodes, triangles, 0, 0, leafFaces, low, high};
    const TriangleId skip = {staticSet, skipped[i]};
    Query query = makeQuery(withAlpha(origins[i], 0.0f), withAlpha(directions[i], 0.0f), minDistances[i],
                            maxDistances[i], skip);
    intersectTree(&tree, &query);
    results[i] = query.maxt;
    results[count + i] = query.weight2;
    results[2 * count + i] = query.weight1;
    results[3 * count + i] = query.hit.triangle;
}

__kernel void generatePrimaryRay(__global void* paths, __global const void* params,
                                 __global const float4* samples) {
    __global Path* path = getPath(paths);
    const float4 sample = samples[get_global_id(0)];
    RayState ray;
    const int hasRay = beginPath((Scene)params, &ray, sample);
    path->ray = ray;
    path->lightOnItsWay = ZERO;
    path->stage = hasRay && sample.z >= 0.0f ? pathTraces : pathDone;
}

__kernel void traceCurrentRay(__global void* paths, __global const void* params) {
    __global Path* path = getPath(paths);
    if (path->stage != pathTraces) return;
    RayState ray = path->ray;
    path->stage = !traceRay((Scene)params, &ray) ? pathMetSky
                  : ray.light >= 0               ? pathMetLight
                                                 : pathMetSurface;
    path->ray = ray;
}

// Matt grey, for surfaces whose material has no code.
__kernel void shadeDefaultMtl(__global void* paths, __global const void* params) {
    __global Path* path = getPath(paths);
    if (path->stage != pathMetSurface || path->ray.material != noMaterial) return;
    if (isShadowRay(path)) {
        path->lightOnItsWay = ZERO;
        return;
    }
    Scene scene = (Scene)params;
    RayState ray = path->ray, *rayState = &ray;
    const float side = ray.backSide ? -1.0f : 1.0f, giDepth = RAY_STATE_GI_DEPTH;
    const float4 normal = ray.rayHitNormal * side, geomNormal = ray.rayHitGeomNormal * side;
    const float cosine =
        dot(geomNormal, path->light.dir) > 0.0f ? fmax(dot(normal, path->light.dir), 0.0f) : 0.0f;
    const int shared = sharesLights(scene, rayState);
    ray.rayMultResult *= 0.5f;
    path->lightOnItsWay = ray.rayMultResult * path->light.amount * (cosine * path->light.diffuse) *
                          (shared ? powerHeuristic(path->light.density, 2.0f * cosine) : 1.0f);

    const float2 uv = draw(scene, rayState, drawDirection);
    const float4 inFrame = getDiffuseDir(uv.x, uv.y), dir = turnTo(normal, inFrame);
    makeSpawnedRay(rayState, RT_GI | RT_PATH_GI, dir, 0.0f, UNLIMITED);
    RAY_STATE_DENSITY_SQR = squared(2.0f * inFrame.z);
    RAY_STATE_DEPTH += 1.0f;
    RAY_STATE_GI_DEPTH += 1.0f;
    finishSurface(scene, rayState, giDepth < scene->camera->numGIBounces && dot(dir, geomNormal) > 0.0f,
                  shared, giDepth);
    path->ray = ray;
}

void beginShadow(__global Path* path, RayState* ray) {
    path->origin = ray->rayOrigin;
    path->dir = ray->rayDir;
    path->dPdx = ray->dPdx;
    path->dPdy = ray->dPdy;
    path->mint = ray->mint;
    path->maxt = ray->maxt;
    path->passedUntil = ray->passedUntil;
    path->hit = ray->hit;
    path->node = ray->node;
    path->passedSurfaces = 0;
    const LightSample light = path->light;
    makeShadowRay(ray, &light);
}

void receiveLight(__global Path* path, RayState* ray) {
    ray->result += withAlpha(path->lightOnItsWay, 0.0f);
    path->lightOnItsWay = ZERO;
}

void endShadow(__global Path* path, RayState* ray) {
    if (path->stage != pathMetSky) path->lightOnItsWay = ZERO;
    receiveLight(path, ray);
    ray->rayOrigin = path->origin;
    ray->rayDir = path->dir;
    ray->dPdx = path->dPdx;
    ray->dPdy = path->dPdy;
    ray->mint = path->mint;
    ray->maxt = path->maxt;
    ray->passedUntil = path->passedUntil;
    ray->hit = path->hit;
    ray->node = path->node;
    ray->flags &= ~RT_TRANSP_SHADOW;
}

// busy becomes 1 where any path needs another round.
__kernel void chooseLighting(__global void* paths, __global const void* params, __global int* busy) {
    __global Path* path = getPath(paths);
    if (path->stage == pathDone) return;
    __global const RenderBlock* render = ((Scene)params)->render;
    RayState ray = path->ray;
    const int hasLight = largest(fabs(path->lightOnItsWay)) > 0.0f;
    if (!isShadowRay(path)) {
        if (++ray.surfaces >= render->mostPassedSurfaces + render->mostBounces) ray.flags |= RT_INACTIVE;
        if (hasLight && path->light.castsShadows)
            beginShadow(path, &ray);
        else
            receiveLight(path, &ray);
    } else if (path->stage == pathMetSky || !hasLight ||
               ++path->passedSurfaces >= render->mostPassedSurfaces) {
        endShadow(path, &ray);
    } else {
        goStraightOn(&ray);
    }
    path->stage = ray.flags & RT_TRANSP_SHADOW || !(ray.flags & RT_INACTIVE) ? pathTraces : pathDone;
    path->ray = ray;
    if (path->stage != pathDone) *busy = 1;
}

__kernel void getResult(__global void* paths, __global float4* results) {
    const RayState ray = getPath(paths)->ray;
    storePathResult(&ray, results + 2 * get_global_id(0));
}

#endif
