// Geometry that exists only while rays need it.

#include <kelo/ray_server.h>
#include <kelo/resource.h>

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <memory>
#include <random>
#include <thread>

using namespace KUtils;

namespace {

// A top square of side 1 makes 4 * 4 squares of side 0.25, and each of these 4 * 4 * 2 facets with
// a step of 0.0625.
constexpr int patches = 12, cells = 4, steps = 4; // a side each
constexpr int64_t megabyte = 1 << 20;

// Stays within 0.2 + 0.05 = 0.25 of zero. The box of a Square relies on that bound, so a higher
// wave needs a higher box.
float heightAt(float x, float y) {
    return 0.2f * std::sin(3 * x) * std::cos(2 * y) + 0.05f * std::sin(17 * x + 11 * y);
}

template<class Box> Box boxOf(const Vector* points, int count);
template<> StaticBox boxOf(const Vector* points, int count) {
    StaticBox box;
    for (int i = 0; i < count; i++) box.add(points[i]);
    return box;
}
// Everything rises by one in the course of the frame.
template<> MovingBox boxOf(const Vector* points, int count) {
    MovingBox box;
    for (int i = 0; i < count; i++) box.addSegment(points[i], points[i] + Vector(0, 0, 1), 0, 1);
    return box;
}

template<class Box> struct Facet final : BunchPrimitive<Box> {
    // Marks a dead facet. Seen keeps this coordinate and NaN does not even equal itself, so a
    // facet that goes too early can make two images differ.
    ~Facet() { corner[0].x = NAN; }
    Box getBBox() override { return boxOf<Box>(corner, 3); }
    bool isSplittable() override { return true; }
    void splitBBox(int, float, Box&, Box&) override {}
    int intersect(RayQuery& ray) override {
        Vector e1 = corner[1] - corner[0], e2 = corner[2] - corner[0], d(ray.direction),
               normal = cross(e1, e2);
        // Has to agree with the segments of the moving box, which rise by one between time 0 and
        // 1: at time 0.5 the facet stands 0.5 higher.
        float lift = std::is_same_v<Box, MovingBox> ? ray.time : 0;
        Vector to = corner[0] + Vector(0, 0, lift) - Vector(TracePoint(ray.origin)), q = cross(to, d);
        float slope = dot(d, normal), u = dot(e2, q) / slope, v = -dot(e1, q) / slope;
        double distance = dot(to, normal) / slope;
        // Put as a negated "all of these hold" so that NaN is turned down too. A ray along the
        // plane has slope 0, which makes u and v infinite or NaN, and ends here.
        if (!(u >= 0 && v >= 0 && u + v <= 1 && distance > ray.segStart && distance < ray.segEnd)) return 0;
        ray.hitDistance = distance;
        ray.hitPrimitive = this;
        ray.hitFaceId = this->id;
        return 1;
    }

    Vector corner[3];
};

std::atomic<int64_t> expansions = 0;

// A square of the surface that makes smaller ones, or facets at last.
template<class Box> struct Square final : DynamicPrimitive<Box> {
    ~Square() {
        delete[] squares;
        delete[] facets;
    }
    int isManaged() override { return 1; }
    Box getBBox() override {
        // Known before anything is expanded: the ground of the square and the full range of
        // heightAt, so that whatever expand makes lies inside.
        Vector ends[2] = {{x, y, -0.25f}, {x + size, y + size, 0.25f}};
        return boxOf<Box>(ends, 2);
    }
    bool isSplittable() override { return false; }
    void splitBBox(int, float, Box&, Box&) override {}

    // Level 0 makes smaller squares, level 1 makes facets; both are handed to the collector with
    // this square as their owner. The children belong to the square and live until collapse or the
    // destructor.
    int64_t expand(DynamicRaycaster<Box>* collector, int thread) override {
        expansions++;
        // Level 0 gives 4 * 4 = 16 children, level 1 gives 4 * 4 * 2 = 32.
        int side = level ? steps : cells, count = side * side * (level ? 2 : 1);
        // The ids are drawn once and outlast a collapse, so a square that is expanded again
        // numbers its children as before.
        if (firstId < 0) firstId = collector->newRayIDs(count);
        float step = size / float(side);
        if (level == 0) squares = new Square[size_t(count)];
        if (level == 1) facets = new Facet<Box>[size_t(count)];
        for (int i = 0; i < side * side; i++) {
            float left = x + step * float(i % side), low = y + step * float(i / side);
            if (level == 0) {
                squares[i].x = left;
                squares[i].y = low;
                squares[i].size = step;
                squares[i].level = 1;
                collector->insert(thread, &squares[i], this, firstId + i);
                continue;
            }
            auto at = [&](float dx, float dy) {
                // The places are multiples of 1/16, exact in float. Neighbours thus get the same
                // height at a common corner, and a facet made again is the same as the first time,
                // which the comparison of images needs.
                return Vector(left + dx, low + dy, heightAt(left + dx, low + dy));
            };
            Vector a = at(0, 0), b = at(step, 0), c = at(step, step), d = at(0, step);
            // Both halves share the diagonal from a to c and have the same winding.
            Vector corners[2][3] = {{a, b, c}, {a, c, d}};
            for (int k = 0; k < 2; k++) {
                Facet<Box>& facet = facets[2 * i + k];
                std::copy_n(corners[k], 3, facet.corner);
                collector->insert(thread, &facet, this, firstId + 2 * i + k);
            }
        }
        // A nominal size. collapse reports the same, so what an expansion adds to the memory in
        // use is taken off again.
        return megabyte;
    }
    int64_t collapse(DynamicRaycaster<Box>* collector, int thread) override {
        // The children leave the collector before they are deleted. Only one of the two arrays
        // exists at a level, hence the test for null in both loops.
        for (int i = 0; squares && i < cells * cells; i++) collector->remove(thread, &squares[i]);
        for (int i = 0; facets && i < 2 * steps * steps; i++) collector->remove(thread, &facets[i]);
        // The exchange leaves null behind, so neither the destructor nor another collapse deletes
        // the array twice.
        delete[] std::exchange(squares, nullptr);
        delete[] std::exchange(facets, nullptr);
        return megabyte;
    }

    float x = 0, y = 0, size = 1;
    int level = 0, firstId = -1;
    Square* squares = nullptr;
    Facet<Box>* facets = nullptr;
};

void add(DefaultRayServer& server, DynamicPrimitive<StaticBox>* primitive, int id) {
    server.addStaticPrimitive(primitive, nullptr, id);
}
// Overloaded on the box type so that the fixture, a template, can call one name for both kinds.
void add(DefaultRayServer& server, DynamicPrimitive<MovingBox>* primitive, int id) {
    server.addMovingPrimitive(primitive, nullptr, id);
}

struct Seen {
    // Remains 0 for a ray that hits nothing; the test counts its hits by that.
    double distance = 0;
    float x = 0; // of the facet, read after the query
    bool operator==(const Seen&) const = default;
};

template<class Box> struct OnDemand : testing::Test {
    OnDemand() {
        for (int i = 0; i < patches * patches; i++) {
            squares[i].x = float(i % patches);
            squares[i].y = float(i / patches);
            add(*server, &squares[i], server->newRayID());
        }
    }
    ~OnDemand() override {
        // The squares are a member and go after this body, so the server never outlives the
        // primitives that it points to. The manager goes after the server that was built with it.
        deleteDefaultRayServer(server);
        deleteDefaultResourceManager(manager);
    }

    // Traces all rays with the given number of workers over trees built afresh. A limit of 0 means
    // no limit.
    std::vector<Seen> render(int64_t limit, int threads, int rays) {
        manager->init(threads + 1, limit, nullptr, nullptr);
        server->buildAccelerators(threads, manager, nullptr, nullptr);
        std::vector<Seen> image(static_cast<size_t>(rays));
        std::atomic<int> next = 0;
        std::vector<std::thread> workers;
        for (int thread = 0; thread < threads; thread++)
            workers.emplace_back([&, thread] {
                // Each worker takes 64 rays at a time and writes only their places in the image,
                // so no lock is needed. With 10000 rays the last batch starts at 9984 and is cut
                // to 16.
                for (int first; (first = next.fetch_add(64)) < rays;)
                    for (int i = first; i < std::min(first + 64, rays); i++)
                        image[size_t(i)] = trace(i, thread);
            });
        for (std::thread& worker : workers) worker.join();
        // Read before the trees are reset, because that collapses the squares.
        used = manager->getMemUsage();
        server->resetTrees(); // but keep the squares
        return image;
    }

    Seen trace(int number, int thread) {
        struct Callback : IntersectCallback {
            bool onHit(RayQuery& ray, GenericPrimitive* primitive, int) override {
                if (!primitive) return false;
                facet = static_cast<Facet<Box>*>(primitive);
                distance = ray.hitDistance;
                held = ray.hitResource;
                // Holds the owner of the facet while the query is still at the hit. Without this
                // another thread's expansion could push the owner out before trace reads the
                // facet.
                manager->useResource(thread, held);
                return false;
            }
            ResourceManager* manager;
            int thread;
            Facet<Box>* facet = nullptr;
            double distance = 0;
            Resource* held = nullptr;
        } callback;
        callback.manager = manager;
        callback.thread = thread;

        // Seeded by the number of the ray alone, so the ray is the same whichever thread takes it
        // and in whatever order.
        std::mt19937 numbers{unsigned(number)};
        std::uniform_real_distribution<float> place(0, patches), turn(-1, 1);
        double from[3] = {place(numbers), place(numbers), 2 + turn(numbers)};
        float along[3] = {turn(numbers), turn(numbers), -0.3f};
        RayQuery ray;
        ray.set(from, along, 0, 1e18, (turn(numbers) + 1) / 2);
        server->intersect(ray, thread, &callback, 0);
        if (!callback.facet) return {};
        Seen seen{callback.distance, callback.facet->corner[0].x}; // still there: its owner is held
        // Only after the corner has been copied, since from here on the facet may go.
        manager->releaseResource(thread, callback.held);
        return seen;
    }

    std::unique_ptr<Square<Box>[]> squares = std::make_unique<Square<Box>[]>(patches * patches);
    DefaultRayServer* server = newDefaultRayServer();
    ResourceManager* manager = newDefaultResourceManager();
    int64_t used = 0;
};
using Boxes = testing::Types<StaticBox, MovingBox>;
TYPED_TEST_SUITE(OnDemand, Boxes);

TYPED_TEST(OnDemand, TheLimitChangesNothingButTheTime) {
    constexpr int rays = 10000;
    expansions = 0;
    std::vector<Seen> unlimited = this->render(0, 1, rays);
    int64_t once = expansions, all = this->used;
    auto hits =
        std::count_if(unlimited.begin(), unlimited.end(), [](const Seen& seen) { return seen.distance > 0; });
    EXPECT_GT(hits, rays / 2);
    // More expansions than there are top squares means that the second level was reached as well.
    EXPECT_GT(once, patches * patches);

    expansions = 0;
    EXPECT_EQ(this->render(0, 8, rays), unlimited);
    // Eight threads that meet at the same square must still expand it once between them.
    EXPECT_EQ(expansions, once) << "nothing is made twice";

    expansions = 0;
    EXPECT_EQ(this->render(all / 10, 8, rays), unlimited);
    EXPECT_GT(expansions, 2 * once) << "nothing was unloaded";
    // The limit may be overstepped for a while: a tenth is allowed, under a fifth is demanded.
    EXPECT_LT(this->used, all / 5);

    for (int i = 0; i < patches * patches; i++) {
        EXPECT_EQ(this->squares[i].squares, nullptr) << "without trees everything is collapsed";
        EXPECT_EQ(this->squares[i].record, nullptr);
    }
}

// An expansion that fails reaches the caller, and the next ray may try again.
struct Failing final : DynamicPrimitive<StaticBox> {
    int isManaged() override { return 1; }
    StaticBox getBBox() override { return boxOf<StaticBox>(ends, 2); }
    bool isSplittable() override { return false; }
    void splitBBox(int, float, StaticBox&, StaticBox&) override {}
    int64_t expand(DynamicRaycaster<StaticBox>* collector, int thread) override {
        // Inserted before the throw, so the failure comes when the collector already has a child,
        // and the next attempt inserts the same facet again.
        collector->insert(thread, &facet, this, 5);
        if (fails) throw "Could not allocate memory";
        return 100;
    }
    int64_t collapse(DynamicRaycaster<StaticBox>* collector, int thread) override {
        collector->remove(thread, &facet);
        return 100;
    }
    Vector ends[2] = {{0, 0, 0}, {1, 1, 0}};
    Facet<StaticBox> facet;
    bool fails = true;
};

TEST(OnDemandFailure, LeavesTheTreeUsable) {
    Failing primitive;
    primitive.facet.corner[1] = {1, 0, 0};
    primitive.facet.corner[2] = {0, 1, 0};
    DefaultRayServer* server = newDefaultRayServer();
    ResourceManager* manager = newDefaultResourceManager();
    manager->init(2, 0, nullptr, nullptr);
    server->addStaticPrimitive(&primitive, nullptr, 1);
    server->buildAccelerators(1, manager, nullptr, nullptr);
    struct : IntersectCallback {
        bool onHit(RayQuery&, GenericPrimitive* primitive, int) override {
            // The miss is reported as well, with null, and does not count.
            hits += primitive != nullptr;
            return true;
        }
        int hits = 0;
    } callback;
    double from[3] = {0.2, 0.2, 1};
    float along[3] = {0, 0, -1};
    RayQuery ray;
    ray.set(from, along, 0, 1e18, 0);
    EXPECT_THROW(server->intersect(ray, 0, &callback, 0), const char*);
    primitive.fails = false;
    ray.set(from, along, 0, 1e18, 0);
    // One hit, although the facet was inserted in both attempts.
    EXPECT_EQ(server->intersect(ray, 0, &callback, 0), 1);
    EXPECT_EQ(callback.hits, 1);
    manager->lockExclusive(0); // nobody is left inside
    manager->unlockExclusive(0);
    deleteDefaultRayServer(server);
    deleteDefaultResourceManager(manager);
}

} // namespace
