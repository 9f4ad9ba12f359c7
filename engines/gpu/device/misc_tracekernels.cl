// Traces one ray of a path, and tells the path's state what the ray has met.

#ifndef KELO_MISC_TRACEKERNELS
#define KELO_MISC_TRACEKERNELS
#include "dynamic_bvh.cl"

__global const NodeRecord* getHitNode(Scene scene, const RayState* rayState) {
    return (rayState->hit.owner == movingSet ? scene->movingNodes : scene->nodes) + rayState->node;
}
__global const float* getWorldToObject(Scene scene, const RayState* rayState) {
    return rayState->hit.owner >= 0 ? scene->instances[rayState->hit.owner].worldToObjectTransform
                                    : getHitNode(scene, rayState)->worldToObjectTransform;
}
__global const float* getObjectToWorld(Scene scene, const RayState* rayState) {
    return rayState->hit.owner >= 0 ? scene->instances[rayState->hit.owner].transform
                                    : getHitNode(scene, rayState)->transform;
}

float4 interpolate(const RayState* rayState, __global const int* corners, __global const float* values,
                   int stride) {
    const float weight1 = rayState->rayHit_bary_v, weight2 = rayState->rayHit_bary_u;
    return loadVector(values + stride * corners[0]) * (1.0f - weight1 - weight2) +
           loadVector(values + stride * corners[1]) * weight1 +
           loadVector(values + stride * corners[2]) * weight2;
}

// The corners of the hit face on a map: indices[firstIndex + k] counts vertices from vertices[firstVertex].
typedef struct {
    __global const int* indices;
    __global const float* vertices;
    int firstIndex, firstVertex;
} MapFace;

MapFace getMapFace(Scene scene, const RayState* rayState, int channel) {
    const int owner = rayState->hit.owner, moving = owner == movingSet;
    MapFace face = {owner >= 0 ? scene->dynamicUVWIndices
                    : moving   ? scene->movingUVWIndices
                               : scene->uvwIndices,
                    owner >= 0 ? scene->dynamicUVWs
                    : moving   ? scene->movingUVWs
                               : scene->uvws,
                    0, 0};
    if (owner == nothingHit || channel < 0 || channel >= mapChannels) return face;
    if (owner >= 0) {
        __global const DynamicMesh* mesh = scene->dynamicMeshes + scene->instances[owner].mesh;
        if (mesh->firstUVWIndex[channel] < 0) return face;
        face.firstIndex = mesh->firstUVWIndex[channel];
        face.firstVertex = mesh->firstUVW[channel];
    } else {
        __global const MeshRecord* meshes = moving ? scene->movingMeshes : scene->meshes;
        const int offset = meshes[getHitNode(scene, rayState)->mesh].mapChannelOffset[channel];
        if (offset < 0) return face;
        face.firstIndex = (moving ? scene->movingUVWIndexStarts : scene->uvwIndexStarts)[channel] + offset;
        face.firstVertex = (moving ? scene->movingUVWStarts : scene->uvwStarts)[channel];
    }
    face.firstIndex += 3 * rayState->face;
    return face;
}

// describeStoredFace and describeInstanceFace tell of the hit face: its triangle in the world, and in
// rayState its material, light and smooth normal. They return whether it is mirrored.
int describeStoredFace(Scene scene, RayState* rayState, Triangle* triangle) {
    const int moving = rayState->hit.owner == movingSet, index = rayState->hit.triangle;
    const Tree tree = moving ? getMotionTree(scene) : getStaticTree(scene);
    *triangle = getTriangle(&tree, index);
    __global const NodeRecord* node = getHitNode(scene, rayState);
    rayState->face = (moving ? scene->movingTriangleIds : scene->triangleIds)[index] - node->firstId;
    rayState->material = scene->triangleMaterials[index + (moving ? scene->render->triangleCount : 0)];
    rayState->light = (moving ? scene->movingNodeLights : scene->nodeLights)[rayState->node];
    const int offset = (moving ? scene->movingMeshes : scene->meshes)[node->mesh].normalOffset;
    rayState->rayHitNormal = ZERO;
    if (offset >= 0) {
        __global const int* corners = (moving ? scene->movingNormalIndices : scene->normalIndices) + offset;
        __global const float* normals = moving ? scene->movingNormals : scene->normals;
        const float4 normal = interpolate(rayState, corners + 3 * rayState->face, normals, 3);
        rayState->rayHitNormal = transformVector(node->normalMatrix, normal);
    }
    return node->mirrored;
}

int describeInstanceFace(Scene scene, RayState* rayState, Triangle* triangle) {
    __global const DynamicInstance* instance = scene->instances + rayState->hit.owner;
    __global const DynamicMesh* mesh = scene->dynamicMeshes + instance->mesh;
    const int face = rayState->face = rayState->hit.triangle;
    const Tree tree = getInstanceTree(scene, rayState->hit.owner);
    const Triangle own = getTriangle(&tree, face);
    triangle->corner = transformPoint(instance->transform, own.corner);
    triangle->edge1 = transformVector(instance->transform, own.edge1);
    triangle->edge2 = transformVector(instance->transform, own.edge2);
    rayState->material =
        instance->isMulti ? scene->dynamicFaceMaterials[instance->faceMaterials + face] : instance->material;
    rayState->light = -1;
    const float4 normal =
        interpolate(rayState, scene->dynamicNormalIndices + mesh->firstNormalIndex + 3 * face,
                    scene->dynamicNormals + mesh->firstNormal, mesh->normalStride);
    rayState->rayHitNormal = transformVector(instance->normalMatrix, normal);
    return instance->mirrored;
}

// Returns where the ray through the next pixel meets the plane of the hit.
float4 carryToSurface(const RayState* rayState, float4 origin, float4 dir) {
    const float4 beside = origin + dir * rayState->hitDistance;
    const float slant = dot(rayState->rayDir, rayState->rayHitGeomNormal);
    if (fabs(slant) < 1e-3f) return beside;
    return beside - rayState->rayDir * (dot(beside, rayState->rayHitGeomNormal) / slant);
}

// Returns the way to the next pixel, across the ray. step: dPdx or dPdy
float4 getViewAxis(const RayState* rayState, float4 step) {
    return unit(step - rayState->rayViewDir * dot(step, rayState->rayViewDir));
}

// False: the ray has met nothing.
SHARED int traceRay(Scene scene, RayState* rayState) {
    Query query =
        makeQuery(rayState->rayOrigin, rayState->rayDir, rayState->mint, rayState->maxt, rayState->hit);
    query.passedUntil = rayState->passedUntil;
    query.skipNode = rayState->node;
    query.isInside = rayState->isInside;
    const float4 size = fabs(query.origin + query.dir);
    if (size.x + size.y + size.z < UNLIMITED)
        intersectScene(scene, &query); // a ray with NaN or infinity would visit every leaf
    rayState->hit = query.hit;
    rayState->node = query.hitNode;
    rayState->hitDistance = query.maxt - query.room;
    rayState->touches = rayState->hitDistance < rayState->passedUntil;
    rayState->rayViewDir = rayState->rayDir;
    if (query.hit.owner == nothingHit) return 0;

    rayState->rayHit_bary_v = query.weight1;
    rayState->rayHit_bary_u = query.weight2;
    Triangle triangle;
    const int mirrored = query.hit.owner >= 0 ? describeInstanceFace(scene, rayState, &triangle)
                                              : describeStoredFace(scene, rayState, &triangle);
    const float4 normal = unit(cross(unit(triangle.edge1), unit(triangle.edge2))) * (mirrored ? -1.0f : 1.0f);
    const float4 smooth = unit(rayState->rayHitNormal);
    rayState->rayHitGeomNormal = normal;
    rayState->rayHitNormal = dot(smooth, smooth) > 0.0f ? smooth : normal;
    rayState->rayHitEdge1 = triangle.edge1;
    rayState->rayHitEdge2 = triangle.edge2;
    rayState->rayHitPoint = triangle.corner + triangle.edge1 * query.weight1 + triangle.edge2 * query.weight2;
    rayState->rayMiscParams3.w = rayState->face;
    rayState->backSide = dot(rayState->rayDir, normal) > 0.0f;
    const float4 reach = fabs(triangle.corner) + fabs(triangle.edge1) + fabs(triangle.edge2);
    rayState->lift = 2e-6f * dot(fabs(normal), reach) + 2e-7f * largest(fabs(rayState->rayHitPoint));
    rayState->dPdx = carryToSurface(rayState, rayState->dPdx, rayState->dDdx);
    rayState->dPdy = carryToSurface(rayState, rayState->dPdy, rayState->dDdy);
    return 1;
}

#endif
