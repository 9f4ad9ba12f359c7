#pragma once

// For programs that link this library; the renderer does not use it.
//
// Triangles that geometry makes on demand, in large numbers, and hands to a collector.

#include <kelo/primitive.h>

#include <array>

namespace KUtils {

// The part of a triangle below and above a plane across an axis, as boxes.
void splitBounds(int axis, float pos, const Vector p[3], StaticBox& below, StaticBox& above);

// Where a corner is at ray time t: start + change t, for t in [t0, t1).
struct TriangleMotion {
    float t0 = 0, t1 = 1;
    Vector start[3], change[3];

    TriangleMotion() = default;
    TriangleMotion(const Vector from[3], const Vector to[3], float t0, float t1);
    MovingBox getBox() const;
};
// With bit 2 in the axis the plane cuts the changes instead of the starts.
void splitBounds(int axis, float pos, const TriangleMotion&, MovingBox& below, MovingBox& above);

// Where a ray meets a triangle, between start and end, both excluded. Corners and edges belong to the
// triangle. frontOnly: the triangle's normal has to point against the ray.
struct TriangleMeeting {
    double distance;
    float bary[3];
    bool find(const Vector p[3], const double origin[3], const float direction[3], double start, double end,
              bool frontOnly);
};

// Corners is the derived class. It has bool getCorners(float time, Vector p[3]), which returns false when the
// triangle does not exist at that time.
template<class Corners, class Box> class TrianglePrimitive : public BunchPrimitive<Box> {
public:
    Vector getGeomNormal(const RayQuery& ray) override { return normalAt(ray.time); }
    Vector getGeomNormalPacket(const RayPacket& packet, const PacketHits&, int ray) override {
        return normalAt(packet.time[ray & 0xff]);
    }
    bool isSplittable() override { return true; }

    int intersect(RayQuery& ray) override {
        Vector p[3];
        TriangleMeeting hit;
        if (this->id == ray.skipFaceId || !corners().getCorners(ray.time, p) ||
            !hit.find(p, ray.origin, ray.direction, ray.segStart, ray.segEnd, ray.getSideMode()))
            return 0;
        ray.hitDistance = hit.distance;
        ray.hitPrimitive = this;
        ray.hitFaceId = this->id;
        std::copy_n(hit.bary, 3, ray.hitBary);
        return 1;
    }

private:
    Corners& corners() { return static_cast<Corners&>(*this); }
    Vector normalAt(float time) {
        Vector p[3];
        return corners().getCorners(time, p) ? cross(p[1] - p[0], p[2] - p[0]) : Vector();
    }
};

template<class Corners> class StillTrianglePrimitive : public TrianglePrimitive<Corners, StaticBox> {
public:
    StaticBox getBBox() override {
        StaticBox box;
        for (const Vector& corner : getCorners()) box.add(corner);
        return box;
    }
    void splitBBox(int axis, float pos, StaticBox& below, StaticBox& above) override {
        splitBounds(axis, pos, getCorners().data(), below, above);
    }

private:
    std::array<Vector, 3> getCorners() {
        std::array<Vector, 3> p;
        static_cast<Corners&>(*this).getCorners(0, p.data());
        return p;
    }
};

// Corners also has getMotion().
template<class Corners> class MovingTrianglePrimitive : public TrianglePrimitive<Corners, MovingBox> {
public:
    bool getCorners(float time, Vector p[3]) {
        const TriangleMotion& motion = getMotion();
        for (int k = 0; k < 3; k++) p[k] = motion.start[k] + motion.change[k] * time;
        return time >= motion.t0 && time < motion.t1;
    }
    MovingBox getBBox() override { return getMotion().getBox(); }
    void splitBBox(int axis, float pos, MovingBox& below, MovingBox& above) override {
        splitBounds(axis, pos, getMotion(), below, above);
    }

private:
    decltype(auto) getMotion() { return static_cast<Corners&>(*this).getMotion(); }
};

// StaticTriangle and MovingTriangle keep their corners themselves.
class StaticTriangle final : public StillTrianglePrimitive<StaticTriangle> {
public:
    uint32_t getTypeCode() override { return primitiveStaticGridTriangle; }
    bool getCorners(float, Vector p[3]) const {
        std::copy_n(corner, 3, p);
        return true;
    }

    Vector corner[3];
};

class MovingTriangle final : public MovingTrianglePrimitive<MovingTriangle> {
public:
    uint32_t getTypeCode() override { return primitiveStaticGridTriangle; }
    const TriangleMotion& getMotion() const { return motion; }

    TriangleMotion motion;
};

// StaticSubTriangle and MovingSubTriangle keep only their id, which counts from the first triangle of their
// owner. The owner has the corners: int getFirstTriangleID(), and void getTriangleCorners(int i, Vector p[3])
// or TriangleMotion getTriangleMotion(int i).
template<class Owner, uint32_t typeCode>
class StaticSubTriangle : public StillTrianglePrimitive<StaticSubTriangle<Owner, typeCode>> {
public:
    uint32_t getTypeCode() override { return typeCode; }
    bool getCorners(float, Vector p[3]) {
        auto& owner = static_cast<Owner&>(*this->owner());
        owner.getTriangleCorners(int(this->id) - owner.getFirstTriangleID(), p);
        return true;
    }
};

template<class Owner, uint32_t typeCode>
class MovingSubTriangle : public MovingTrianglePrimitive<MovingSubTriangle<Owner, typeCode>> {
public:
    uint32_t getTypeCode() override { return typeCode; }
    TriangleMotion getMotion() {
        auto& owner = static_cast<Owner&>(*this->owner());
        return owner.getTriangleMotion(int(this->id) - owner.getFirstTriangleID());
    }
};

} // namespace KUtils
