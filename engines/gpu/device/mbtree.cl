// The nearest triangle in a tree of planes. Devices render the moment at which the shutter opens: there the
// planes of a tree over moving triangles stand where their records say.

#ifndef KELO_MBTREE
#define KELO_MBTREE
#include "cl_raystate.cl"

typedef struct {
    float4 corner, edge1, edge2;
} Triangle;

// A tree over still or over moving triangles. It has one pair of nodes and triangles, as isMoving tells; the
// other is null.
typedef struct {
    int owner, isMoving;
    __global const TreeNode* nodes;
    __global const StaticTriangle* triangles;
    __global const MotionTreeNode* motionNodes;
    __global const MovingTriangle* movingTriangles;
    __global const int* leafFaces;
    float4 low, high;
    __global const int* faceNodes; // the node of each face; null: all are of one object
    __global const NodeRecord* nodeRecords;
} Tree;

typedef struct {
    float4 origin, dir;
    float mint, maxt; // each hit shortens maxt
    TriangleId skip, hit;
    float weight1, weight2;
    float passedUntil; // up to this distance, the object of `skip` is left out
    int skipNode, hitNode;
    // For a ray inside a refracting object: by how much maxt is larger than the distance of the hit, as that
    // is inexact; and whether the ray would enter an object there.
    int isInside;
    float room;
    int enters;
} Query;

Query makeQuery(float4 origin, float4 dir, float mint, float maxt, TriangleId skip) {
    const Query query = {origin, dir, mint, maxt, skip, {nothingHit, -1}, 0.0f, 0.0f};
    return query;
}

float4 loadSpaced(__global const SpacedVector* v) { return vector(v->x, v->y, v->z); }

// Returns a face of the tree. A moving one that appears after the shutter has opened shrinks to a point.
Triangle getTriangle(const Tree* tree, int face) {
    if (!tree->isMoving) {
        __global const StaticTriangle* record = tree->triangles + face;
        const Triangle still = {loadVector(record->corner), loadVector(record->edge1),
                                loadVector(record->edge2)};
        return still;
    }
    __global const SpacedVector* start = tree->movingTriangles[face].start;
    const float there = tree->movingTriangles[face].startTime <= 0.0f;
    const Triangle moving = {loadSpaced(start), loadSpaced(start + 1) * there, loadSpaced(start + 2) * there};
    return moving;
}

// Whether a ray that is inside an object meets a triangle before its hit so far. Where objects touch there is
// no air between them: the ray enters the next one before it leaves the first. scale: as in
// intersectTriangle.
int isMetFirst(const Tree* tree, int node, const Triangle* triangle, float t, float scale, Query* query) {
    const float4 normal = cross(triangle->edge1, triangle->edge2);
    const float4 reach = fabs(triangle->corner) + fabs(triangle->edge1) + fabs(triangle->edge2);
    const float steepest = 10.0f / (length(normal) * length(query->dir)); // flatter rays get no more room
    const float room = 2e-6f * dot(fabs(normal), reach) * fmin(fabs(scale), steepest);
    const int isMirrored = tree->nodeRecords && tree->nodeRecords[node].mirrored;
    const int enters = (scale > 0.0f) != isMirrored;
    const float nearest = query->maxt - query->room;
    const int isOther = tree->owner != query->hit.owner || node != query->hitNode;
    const int touches = query->hit.owner != nothingHit && isOther && t > nearest - room;
    if (touches && enters != query->enters ? query->enters : t >= nearest) return 0;
    query->room = room;
    query->enters = enters;
    return 1;
}

// Triangles are taken a trace too large, so that no ray slips between neighbours.
void intersectTriangle(const Tree* tree, int face, Query* query) {
    const float overlap = 2e-6f;
    if (face == query->skip.triangle && tree->owner == query->skip.owner) return;
    const Triangle triangle = getTriangle(tree, face);
    const float4 p = cross(query->dir, triangle.edge2), from = query->origin - triangle.corner;
    const float scale = 1.0f / dot(triangle.edge1, p);
    const float weight1 = dot(from, p) * scale;
    if (!(weight1 >= -overlap && weight1 <= 1.0f + overlap)) return;
    const float4 q = cross(from, triangle.edge1);
    const float weight2 = dot(query->dir, q) * scale, t = dot(triangle.edge2, q) * scale;
    if (!(weight2 >= -overlap && weight1 + weight2 <= 1.0f + overlap && t > query->mint && t < query->maxt))
        return;
    const int node = tree->faceNodes ? tree->faceNodes[face] : 0;
    if (t < query->passedUntil && tree->owner == query->skip.owner && node == query->skipNode) return;
    if (query->isInside && !isMetFirst(tree, node, &triangle, t, scale, query)) return;
    query->maxt = t + query->room;
    query->hitNode = node;
    query->hit.owner = tree->owner;
    query->hit.triangle = face;
    query->weight1 = weight1;
    query->weight2 = weight2;
}

float4 getInverse(float4 dir) {
    const float least = 1e-20f;
    return vector(1.0f / (fabs(dir.x) > least ? dir.x : least), 1.0f / (fabs(dir.y) > least ? dir.y : least),
                  1.0f / (fabs(dir.z) > least ? dir.z : least));
}

// Distances to planes are given this much room on either side, as triangles often lie in such a plane.
#define SLACK 1.000002f

// The part of the ray within a box; it is empty where x > y.
float2 clipToBox(const Query* query, float4 inverse, float4 low, float4 high) {
    const float4 a = (low - query->origin) * inverse, b = (high - query->origin) * inverse;
    return (float2)(fmax(largest(fmin(a, b)) / SLACK, query->mint),
                    fmin(-largest(-fmax(a, b)) * SLACK, query->maxt));
}

typedef struct {
    int isLeaf;
    int axis, child;
    float split;
    int first, count;
} Plane;

Plane getPlane(const Tree* tree, int index) {
    const int split = tree->isMoving ? tree->motionNodes[index].split : tree->nodes[index].split;
    const int child = tree->isMoving ? tree->motionNodes[index].child : tree->nodes[index].child;
    Plane plane = {(child & 3) == leafAxis, child & 3, child >> 2, as_float(split), split, child >> 2};
    if (tree->isMoving) {
        plane.isLeaf = (split & motionLeafMark) == motionLeafMark;
        plane.first = child;
        plane.count = split & ~motionLeafMark;
    }
    return plane;
}

enum { deepestTree = 64 }; // the builder stops at 60

SHARED void intersectTree(const Tree* tree, Query* query) {
    const float4 inverse = getInverse(query->dir);
    float2 span = clipToBox(query, inverse, tree->low, tree->high);
    if (!(span.x <= span.y)) return;
    int waiting[deepestTree];
    float2 waitingSpans[deepestTree];
    int depth = 0, node = 0;
    for (;;) { // children stand behind their parents, so the walk ends
        const Plane plane = getPlane(tree, node);
        if (plane.isLeaf) {
            for (int i = 0; i < plane.count; i++)
                intersectTriangle(tree, tree->leafFaces[plane.first + i], query);
            do {
                if (depth == 0) return;
                node = waiting[--depth];
                span = waitingSpans[depth];
            } while (span.x > query->maxt);
        } else if (plane.axis == timeAxis) {
            node = plane.child + (plane.split <= 0.0f);
        } else {
            const float step = component(inverse, plane.axis);
            const float t = (plane.split - component(query->origin, plane.axis)) * step;
            const int first = plane.child + (step < 0.0f), second = plane.child + (step >= 0.0f);
            node = t * SLACK < span.x ? second : first;
            if (node == second || t > span.y * SLACK || depth == deepestTree) continue;
            waiting[depth] = second;
            waitingSpans[depth++] = (float2)(fmax(t / SLACK, span.x), span.y);
            if (t > 0.0f) span.y = fmin(t * SLACK, span.y); // else the ray may run along the plane
        }
    }
}

Tree getStaticTree(Scene scene) {
    __global const float* box = scene->render->box;
    const Tree tree = {staticSet,
                       0,
                       scene->treeNodes,
                       scene->triangles,
                       0,
                       0,
                       scene->leafFaces,
                       loadVector(box),
                       loadVector(box + 4),
                       scene->triangleNodes,
                       scene->nodes};
    return tree;
}

Tree getMotionTree(Scene scene) {
    __global const float* box = scene->render->movingBox;
    const Tree tree = {movingSet,
                       1,
                       0,
                       0,
                       scene->motionNodes,
                       scene->movingTriangles,
                       scene->motionLeafFaces,
                       loadVector(box),
                       loadVector(box + 4),
                       scene->movingTriangleNodes,
                       scene->movingNodes};
    return tree;
}

#endif
