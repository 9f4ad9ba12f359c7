/*
 * Stores a frame's geometry, opens it for queries once a build has made the trees, and wraps each
 * single-ray query in the bookkeeping that it needs. Triangles go to the normal or the dynamic
 * set, whichever mode is on, while primitives are only listed until a build. The per-thread table
 * doubles as the sign that queries may run: buildAccelerators fills it last, and resetTrees,
 * freeMem and startAfresh empty it. Builds and resets replace this table without a lock, so no
 * query may be under way then.
 */
#pragma once

// What all ray servers do alike: take geometry, build the trees, answer single rays, count.

#include "kelo/raytree/geometry_set.h"
#include "kelo/resource.h"

#include <numeric>

namespace KUtils {

// Interface: RayServerInterface2, or one that adds to it.
template<class Interface> class GeometryServer : public Interface {
public:
    // The qualified name fixes which freeMem runs: the derived part is already gone when this
    // destructor starts.
    ~GeometryServer() override { GeometryServer::freeMem(); }

    int addStaticTriangle(GeometryGenerator* owner, int id, const float v[9]) override {
        return addStaticTriangleEx(owner, id, v, nullptr);
    }
    int addStaticTriangleEx(GeometryGenerator* owner, int id, const float v[9],
                            SimpleStaticTriangle** out) override {
        SimpleStaticTriangle* face = set.sets[dynamicSet].still.addFace(owner, id);
        setCorners(*face, v);
        if (out) *out = face;
        return 1;
    }
    // Corners are written straight into the new records, without addStaticTriangleEx, so a derived
    // class that overrides that one does not see these triangles.
    void addStaticTriangles(GeometryGenerator* owner, int firstId, int count,
                            const RayServerInterface2::GetCorners& getCorners,
                            ThreadManager* threadManager) override {
        auto write = [&](SimpleStaticTriangle& face, int i) {
            float v[9];
            getCorners(i, v);
            setCorners(face, v);
        };
        set.sets[dynamicSet].still.addFaces(owner, firstId, count, threadManager, write);
    }
    int addMovingTriangle(GeometryGenerator* owner, int id, const float v0[9], const float v1[9], float t0,
                          float t1) override {
        return addMovingTriangleEx(owner, id, v0, v1, t0, t1, nullptr);
    }
    int addMovingTriangleEx(GeometryGenerator* owner, int id, const float v0[9], const float v1[9], float t0,
                            float t1, SimpleMovingTriangle** out) override {
        SimpleMovingTriangle* face = set.sets[dynamicSet].moving.addFace(owner, id);
        std::copy_n(v0, 9, face->start);
        std::copy_n(v1, 9, face->end);
        face->t0 = t0;
        face->t1 = t1;
        if (out) *out = face;
        return 1;
    }
    int addInfinitePrimitive(InfinitePrimitive* primitive, GeometryGenerator* owner, int id) override {
        return add(set.infinitePrimitives, primitive, owner, id);
    }
    int addStaticPrimitive(DynamicPrimitive<StaticBox>* primitive, GeometryGenerator* owner,
                           int id) override {
        return add(set.stillPrimitives, primitive, owner, id);
    }
    int addMovingPrimitive(DynamicPrimitive<MovingBox>* primitive, GeometryGenerator* owner,
                           int id) override {
        return add(set.movingPrimitives, primitive, owner, id);
    }

    int buildAccelerators(int threadCount, ResourceManager* manager, ProgressCallback* progress,
                          ThreadManager* threadManager) override {
        countGeometry();
        set.build(this, threadCount, manager, progress, threadManager);
        // One entry more than there are render threads: a threadCount of 4 gives entries 0 to 3
        // for them and 4 for all others. A count of 0 or less leaves just the shared one. The new
        // entries also start the ray count again at zero.
        threads = std::vector<Thread>(size_t(std::max(threadCount, 0)) + 1);
        return 1;
    }
    StaticBox getSceneBox() override { return set.getBox(); }
    void resetTrees() override {
        // Counted before the trees drop their triangles, so that getStatistic can still tell how
        // many there were.
        countGeometry();
        set.resetTrees();
        threads.clear();
    }
    void freeMem() override {
        set.freeMem();
        threads.clear();
    }

    // The ray's old hitDistance limits the search as maxDistance does, so a ray that is used again
    // needs set or clear first. An old hitResource is overwritten, not released.
    bool findNearest(RayQuery& ray, int thread) override {
        if (!isBuilt()) return false;
        const Access access(*this, thread, 1);
        ray.threadIndex = access.thread;
        ray.hitResource = nullptr;
        return set.findNearest(ray, access.thread, ray.minDistance);
    }
    // Counts as one ray, however many hits it passes. Each hit's resource is released when the
    // callback returns, so the callback must not keep it. The result includes the hit at which the
    // callback stopped.
    int intersect(RayQuery& ray, int thread, IntersectCallback* callback, double offset) override {
        if (!isBuilt()) return 0;
        const Access access(*this, thread, 1);
        ray.threadIndex = access.thread;
        bool more = true;
        const int found = set.findAll(ray, access.thread, offset, [&](GeometrySet::Kind, int i) {
            return more = callback->onHit(ray, ray.hitPrimitive,
                                          i ? i + 1 : 0); // hits are numbered 0, 2, 3, ...
        });
        // The closing call with null is left out when the callback itself has ended the search.
        if (more) callback->onHit(ray, nullptr, found);
        return found;
    }

    // type: 1 to 5 in the order of countGeometry, else the sum of all. The numbers are those of the last
    // build, or of the last resetTrees.
    int64_t getStatistic(int type) override {
        if (type >= 1 && type <= 5) return counts[type - 1];
        return std::accumulate(std::begin(counts), std::end(counts), int64_t(0));
    }
    uint64_t getRayCount() override {
        uint64_t sum = 0;
        for (const Thread& thread : threads) sum += thread.rays;
        return sum;
    }
    int newRayID() override { return set.newRayIDs(1); }
    int newRayIDs(int count) override { return set.newRayIDs(count); }

    int getNumStaticTriangles() override { return set.sets[0].still.count(); }
    void getStaticTriangle(int index, float v[9]) override { copyCorners(set.sets[0], index, v); }
    int getNumDynamicTriangles() override { return set.sets[1].still.count(); }
    void getDynamicTriangle(int index, float v[9]) override { copyCorners(set.sets[1], index, v); }
    // Only directs the triangles that are added next; primitives go to the same lists in both
    // modes. The switch is shared by all threads, so it must not change while others add
    // triangles.
    void setDynamicSetMode(int on) override { dynamicSet = on != 0; }
    // Also empties the list of infinite primitives, which must be added again before the next
    // build if they are still wanted.
    void freeDynamicSet() override { set.freeDynamicSet(); }
    // Leaves the thread table and the statistics alone: ray counts go on, and a server without a
    // full build stays closed to queries.
    int buildDynamicSet(int threadCount, ResourceManager*, ProgressCallback* progress,
                        ThreadManager* threadManager) override {
        set.buildDynamicSet(threadCount, progress, threadManager);
        return 1;
    }

protected:
    // The alignment keeps the counters of different threads off each other's cache lines, as they
    // are written with every query.
    struct alignas(128) Thread {
        std::atomic<uint64_t> rays = 0;
        int depth = 0; // how many queries are open: the callback of one may start another

        Thread() = default;
        // An atomic cannot be copied, so the copy starts from zero.
        Thread(const Thread&) {}
    };

    // Lives as long as a query. It counts the thread's rays, and tells the resource manager that the thread
    // reads geometry, which must not be unloaded meanwhile. Threads that are no render threads share the last
    // index, so each of their queries reports for itself.
    class Access {
    public:
        // Needs a built server, as the table's size less one would wrap around if it were empty.
        // With 5 entries, 7 becomes 4, and so does -1, which is huge as unsigned.
        Access(GeometryServer& server, int wanted, int rays)
            : thread(std::min(unsigned(wanted), unsigned(server.threads.size()) - 1)),
              manager(server.set.getPager()) {
            Thread& own = server.threads[size_t(thread)];
            if (&own == &server.threads.back()) {
                own.rays.fetch_add(uint64_t(rays), std::memory_order_relaxed);
            } else { // no other thread writes this count
                own.rays.store(own.rays.load(std::memory_order_relaxed) + uint64_t(rays),
                               std::memory_order_relaxed);
                state = &own;
            }
            // Only the outermost query of a render thread reports: depth goes from 0 to 1 with
            // beginAccess, a nested query makes it 2 and back to 1 silently, and the return to 0
            // calls endAccess.
            if (manager && (!state || state->depth++ == 0)) manager->beginAccess(thread);
        }
        ~Access() {
            if (manager && (!state || --state->depth == 0)) manager->endAccess(thread);
        }

        // The index after clamping, which the query must use in place of the one it was given.
        const int thread;

    private:
        ResourceManager* const manager; // null: no geometry is ever unloaded
        Thread* state = nullptr;        // null for a thread that is no render thread
    };

    bool isBuilt() const { return !threads.empty(); }
    // Closes the server until the next build, which sets the manager again; triangles, primitives
    // and trees stay.
    void startAfresh() {
        threads.clear();
        set.resourceManager = nullptr;
        set.resetIDs();
    }

    GeometrySet set;

private:
    template<class Primitive>
    int add(std::vector<Primitive*>& list, Primitive* primitive, GeometryGenerator* owner, int id) {
        primitive->parent = owner;
        primitive->id = uint32_t(id);
        // The lock guards just the list; owner and id are written before other threads can find
        // the primitive there.
        std::lock_guard lock(mutex);
        list.push_back(primitive);
        return 1;
    }

    void countGeometry() {
        counts[0] = set.sets[0].still.count() + set.sets[1].still.count();
        counts[1] = set.sets[0].moving.count() + set.sets[1].moving.count();
        counts[2] = int64_t(set.stillPrimitives.size());
        counts[3] = int64_t(set.movingPrimitives.size());
        counts[4] = int64_t(set.infinitePrimitives.size());
    }

    static void setCorners(SimpleStaticTriangle& face, const float v[9]) {
        std::copy_n(v, 3, face.p0);
        std::copy_n(v + 3, 3, face.p1);
        std::copy_n(v + 6, 3, face.p2);
    }
    static void copyCorners(const GeometrySet::Triangles& triangles, int index, float v[9]) {
        std::copy_n(triangles.still.getTriangle(index).v, 9, v);
    }

    std::mutex mutex;
    // one for each render thread, and one for all other threads; empty before a build
    std::vector<Thread> threads;
    bool dynamicSet = false;
    int64_t counts[5] = {};
};

} // namespace KUtils
