/*
 * Checks triangles against single rays, packets of rays and splitting planes, with shapes simple
 * enough to work out each answer by hand. The sub-triangles hold only a parent and an id, so their
 * geometry comes from Owner by index, while the other triangles carry their own corners or motion.
 * Expected distances follow from the height of a ray's start above the triangle's plane.
 */
#include "geometry/mesh/triangles.h"

#include <gmock/gmock.h>

using namespace KUtils;
using testing::ElementsAre;

namespace {

// Answers for triangles that keep no corners.
struct Owner : GeometryGenerator {
    // With ids from 40 on, id 41 means index 1, the triangle in the plane z = 1. An id taken for
    // an index would put it at z = 41.
    int getFirstTriangleID() const { return 40; }
    void getTriangleCorners(int i, Vector p[3]) const {
        p[0] = Vector(0, 0, float(i));
        p[1] = p[0] + Vector(1, 0, 0);
        p[2] = p[0] + Vector(0, 1, 0);
    }
    // The triangle rises by 1 between times 0.5 and 1, so it changes by 2 per unit of time, and
    // its start, taken back to time 0, lies at z = i - 1.
    TriangleMotion getTriangleMotion(int i) const {
        Vector from[3], to[3];
        getTriangleCorners(i, from);
        for (int k = 0; k < 3; k++) to[k] = from[k] + Vector(0, 0, 1);
        return TriangleMotion(from, to, 0.5f, 1);
    }
};

RayQuery rayDown(double x, double y, float time = 0, double far = 10) {
    RayQuery ray;
    const double from[3] = {x, y, 5};
    const float along[3] = {0, 0, -1};
    ray.set(from, along, 0, far, time);
    return ray;
}

TEST(Triangles, MeetRays) {
    Owner owner;
    StaticSubTriangle<Owner, 0x2002> triangle;
    triangle.parent = &owner;
    triangle.id = 41;
    struct Case {
        RayQuery ray;
        bool hit;
    };
    // In order: inside, on a corner, on the long edge, outside because 0.6 + 0.6 exceeds 1, and a
    // ray that ends at 4, just where the triangle is. The last two are set up below.
    Case cases[] = {{rayDown(0.25, 0.25), true},      {rayDown(0, 0), true},
                    {rayDown(0.5, 0.5), true},        {rayDown(0.6, 0.6), false},
                    {rayDown(0.2, 0.2, 0, 4), false}, {rayDown(0.2, 0.2), false},
                    {rayDown(0.2, 0.2), false}};
    cases[5].ray.skipFaceId = 41;
    cases[6].ray.flags = 1;
    triangle.id = 41;
    for (Case& one : cases) {
        const bool last = &one == &cases[6];
        // Going up from z = -5 the ray would reach the plane at distance 6, well within its range,
        // so the miss can only come from the side test.
        if (last) {
            // along the normal
            one.ray.direction[2] = 1;
            one.ray.origin[2] = -5;
        }
        EXPECT_EQ(triangle.intersect(one.ray), one.hit) << &one - cases;
        // A miss has to leave the distance as it was, at 1e18.
        EXPECT_EQ(one.ray.hitDistance, one.hit ? 4 : 1e18);
    }
    EXPECT_EQ(triangle.getGeomNormal(cases[0].ray), Vector(0, 0, 1));

    MovingSubTriangle<Owner, 0x2003> moving;
    moving.parent = &owner;
    moving.id = 40;
    // Before, at the start of, within and at the end of the interval [0.5, 1). At 0.75 the
    // triangle is at z = -1 + 2 * 0.75 = 0.5, which is 4.5 below the ray's start.
    for (const float time : {0.25f, 0.5f, 0.75f, 1.0f}) {
        RayQuery ray = rayDown(0.2, 0.2, time);
        const bool there = time >= 0.5f && time < 1;
        EXPECT_EQ(moving.intersect(ray), there) << time;
        EXPECT_FLOAT_EQ(float(ray.hitDistance), there ? 6 - 2 * time : 1e18f);
    }
}

TEST(Triangles, MeetPacketsFromBothSides) {
    StaticTriangle triangle;
    triangle.corner[1] = {1, 0, 0};
    triangle.corner[2] = {0, 1, 0};
    triangle.id = 3;
    auto packet = std::make_unique<RayPacket>();
    double starts[packetSize] = {}, ends[3] = {10, 10, 10};
    const uint8_t rays[3] = {5, 6, 7};
    for (const int r : rays) {
        packet->origin[0][r] = packet->origin[1][r] = 0.25f;
        // All three rays reach the plane z = 0 at distance 2, ray 5 from above and the others from
        // below.
        packet->origin[2][r] = r == 5 ? 2 : -2;
        packet->direction[2][r] = r == 5 ? -1 : 1;
        packet->hits.hitDistance[r] = r == 7 ? 1 : 1e18; // the last one has met something nearer
    }
    // The result is 1 although two rays hit, so it is not their number.
    EXPECT_EQ(triangle.intersectPacket(*packet, packet->hits, starts, ends, rays, 3), 1);
    EXPECT_THAT(std::vector(packet->hits.hitFlag + 5, packet->hits.hitFlag + 8), ElementsAre(1, 1, 0));
    EXPECT_EQ(packet->hits.hitFaceId[6], 3u);
    EXPECT_EQ(packet->hits.hitDistance[7], 1);
}

TEST(Triangles, SplitAtPlanes) {
    StaticTriangle triangle;
    triangle.corner[0] = {-1, 0, 0};
    triangle.corner[1] = {1, 0, 0};
    triangle.corner[2] = {0, 1, 0};
    StaticBox below, above;
    triangle.splitBBox(0, 0, below, above);
    for (const StaticBox* box : {&below, &above})
        EXPECT_EQ(box->max[1], 1) << "the corner in the plane is on both sides";
    EXPECT_EQ(below.min[0], -1);
    EXPECT_EQ(below.max[0], 0);
    // Two edges cross y = 0.5 halfway, at x = 0.5 and x = -0.5.
    triangle.splitBBox(1, 0.5f, below, above);
    EXPECT_EQ(above.min[0], -0.5f);
    EXPECT_EQ(above.max[0], 0.5f);

    MovingTriangle moving;
    const Vector to[3] = {{-1, 0, 0}, {1, 0, 4}, {0, 1, 0}};
    moving.motion = TriangleMotion(triangle.corner, to, 0, 1);
    MovingBox early, late;
    // Only corner 1 moves, by 4 along z, so the plane at 2 cuts its two edges halfway, where the
    // starts have x = 0 and x = 0.5.
    moving.splitBBox(2 | 4, 2, early, late); // by velocity
    EXPECT_EQ(early.d.max[2], 2);
    EXPECT_EQ(early.b.min[0], -1);
    EXPECT_EQ(late.b.min[0], 0);
    EXPECT_EQ(late.d.max[2], 4);
    EXPECT_EQ(late.t1, 1);
}

} // namespace
