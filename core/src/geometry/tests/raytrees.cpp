/*
 * Checks that a ray server finds the triangle in a ray's way and reports its distance. The
 * triangle is added, the accelerators are built, and only then is the ray sent; the callback keeps
 * what it was told about the hit.
 */
#include <kelo/rayserver.h>

#include <gtest/gtest.h>

using namespace KUtils;

namespace {

struct Nearest : IntersectCallback {
    bool onHit(RayQuery& ray, GenericPrimitive* primitive, int) override {
        hit = primitive;
        distance = ray.hitDistance;
        return false;
    }
    GenericPrimitive* hit = nullptr;
    double distance = 0;
};

TEST(DefaultRayServer, AnswersRays) {
    auto* server = newDefaultRayServer();
    float v[9] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
    server->addStaticTriangle(nullptr, 7, v);
    server->buildAccelerators(1, nullptr, nullptr, nullptr);
    RayQuery ray;
    // The ray starts at z = 2 above the inside of the triangle, which lies in z = 0, and looks
    // straight down: hence the distance 2.
    double o[3] = {0.25, 0.25, 2};
    float d[3] = {0, 0, -1};
    ray.set(o, d, 0, 1e18, 0);
    Nearest nearest;
    EXPECT_EQ(server->intersect(ray, 0, &nearest, 0), 1);
    EXPECT_EQ(nearest.distance, 2);
    deleteDefaultRayServer(server);
}

} // namespace
