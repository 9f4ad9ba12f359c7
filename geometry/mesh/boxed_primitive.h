#pragma once

// Primitives that know no more of their shape than a box, and rays that go into an object's own space.

#include <kelo/primitive.h>

namespace KUtils {

// A bit in the axis of a split: with it the plane cuts the velocities of a moving box instead of its places.
constexpr int velocityAxes = 4;

inline void splitBox(const StaticBox& box, int axis, float pos, StaticBox& below, StaticBox& above) {
    below = above = box;
    below.max[axis] = above.min[axis] = pos;
}
inline void splitBox(const MovingBox& box, int axis, float pos, MovingBox& below, MovingBox& above) {
    below = above = box;
    const auto part = axis & velocityAxes ? &MovingBox::d : &MovingBox::b;
    splitBox(box.*part, axis % velocityAxes, pos, below.*part, above.*part);
}

inline void merge(StaticBox& box, const StaticBox& other) { box.add(other); }
inline void merge(MovingBox& box, const MovingBox& other) {
    box.t0 = std::min(box.t0, other.t0);
    box.t1 = std::max(box.t1, other.t1);
    box.b.add(other.b);
    box.d.add(other.d);
}

// Bits 0, 1 and 2 of k choose the greater x, y and z.
inline Vector boxCorner(const StaticBox& box, int k) {
    return {(k & 1 ? box.max : box.min)[0], (k & 2 ? box.max : box.min)[1], (k & 4 ? box.max : box.min)[2]};
}
StaticBox placeBox(const StaticBox&, const TraceTransform&);
// The box on its way from one placement, at ray time t0, to the other, at t1.
MovingBox placeBox(const StaticBox&, const TraceTransform& from, const TraceTransform& to, float t0,
                   float t1);

// A primitive that stays a box until a ray reaches it, and may become one again when memory is short.
template<class Box> class OnDemandPrimitive : public DynamicPrimitive<Box> {
public:
    int isManaged() override { return 1; }
    Box getBBox() override { return bounds; }
    bool isSplittable() override { return false; }
    void splitBBox(int axis, float pos, Box& below, Box& above) override {
        splitBox(bounds, axis, pos, below, above);
    }

    Box bounds;
};

// Stands for all faces of a tree while its owner, an OnDemandPrimitive, is expanded.
template<class Box> class TreePrimitive : public BunchPrimitive<Box> {
public:
    Box getBBox() override { return static_cast<DynamicPrimitive<Box>*>(this->parent)->getBBox(); }
    bool isSplittable() override { return false; }
    void splitBBox(int axis, float pos, Box& below, Box& above) override {
        splitBox(getBBox(), axis, pos, below, above);
    }

    // Inserts the tree under the same id each time: by that id rays know on which face they start.
    void enter(DynamicRaycaster<Box>& collector, int thread, DynamicPrimitive<Box>& owner) {
        collector.insert(thread, this, &owner, this->id ? int(this->id) : collector.newRayID());
    }

protected:
    // Calls query(ray) with the ray in the object's space. Its direction keeps the length that the transform
    // gives it, so that distances are the same in both spaces. Faces are met from both sides.
    template<class Query>
    int intersectIn(const TraceTransform& worldToObject, RayQuery& ray, const Query& query) {
        const TracePoint origin = worldToObject * TracePoint(ray.origin);
        const Vector direction = worldToObject.m * Vector(ray.direction);
        RayQuery local;
        local.set(&origin.x, &direction.x, ray.segStart, std::min(ray.segEnd, ray.hitDistance), ray.time);
        local.skipFaceId = ray.skipFaceId;
        local.flags = ray.flags & queryAnyBlocker;
        local.hitPrimitive = this; // tells the tree whose faces it tests
        if (!query(local)) return 0;
        static_cast<RayHit&>(ray) = local;
        ray.hitPrimitive = this;
        return 1;
    }
};

} // namespace KUtils
