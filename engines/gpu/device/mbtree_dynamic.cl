// Tests one instance of a mesh on demand. The ray goes into the mesh's space with its direction unscaled, so
// that distances are those of the world.

#ifndef KELO_MBTREE_DYNAMIC
#define KELO_MBTREE_DYNAMIC
#include "mbtree.cl"

Tree getInstanceTree(Scene scene, int instance) {
    __global const DynamicMesh* mesh = scene->dynamicMeshes + scene->instances[instance].mesh;
    Tree tree = {instance,
                 mesh->moving,
                 0,
                 0,
                 0,
                 0,
                 scene->dynamicLeafFaces + mesh->firstLeafFace,
                 loadVector(mesh->box),
                 loadVector(mesh->box + 3)};
    if (mesh->moving) {
        tree.motionNodes = scene->dynamicMotionNodes + mesh->firstNode;
        tree.movingTriangles = scene->dynamicMovingTriangles + mesh->firstTriangle;
    } else {
        tree.nodes = scene->dynamicNodes + mesh->firstNode;
        tree.triangles = scene->dynamicTriangles + mesh->firstTriangle;
    }
    return tree;
}

void intersectInstance(Scene scene, int index, Query* query) {
    __global const DynamicInstance* instance = scene->instances + index;
    if (instance->mesh < 0 || instance->startTime > 0.0f) return;
    const Tree tree = getInstanceTree(scene, index);
    const float4 origin = query->origin, dir = query->dir;
    query->origin = transformPoint(instance->worldToObjectTransform, origin);
    query->dir = transformVector(instance->worldToObjectTransform, dir);
    intersectTree(&tree, query);
    query->origin = origin;
    query->dir = dir;
}

#endif
