/*
 * Checks the ray trees and the ray server, largely by comparing them with slow but plain answers.
 * rayFrom makes a query, meet tries one triangle and keeps the nearest distance in Expected, and
 * doubtful rays are marked there to be left out. Server wraps a ray server that has to be filled
 * with add, then built, then asked with trace. Other tests walk a wide tree with several
 * instruction sets, follow rays through the planes of a KdTree with facesAlong, and pin down the
 * order of hits, the numbering and a failed build. Random numbers come from fixed seeds, so a
 * scene can be repeated.
 */
#include "sdk/progress/simplified_progress.h"

#include <kelo/raytree/geometry_set.h>
#include <kelo/raytree/kdtree.h>
#include <kelo/resource.h>

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <thread>

using namespace KUtils;

namespace {

using Numbers = std::mt19937;

float between(Numbers& numbers, float low, float high) {
    return std::uniform_real_distribution<float>(low, high)(numbers);
}
Vector inBox(Numbers& numbers, float size) {
    // Braces evaluate from left to right, which fixes the order of the three draws and with it the
    // scenes.
    return {between(numbers, -size, size), between(numbers, -size, size), between(numbers, -size, size)};
}

struct Triangle {
    Vector a, b, c;
};
using Triangles = std::vector<Triangle>;

RayQuery rayFrom(const TracePoint& from, const Vector& along, float time = 0) {
    RayQuery ray;
    double origin[3] = {from.x, from.y, from.z};
    float direction[3] = {along.x, along.y, along.z};
    ray.set(origin, direction, 0, 1e18, time);
    return ray;
}

// The nearest hit by trying all, the plain way. Rays too near to an edge are nobody's business here.
struct Expected {
    // The same as the end of the rays from rayFrom, so a miss has one value on both sides of a
    // comparison.
    double distance = 1e18;
    // Set by a doubtful triangle even if it lies behind the nearest hit, and not taken back for
    // this ray.
    bool unsure = false;
};
// Solves for the weights u and v and the distance in double. For the triangle (0,0,0), (1,0,0),
// (0,1,0) and a ray from (0.25, 0.25, 10) along (0, 0, -1): slope = -1, u = v = 0.25, distance =
// 10. The direction is taken from the query, so distances are on the scale of the server's.
void meet(const Triangle& t, const RayQuery& ray, Expected& nearest) {
    TracePoint o(ray.origin), d(ray.direction[0], ray.direction[1], ray.direction[2]);
    TracePoint p = TracePoint(t.a) - o, e1 = TracePoint(t.b) - TracePoint(t.a),
               e2 = TracePoint(t.c) - TracePoint(t.a);
    auto cross = [](const TracePoint& a, const TracePoint& b) {
        return TracePoint(a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x);
    };
    auto dot = [](const TracePoint& a, const TracePoint& b) { return a.x * b.x + a.y * b.y + a.z * b.z; };
    TracePoint n = cross(e1, e2), q = cross(p, d);
    double slope = dot(d, n);
    // The negation catches NaN as well: corners that are not finite, triangles without an area and
    // rays along the plane have no hit.
    if (!(n.length() >= 1e-12 && n.length() < 1e30) || slope == 0) return;
    double u = dot(e2, q) / slope, v = -dot(e1, q) / slope, distance = dot(p, n) / slope;
    // The least of the three weights: positive inside, 0 on an edge, negative outside. Up to 1e-3
    // on either side of an edge counts as unsure.
    double inside = std::min({u, v, 1 - u - v});
    if (distance <= 0 || inside < -1e-3) return;
    // A sliver is as unsure as it is thin.
    if (std::abs(inside) < 1e-3 ||
        n.length() < 1e-4 * std::max(e1.length(), e2.length()) * std::max(e1.length(), e2.length()))
        nearest.unsure = true;
    else if (inside > 0)
        nearest.distance = std::min(nearest.distance, distance);
}

// Owns its ray server and deletes it, so it must not be copied. The two managers are only pointed
// to and may stay null.
struct Server {
    ~Server() { deleteDefaultRayServer(server); }
    void add(const Triangles& triangles, GeometryGenerator* owner = nullptr) {
        // One block of consecutive ids, so triangle i gets the first id plus i. The test of the
        // order of hits counts on that.
        int id = server->newRayIDs(int(triangles.size()));
        for (const Triangle& t : triangles) {
            float v[9] = {t.a.x, t.a.y, t.a.z, t.b.x, t.b.y, t.b.z, t.c.x, t.c.y, t.c.z};
            server->addStaticTriangle(owner, id++, v);
        }
    }
    void build(int threads = 1) { server->buildAccelerators(threads, manager, nullptr, threadManager); }

    struct Hit {
        GenericPrimitive* primitive;
        double distance;
        uint64_t id;
        int number;
    };
    // All hits in order, then the miss; or the first most of them.
    std::vector<Hit> trace(RayQuery ray, size_t most = 1, int thread = 0) {
        struct Callback : IntersectCallback {
            bool onHit(RayQuery& ray, GenericPrimitive* primitive, int number) override {
                // Distance and id are copied at once, as the query goes on to the next hit with
                // the same ray.
                hits.push_back({primitive, ray.hitDistance, ray.hitFaceId, number});
                // False ends the query. With most = 1 that happens at the first call, be it a hit
                // or the miss.
                return hits.size() < most;
            }
            std::vector<Hit> hits;
            size_t most;
        } callback;
        callback.most = most;
        server->intersect(ray, thread, &callback, 0);
        return callback.hits;
    }

    DefaultRayServer* server = newDefaultRayServer();
    ResourceManager* manager = nullptr;
    ThreadManager* threadManager = nullptr;
};

Triangles scattered(Numbers& numbers, int count, float size, float reach) {
    Triangles triangles;
    for (int i = 0; i < count; i++) {
        Vector a = inBox(numbers, reach);
        // The other corners lie within size of the first, along each axis, so they may stand out
        // beyond reach.
        triangles.push_back({a, a + inBox(numbers, size), a + inBox(numbers, size)});
    }
    return triangles;
}

Triangles nasty(Numbers& numbers) {
    Triangles all = scattered(numbers, 300, 0.3f, 1);
    for (int i = 0; i < 100; i++) { // without an area, or none at all
        Vector a = inBox(numbers, 1), step = inBox(numbers, 1);
        all.push_back({a, a, a});
        // Three different points on one line, which gives a normal of zero length up to rounding.
        all.push_back({a, a + step, a + step * 2});
        all.push_back({a, {NAN, 0, 0}, a + step});
        all.push_back({a, {INFINITY, 0, 0}, a + step});
    }
    for (int i = 0; i < 20; i++) { // far larger than all else, around its middle
        // Taking off a third of both sides puts the centroid, a + (s + t) / 3, back into the unit
        // box, so these huge triangles run through everything else.
        Vector s = inBox(numbers, 1e6f), t = inBox(numbers, 1e6f), a = inBox(numbers, 1) - (s + t) / 3;
        all.push_back({a, a + s, a + t});
    }
    for (float size = 1; size > 1e-5f; size *= 0.9f) // ever smaller towards a corner
        for (int i = 1; i < 4; i++) all.push_back({{size, 0, 0}, {0, size, 0}, {0, 0, size * float(i)}});
    // Two hundred equal triangles, which no plane can part: a build has to stop dividing by
    // itself.
    for (int i = 0; i < 200; i++)
        all.push_back({{0.5f, 0.5f, 0.5f}, {0.9f, 0.5f, 0.6f}, {0.5f, 0.9f, 0.6f}}); // at one place
    for (int i = 0; i < 400; i++) {                                                  // in one plane
        // A grid of 20 by 20 from -1 to 0.9; the whole division i / 20 gives the row. The boxes
        // have no thickness in z.
        float x = float(i % 20) / 10 - 1, y = float(i / 20) / 10 - 1;
        all.push_back({{x, y, 0.25f}, {x + 0.1f, y, 0.25f}, {x, y + 0.1f, 0.25f}});
    }
    return all;
}

TEST(RayTrees, FindWhatTryingAllFinds) {
    // All cases draw from this one generator in turn, so a change to one case changes the scenes
    // and rays after it.
    Numbers numbers(1);
    struct Case {
        const char* name;
        Triangles triangles;
        float reach;
    } cases[] = {
        {"one", scattered(numbers, 1, 3, 1), 2},
        {"nine", scattered(numbers, 9, 2, 1), 2},
        {"many small", scattered(numbers, 5000, 0.1f, 1), 2},
        {"large ones", scattered(numbers, 500, 2, 1), 3},
        {"far from the origin", scattered(numbers, 2000, 1000, 1e4f), 1.5e4f},
        {"nasty", nasty(numbers), 2},
    };
    for (const Case& one : cases) {
        Server server;
        server.add(one.triangles);
        server.build();
        int hits = 0, sure = 0;
        for (int i = 0; i < 3000; i++) {
            Vector along = inBox(numbers, 1);
            // Every fifth ray loses one component, x, y and z in turn: ray 0 has no x, ray 5 no y,
            // ray 10 no z. Tests against box planes divide by the direction, and this is where
            // they meet a zero.
            if (i % 5 == 0) along[i / 5 % 3] = 0; // along the planes of the boxes
            RayQuery ray = rayFrom(TracePoint(inBox(numbers, one.reach)), along);
            Expected expected;
            for (const Triangle& triangle : one.triangles) meet(triangle, ray, expected);
            if (expected.unsure) continue;
            sure++;
            Server::Hit hit = server.trace(ray)[0];
            hits += hit.primitive != nullptr;
            double distance = hit.primitive ? hit.distance : 1e18;
            // A ratio, so the tolerance suits near and far scenes alike. If both miss it is 1e18 /
            // 1e18 = 1; if only one does, it is far from 1.
            ASSERT_NEAR(distance / expected.distance, 1, 1e-9) << one.name << ", ray " << i;
        }
        // Guards against a test that passes because nearly all rays were unsure or hit nothing.
        EXPECT_GT(sure, 1000) << one.name;
        EXPECT_GT(hits, 20) << one.name;
    }
}

// Rays from inside a closed surface at its corners and edges, where two and more triangles meet.
TEST(RayTrees, NothingSlipsThroughSharedEdges) {
    Numbers numbers(2);
    // The second centre lies far from the origin, where floats are coarser and rounding at the
    // edges is worse.
    for (Vector centre : {Vector(0, 0, 0), Vector(1234.5f, -987.6f, 54.3f)}) {
        constexpr int rows = 40, columns = 80;
        auto corner = [&](int row, int column) {
            // Column 80 is taken as column 0, so the seam closes with exactly the same points
            // rather than with nearly equal ones.
            double theta = row * M_PI / rows, phi = column % columns * 2 * M_PI / columns;
            // Exactly 0 at both poles. The sine of M_PI is not quite 0, and with it the corners at
            // row 40 would differ from column to column.
            double radius = row % rows ? std::sin(theta) : 0;
            return centre + Vector(float(radius * std::cos(phi)), float(radius * std::sin(phi)),
                                   float(std::cos(theta)));
        };
        Triangles sphere;
        std::vector<Vector> aims;
        for (int row = 0; row < rows; row++)
            for (int column = 0; column < columns; column++) {
                Vector a = corner(row, column), b = corner(row, column + 1), c = corner(row + 1, column + 1),
                       d = corner(row + 1, column);
                // In the first row a and b are both the pole, in the last one c and d, so the half
                // without an area is left out.
                if (row > 0) sphere.push_back({a, b, c});
                if (row < rows - 1) sphere.push_back({a, c, d});
                // The corner, the middles of the three edges that start there, and a second point
                // on the diagonal.
                for (Vector aim : {a, (a + b) / 2, (a + c) / 2, (a + d) / 2, a + (c - a) * 0.1f})
                    aims.push_back(aim);
            }
        Server server;
        server.add(sphere);
        server.build();
        for (int i = 0; i < 5; i++) {
            // The first round looks from the centre itself, the others from places well inside the
            // sphere.
            Vector from = centre + (i ? inBox(numbers, 0.4f) : Vector());
            for (const Vector& aim : aims) {
                ASSERT_TRUE(server.trace(rayFrom(TracePoint(from), aim - from))[0].primitive);
                // Points the same way as before at a thousandth of the length; the start is moved
                // a little below, so the ray passes close beside the edge instead of through it.
                Vector mirrored = (aim - from) * 1e-3f;
                ASSERT_TRUE(
                    server.trace(rayFrom(TracePoint(from) + inBox(numbers, 1e-7f), mirrored))[0].primitive);
            }
        }
    }
}

TEST(RayTrees, AllProcessorsSeeTheSame) {
    if (!raytree::hasAvx) GTEST_SKIP() << "one instruction set only";
    Numbers numbers(3);
    Triangles triangles = nasty(numbers);
    raytree::StillTriangleTree tree;
    raytree::WideTree<raytree::StillTriangles> wide;
    std::vector<raytree::StillBounds> items;
    auto get = [&](int i) {
        const Triangle& t = triangles[size_t(i)];
        return raytree::StillTriangle{{t.a.x, t.a.y, t.a.z, t.b.x, t.b.y, t.b.z, t.c.x, t.c.y, t.c.z}};
    };
    for (int i = 0; i < int(triangles.size()); i++) {
        raytree::StillBounds bounds;
        // Triangles that getBounds turns down never enter the tree. The index keeps the place in
        // triangles, as items becomes shorter than it.
        if (!get(i).getBounds(bounds)) continue;
        bounds.setIndex(i);
        items.push_back(bounds);
    }
    wide.build(items, nullptr, 1, nullptr,
               [&](raytree::StillTriangles& leaf, const raytree::StillBounds* item, int n) {
                   // Each slot of the leaf gets the triangle and its original index, which a hit
                   // later gives back as its face.
                   for (int i = 0; i < n; i++) leaf.set(i, item[i].index(), get(item[i].index()));
               });
    int hits = 0;
    for (int i = 0; i < 20000; i++) {
        RayQuery ray = rayFrom(TracePoint(inBox(numbers, 2)), inBox(numbers, 1));
        const auto never = [](int) { return false; };
        const auto trace = [&](const auto& walk) {
            // Ray and hit are made anew for each walk, so none sees what another has left.
            raytree::WalkRay walkRay(ray, 0);
            raytree::TriangleHit hit;
            walk(wide.root, walkRay, never, hit);
            return hit;
        };
        using raytree::StillTriangles;
        const raytree::TriangleHit plain = trace(raytree::plain::walk<StillTriangles, decltype(never)>);
        std::vector others{trace(raytree::avx::walk<StillTriangles, decltype(never)>)};
        // Walked only where the processor has it.
        if (raytree::hasFastAvx512)
            others.push_back(trace(raytree::avx512::walk<StillTriangles, decltype(never)>));
        for (const raytree::TriangleHit& other : others) {
            ASSERT_EQ(plain.face, other.face);
            // Equal to the last bit, not just near: all the instruction sets must round alike.
            ASSERT_EQ(plain.distance, other.distance);
            ASSERT_EQ(plain.bary[1], other.bary[1]);
        }
        hits += plain.face >= 0;
    }
    EXPECT_GT(hits, 5000);
}

TEST(RayTrees, MovingTrianglesStandWhereTheyAreAtTheTime) {
    Numbers numbers(4);
    struct Moving {
        Triangle start, end;
        float t0, t1;
    };
    std::vector<Moving> all;
    for (int i = 0; i < 1500; i++) {
        Vector a = inBox(numbers, 1), way = inBox(numbers, 1);
        Triangle start{a, a + inBox(numbers, 0.3f), a + inBox(numbers, 0.3f)};
        // All corners go the same way, and the third a little further on its own, so the triangle
        // changes its shape too.
        Triangle end{start.a + way, start.b + way, start.c + way + inBox(numbers, 0.1f)};
        // Every third triangle is there from 0 to 1, the others for a quarter: number 5 from 0.25
        // to 0.5.
        float t0 = i % 3 ? float(i % 4) / 4 : 0, t1 = i % 3 ? t0 + 0.25f : 1;
        all.push_back({start, end, t0, t1});
    }
    // This one is never there.
    all.push_back({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, 0.5f, 0.5f});
    Server server;
    auto corners = [](const Triangle& t, float v[9]) {
        // Corner after corner: a at 0 to 2, b at 3 to 5, c at 6 to 8.
        for (int i = 0; i < 3; i++) {
            v[i] = t.a[i];
            v[3 + i] = t.b[i];
            v[6 + i] = t.c[i];
        }
    };
    for (const Moving& one : all) {
        float v0[9], v1[9];
        corners(one.start, v0);
        corners(one.end, v1);
        server.server->addMovingTriangle(nullptr, server.server->newRayID(), v0, v1, one.t0, one.t1);
    }
    for (int builds = 0; builds < 2; builds++) { // a second build over the same triangles changes nothing
        server.build();
        int hits = 0;
        for (int i = 0; i < 3000; i++) {
            // Every seventh ray is at time 0 exactly, the very start of the motion.
            float time = i % 7 ? between(numbers, 0, 1) : 0;
            // At these moments one triangle's time ends as another's begins, and which of them
            // counts is not tested.
            if (time == 0.25f || time == 0.5f || time == 0.75f) continue;
            RayQuery ray = rayFrom(TracePoint(inBox(numbers, 2)), inBox(numbers, 1), time);
            Expected expected;
            for (const Moving& one : all) {
                // Triangles that are not there at this time are passed over. Equal times also have
                // to go before the division below.
                if (time < one.t0 || time > one.t1 || one.t0 == one.t1) continue;
                float f = (time - one.t0) / (one.t1 - one.t0);
                auto at = [f](Vector a, Vector b) { return a + (b - a) * f; };
                meet({at(one.start.a, one.end.a), at(one.start.b, one.end.b), at(one.start.c, one.end.c)},
                     ray, expected);
            }
            if (expected.unsure) continue;
            Server::Hit hit = server.trace(ray)[0];
            hits += hit.primitive != nullptr;
            // Coarser than for still triangles, because the positions are interpolated in float.
            ASSERT_NEAR((hit.primitive ? hit.distance : 1e18) / expected.distance, 1, 1e-4) << i;
        }
        EXPECT_GT(hits, 300);
    }
    // Half way up.
    Server lift;
    float low[9] = {0, 0, 0, 1, 0, 0, 0, 1, 0}, high[9] = {0, 0, 2, 1, 0, 2, 0, 1, 2};
    lift.server->addMovingTriangle(nullptr, 1, low, high, 0, 1);
    lift.build();
    // At time 0.5 the triangle has risen from 0 to 1, and 10 - 1 = 9.
    EXPECT_NEAR(lift.trace(rayFrom({0.25, 0.25, 10}, {0, 0, -1}, 0.5f))[0].distance, 9, 1e-6);
    RayQuery up = rayFrom({0.25, 0.25, 10}, {0, 0, -1}, 0.5f);
    GenericPrimitive* hit = lift.trace(up)[0].primitive;
    // The normal follows the winding of the corners, (1,0,0) x (0,1,0), and is not turned by the
    // ray. trace worked on a copy, so up still holds the plain query with its time.
    EXPECT_EQ(hit->getGeomNormal(up), Vector(0, 0, 1));
}

TEST(RayTrees, FindWhatIsNearAPlace) {
    Numbers numbers(7);
    Triangles triangles = scattered(numbers, 3000, 0.1f, 1);
    SDTree tree(3000, [&](int i) {
        const Triangle& t = triangles[size_t(i)];
        return raytree::StillTriangle{{t.a.x, t.a.y, t.a.z, t.b.x, t.b.y, t.b.z, t.c.x, t.c.y, t.c.z}};
    });
    tree.build(nullptr, nullptr, 1, 0);
    int asked = 0;
    for (int i = 0; i < 200; i++) {
        Vector place = inBox(numbers, 1);
        // Squared, so the search reaches 0.1 far. If no corner b is nearer, both values stay at
        // 0.01 and still agree.
        float expected = 0.01f, radius2 = 0.01f;
        for (const Triangle& t : triangles) expected = std::min(expected, float((t.b - place).lengthSqr()));
        // The callback narrows the radius while the visit goes on. Only corner b is measured here,
        // as in the plain loop above.
        tree.visitNear(place, radius2, [&](int face) {
            radius2 = std::min(radius2, float((triangles[size_t(face)].b - place).lengthSqr()));
            asked++;
        });
        // May be exact, as both sides come from the same float expression.
        ASSERT_EQ(radius2, expected);
    }
    // On average fewer than 300 of the 3000 triangles per place, otherwise the tree would be of
    // little use.
    EXPECT_LT(asked, 200 * 300);
}

struct Lines : SimplifiedProgressCallback {
    // Joins the lines with a bar after each, so a whole report can be compared as one string.
    void WriteLine(const char* line) override { text += std::string(line) + "|"; }
    std::string text;
};

// Follows a ray through the planes as a GPU engine does.
template<class Triangle> std::set<int> facesAlong(const KdTree<Triangle>& tree, const RayQuery& ray) {
    struct Part {
        const KdNode* node;
        double start, end;
    };
    std::set<int> faces;
    std::vector<Part> open = {{tree.getNode(0), -1e9, 1e9}};
    while (!open.empty()) {
        Part part = open.back();
        open.pop_back();
        const KdNode& node = *part.node;
        if (!node.child) {
            faces.insert(tree.getFaces().begin() + node.first,
                         tree.getFaces().begin() + node.first + node.count);
        } else if (node.axis == 3) {
            // Axis 3 divides time. A ray has one time, so just one of the two neighbouring
            // children is followed, with the stretch unchanged.
            open.push_back({node.child + (node.split < ray.time), part.start, part.end});
        } else {
            // The plane moves. Shifting the origin back by its way lets it stand still: with split
            // 0.5, velocity 1 and time 0.5 the plane is at 1, and from origin 0 along 1 the result
            // is (0.5 + 0.5) / 1 = 1.
            double origin = ray.origin[node.axis] - double(node.velocity[node.axis]) * ray.time;
            const double direction = ray.direction[node.axis], t = (node.split - origin) / direction;
            // The near child is the one the ray passes first: the lower one when it goes up, the
            // upper one when it goes down.
            const KdNode *near = node.child + (direction < 0), *far = node.child + !(direction < 0);
            // The small margin keeps both sides when the crossing falls on an end of the stretch,
            // where rounding could lose a face.
            if (t > part.start - 1e-5) open.push_back({near, part.start, std::min(t, part.end)});
            if (t < part.end + 1e-5) open.push_back({far, std::max(t, part.start), part.end});
        }
    }
    return faces;
}

TEST(KdTree, LeadsRaysToTheirTriangles) {
    Numbers numbers(5);
    std::vector<raytree::MovingTriangle> triangles;
    for (int i = 0; i < 4000; i++) {
        Vector a = inBox(numbers, 1), corners[3] = {a, a + inBox(numbers, 0.2f), a + inBox(numbers, 0.2f)},
               way = inBox(numbers, 0.5f);
        raytree::MovingTriangle triangle;
        for (int k = 0; k < 9; k++) {
            triangle.start[k] = corners[k / 3][k % 3];
            // The same way for all three corners, so these triangles move without changing their
            // shape.
            triangle.end[k] = triangle.start[k] + way[k % 3];
        }
        // Odd triangles are there for half of the time: number 1 from 0 to 0.5, number 3 from 0.5
        // to 1.
        if (i % 2) {
            triangle.t0 = 0.5f * float(i / 2 % 2);
            triangle.t1 = triangle.t0 + 0.5f;
        }
        triangles.push_back(triangle);
    }
    KdTree<raytree::MovingTriangle> moving;
    moving.build(nullptr, nullptr, 1, 4000, [&](int i) { return triangles[size_t(i)]; });
    KdTree<raytree::StillTriangle> still;
    ThreadManager* threadManager = newDefaultThreadManager();
    // The still tree holds the same triangles at their start and is built by four threads, the
    // moving one by a single thread.
    still.build(nullptr, threadManager, 4, 4000, [&](int i) {
        raytree::StillTriangle triangle;
        std::copy_n(triangles[size_t(i)].start, 9, triangle.v);
        return triangle;
    });
    deleteDefaultThreadManager(threadManager);
    EXPECT_GT(moving.getNumNodes(), 200);
    EXPECT_GT(still.getNumNodes(), 200);
    int hits = 0;
    size_t visited = 0;
    for (int i = 0; i < 500; i++) {
        RayQuery ray =
            rayFrom(TracePoint(inBox(numbers, 1)), inBox(numbers, 1), between(numbers, 0.01f, 0.99f));
        std::set<int> found[2] = {facesAlong(still, ray), facesAlong(moving, ray)};
        visited += found[0].size() + found[1].size();
        for (int face = 0; face < 4000; face++) {
            const raytree::MovingTriangle& t = triangles[size_t(face)];
            // Checks both trees in turn; moves also picks the set of faces. For the still tree f
            // is 0, which leaves the start position.
            for (bool moves : {false, true}) {
                if (moves && (ray.time < t.t0 || ray.time > t.t1)) continue;
                float f = moves ? (ray.time - t.t0) / (t.t1 - t.t0) : 0;
                Vector corner[3];
                for (int k = 0; k < 9; k++) corner[k / 3][k % 3] = t.start[k] + (t.end[k] - t.start[k]) * f;
                Expected hit;
                meet({corner[0], corner[1], corner[2]}, ray, hit);
                // Far beyond the scene: either a miss or an unsure hit, for which meet leaves the
                // distance at 1e18.
                if (hit.distance > 1e9) continue;
                hits++;
                // Expected is made anew for each triangle, so every clear hit must be among the
                // faces found, not only the nearest.
                ASSERT_TRUE(found[moves].count(face))
                    << (moves ? "moving " : "still ") << face << " of ray " << i;
            }
        }
    }
    EXPECT_GT(hits, 1000);
    // Two trees and 500 rays could visit 1000 * 4000 faces; fewer than half of that is demanded.
    EXPECT_LT(visited, 500u * 4000) << "the planes keep nothing away";
}

TEST(KdTree, DividesAsItsSettingsSay) {
    auto statisticsOf = [](const std::vector<std::array<Vector, 3>>& triangles) {
        KdSettings settings;
        settings.emptySide = 1;
        settings.limitCopies = false;
        Lines lines;
        KdTree<raytree::StillTriangle> tree;
        auto get = [&](int i) {
            raytree::StillTriangle triangle;
            for (int k = 0; k < 9; k++) triangle.v[k] = triangles[size_t(i)][size_t(k / 3)][k % 3];
            return triangle;
        };
        tree.build(&lines, nullptr, 1, int(triangles.size()), get, settings);
        return lines.text;
    };
    std::vector<std::array<Vector, 3>> quads, row;
    auto corner = [](int i) { return Vector(float(i % 5), float(i / 5), 0); };
    for (int i = 0; i < 20; i++) {
        // The last point of a row has no neighbour to its right. The other 16 each start a square
        // of two triangles, 32 in all.
        if (i % 5 == 4) continue;
        quads.push_back({corner(i), corner(i + 1), corner(i + 6)});
        quads.push_back({corner(i), corner(i + 6), corner(i + 5)});
    }
    // Eight triangles at x = 0, 2, up to 14, each one wide with a gap of one, so planes can part
    // them without cutting any.
    for (float x = 0; x < 16; x += 2) row.push_back({Vector(x, 0, 0), Vector(x + 1, 0, 0), Vector(x, 1, 0)});
    EXPECT_EQ(statisticsOf(quads), "SDTree statistics:\n|Total number of faces stored: 32|Max tree depth: 4|"
                                   "Average tree depth: 4|Number of tree nodes: 31|Number of tree faces: 32|"
                                   "Number of tree leafs: 8|Average faces/leaf: 4|");
    // One division puts four triangles on either side: a root and two leaves make 3 nodes, and the
    // depth counts the root as 1.
    EXPECT_EQ(statisticsOf(row), "SDTree statistics:\n|Total number of faces stored: 8|Max tree depth: 2|"
                                 "Average tree depth: 2|Number of tree nodes: 3|Number of tree faces: 8|"
                                 "Number of tree leafs: 2|Average faces/leaf: 4|");
}

// A plane z = height, or a dome that gives way to everything else.
class Plane final : public InfinitePrimitive {
public:
    explicit Plane(double height) : height(height) {}
    int intersect(RayQuery& ray) override {
        double distance = (height - ray.origin[2]) / ray.direction[2];
        // Both ends are excluded. A level ray divides by zero, and the negation turns down the
        // infinite or NaN distance.
        if (!(distance > ray.segStart && distance < ray.segEnd)) return 0;
        ray.hitDistance = distance;
        ray.hitPrimitive = this;
        ray.hitFaceId = id;
        return 1;
    }
    double height;
};

TEST(RayServer, HandsOverHitsInOrder) {
    Server server;
    Triangles sheets;
    // The sheet at height z gets id z + 1.
    for (int i = 0; i < 5; i++) sheets.push_back({{0, 0, float(i)}, {1, 0, float(i)}, {0, 1, float(i)}});
    server.add(sheets); // ids 1 to 5
    Plane below(-1), between(2.5), late(3.5);
    server.server->addInfinitePrimitive(&below, nullptr, 11);
    server.server->addInfinitePrimitive(&between, nullptr, 12);
    server.server->setDynamicSetMode(1);
    // Id 21 at height 1.5, between the sheets 2 and 3, and in the dynamic set.
    float v[9] = {0, 0, 1.5f, 1, 0, 1.5f, 0, 1, 1.5f};
    server.server->addStaticTriangle(nullptr, 21, v);
    server.server->setDynamicSetMode(0);

    RayQuery down = rayFrom({0.25, 0.25, 10}, {0, 0, -1});
    EXPECT_TRUE(server.trace(down, 100).empty()) << "before a build nothing is traced";
    server.build();
    server.server->addInfinitePrimitive(&late, nullptr, 13); // waits for the next build

    auto order = [&](const RayQuery& ray) {
        std::vector<uint64_t> ids;
        for (const Server::Hit& hit : server.trace(ray, 100))
            if (hit.primitive) ids.push_back(hit.id);
        return ids;
    };
    // From the top down the heights are 4, 3, 2.5, 2, 1.5, 1, 0 and -1, so planes and dynamic
    // triangles are sorted in among the static ones.
    EXPECT_EQ(order(down), (std::vector<uint64_t>{5, 4, 12, 3, 21, 2, 1, 11}));
    std::vector<Server::Hit> hits = server.trace(down, 100);
    EXPECT_EQ(hits.back().primitive, nullptr);
    // The numbers run 0, 2, 3 and so on to 8: the value 1 is left out.
    for (int i = 0; i < 8; i++) EXPECT_EQ(hits[size_t(i)].number, i ? i + 1 : 0);

    // Away from the face that it starts on; one side only; within its distances.
    RayQuery ray = rayFrom({0.25, 0.25, 4}, {0, 0, -1});
    ray.skipFaceId = 5;
    EXPECT_EQ(order(ray).front(), 4u);
    ray = rayFrom({0.25, 0.25, -0.5}, {0, 0, 1});
    ray.flags = 1;
    // The ray goes up and sees the triangles from behind, so they drop out. Plane does not look at
    // the flags, hence 12 remains; 11 lies behind the start.
    EXPECT_EQ(order(ray), (std::vector<uint64_t>{12}));
    ray.set(ray.origin, ray.direction, 0.5, 2.5, 0); // the ends do not count
    ray.flags = 0;
    // From z = -0.5 the range covers heights from 0 to 2. Ids 1 and 3 lie exactly on its ends and
    // are left out.
    EXPECT_EQ(order(ray), (std::vector<uint64_t>{2, 21}));

    // A miss is told once.
    ray = rayFrom({5, 5, 10}, {0, 0, 1});
    hits = server.trace(ray, 100);
    ASSERT_EQ(hits.size(), 1u);
    EXPECT_EQ(hits[0].primitive, nullptr);

    // The dynamic set comes and goes alone.
    server.server->freeDynamicSet();
    // The planes 11 and 12 go along with triangle 21, although they were added outside the dynamic
    // mode.
    EXPECT_EQ(order(down), (std::vector<uint64_t>{5, 4, 3, 2, 1}));
    server.server->addInfinitePrimitive(&late, nullptr, 13);
    server.server->buildDynamicSet(1, nullptr, nullptr, nullptr);
    // Plane 13 at height 3.5 now comes between the sheets at 4 and 3, and the static tree was not
    // built again.
    EXPECT_EQ(order(down), (std::vector<uint64_t>{5, 13, 4, 3, 2, 1}));
    for (int type : {0, 1, 2, 5, 6}) {
        // Indexed by the type; the zeros at 3 and 4 merely fill places that the loop does not ask
        // for.
        const int64_t counts[] = {8, 6, 0, 0, 0, 2, 8};
        EXPECT_EQ(server.server->getStatistic(type), counts[type]) << type;
    }
    server.server->freeMem();
    server.build();
    EXPECT_TRUE(order(down).empty());
    EXPECT_TRUE(server.server->getSceneBox().isEmpty());
}

TEST(RayServer, FailsWhereMemoryIsShort) {
    struct : ThreadManager {
        // Fails as soon as the build hands work to the threads; the exception has to come out of
        // buildAccelerators unchanged. The scene is large so that it gets there.
        int run(int, MultiThreaded*, ProgressCallback*, int) override { throw std::bad_alloc(); }
        void terminateThreads(bool) override {}
        void setLowPriority(bool) override {}
        int startThread(ThreadProcedure*, void*) override { return -1; }
        void setStackSize(unsigned) override {}
        int getThreadIndex() override { return -1; }
    } threads;
    Numbers numbers(1);
    Server server;
    server.add(scattered(numbers, 100000, 0.1f, 1));
    EXPECT_THROW(server.server->buildAccelerators(4, nullptr, nullptr, &threads), std::bad_alloc);
}

TEST(RayServer, NumbersAreUniqueOverThreadsAndStartAgain) {
    Server server;
    std::vector<std::vector<int>> got(8);
    std::vector<std::thread> threads;
    for (auto& own : got)
        threads.emplace_back([&] {
            // Every tenth call takes a block of three and notes only its first number. A thread
            // thus uses 100 * 3 + 900 = 1200 numbers and notes 1000.
            for (int i = 0; i < 1000; i++)
                own.push_back(i % 10 ? server.server->newRayID() : server.server->newRayIDs(3));
        });
    for (std::thread& thread : threads) thread.join();
    std::set<int> all;
    for (auto& own : got) all.insert(own.begin(), own.end());
    EXPECT_EQ(all.size(), 8000u);
    EXPECT_EQ(*all.begin(), 1);
    // All threads together use 9600 numbers, so none may be lost between them.
    EXPECT_LE(*all.rbegin(), 8 * 1200);

    server.server->setParams({});
    EXPECT_EQ(server.server->newRayIDs(2147483639), 1);
    // The next free number is 2147483640, and ten more would pass the largest int, so the count
    // starts again at 1.
    EXPECT_EQ(server.server->newRayIDs(10), 1); // would pass the end
    EXPECT_EQ(server.server->newRayID(), 11);
    // Takes 12 to 2147483646. The largest int itself is not given out, so the next number is 1
    // again.
    server.server->newRayIDs(2147483647 - 12);
    EXPECT_EQ(server.server->newRayID(), 1);
}

} // namespace
