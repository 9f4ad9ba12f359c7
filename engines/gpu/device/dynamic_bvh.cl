// The nearest triangle of the whole scene: static, moving, or below the hierarchy of meshes on demand.

#ifndef KELO_DYNAMIC_BVH
#define KELO_DYNAMIC_BVH
#include "mbtree_dynamic.cl"

enum { deepestHierarchy = 104 }; // the builder stops at 100

void intersectHierarchy(Scene scene, Query* query) {
    const float4 inverse = getInverse(query->dir);
    int waiting[deepestHierarchy];
    int depth = 1;
    waiting[0] = 0;
    while (depth > 0) {
        __global const BoxNode* node = scene->boxNodes + waiting[--depth];
        const float2 span = clipToBox(query, inverse, loadVector(node->box), loadVector(node->box + 3));
        if (!(span.x <= span.y)) continue;
        const int axis = node->child & 3, child = node->child >> 2;
        if (axis == leafAxis) {
            for (int i = 0; i < node->split; i++)
                intersectInstance(scene, scene->boxInstances[child + i], query);
        } else if (depth + 2 <= deepestHierarchy) {
            const int backwards = component(inverse, axis) < 0.0f;
            waiting[depth++] = child + !backwards;
            waiting[depth++] = child + backwards;
        }
    }
}

SHARED void intersectScene(Scene scene, Query* query) {
    if (scene->render->triangleCount) {
        const Tree tree = getStaticTree(scene);
        intersectTree(&tree, query);
    }
    if (scene->render->movingTriangleCount) {
        const Tree tree = getMotionTree(scene);
        intersectTree(&tree, query);
    }
    if (scene->stillInstanceCount + scene->movingInstanceCount) intersectHierarchy(scene, query);
}

#endif
