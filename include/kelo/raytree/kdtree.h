#pragma once

// KdTree divides space by planes. It is built for GPU engines only; the processor walks WideTree. Over moving
// triangles a plane may also divide time, and every node sees its triangles from a frame that moves with
// them.

#include "kelo/raytree/triangles.h"
#include "sdk/progress/progress_callback.h"

namespace KUtils {

struct KdNode {
    // the node below the plane; the one above it follows in memory. null: this is a leaf
    const KdNode* child = nullptr;
    int index = 0; // among the tree's nodes
    float split = 0;
    int axis = 0;             // 3: time
    int first = 0, count = 0; // of a leaf: its part of getFaces()
    Vector velocity;          // of the frame in which the plane stands still
};
using SDNode = KdNode;
using MBNode = KdNode;

struct KdSettings {
    float leafCoef = 2;    // how fast leaves may grow with the depth
    float minLeafSize = 0; // the diagonal below which nothing is divided
    int maxDepth = 60;
    float emptySide = 0.89f; // factor for the cost of a plane that only cuts off empty space
    // What a ray pays for a step through a node, and for a triangle's test. With a nodeCost, nodes are
    // divided only where that saves more than it costs.
    float nodeCost = 0, faceCost = 1;
    bool limitCopies = true; // a node stays whole where a plane would put too many triangles on both sides
};

template<class Triangle> class KdTree {
public:
    static constexpr bool moving = std::is_same_v<Triangle, raytree::MovingTriangle>;

    // get(i) returns triangle i. Several threads call it.
    template<class Get>
    void build(ProgressCallback* progress, ThreadManager* threadManager, int threadCount, int count,
               const Get& get, const KdSettings& values = {}) {
        clear();
        settings = values;
        corners = get;
        auto all = std::make_shared<Items>();
        Bounds box;
        for (int i = 0; i < count; i++) {
            Bounds own;
            if (!getBounds(get(i), own)) continue;
            all->push_back({i, own});
            box.add(own.seenWith({}));
        }
        if (all->empty()) return;
        for (int axis = 0; axis < 3; axis++) { // widens the box, so that triangles on its border lie inside
            box.lo[axis] -= std::ldexp(1.0f, exponent(box.lo[axis]) - 13);
            box.hi[axis] += std::ldexp(1.0f, exponent(box.hi[axis]) - 13);
        }
        std::copy_n(box.lo, 3, wholeBox.min);
        std::copy_n(box.hi, 3, wholeBox.max);
        raytree::TaskPool<Task> pool;
        bool done = pool.run(threadManager, threadCount, progress, {&root, box, all, 1, 1},
                             [&](const Task& task, int) { divide(task, pool); });
        if (!done) clear();
        if (done && progress) printStatistics(*progress, count);
    }
    void clear() {
        root = {};
        wholeBox = {};
        pairs.clear();
        faces.clear();
        leaves = 0;
        deepest = 0;
        leafDepths = 0;
    }

    // Node 0 is the root.
    int getNumNodes() const { return 1 + 2 * int(pairs.size()); }
    const KdNode* getNode(int i) const { return i ? &pairs[size_t(i - 1) / 2][size_t(i - 1) % 2] : &root; }
    const std::vector<int>& getFaces() const { return faces; } // the triangles of all leaves, leaf by leaf
    const StaticBox& getBox() const { return wholeBox; }

private:
    static constexpr int axes = moving ? 4 : 3;

    // A box that moves with the velocity: it contains a point p at the time t when p - t * velocity lies
    // between lo and hi. The fourth axis is time.
    struct Bounds {
        float lo[4] = {1e20f, 1e20f, 1e20f, 1e20f}, hi[4] = {-1e20f, -1e20f, -1e20f, -1e20f};
        Vector velocity;

        void add(const Vector& p, float time) {
            Vector still = p - velocity * time;
            const float at[4] = {still.x, still.y, still.z, time};
            for (int i = 0; i < 4; i++) {
                lo[i] = std::min(lo[i], at[i]);
                hi[i] = std::max(hi[i], at[i]);
            }
        }
        void add(const Bounds& b) {
            for (int i = 0; i < 4; i++) {
                lo[i] = std::min(lo[i], b.lo[i]);
                hi[i] = std::max(hi[i], b.hi[i]);
            }
        }
        void clip(const Bounds& b) {
            for (int i = 0; i < 4; i++) {
                lo[i] = std::max(lo[i], b.lo[i]);
                hi[i] = std::min(hi[i], b.hi[i]);
            }
        }
        // The box that holds the same points, but moves with another velocity.
        Bounds seenWith(const Vector& other) const {
            Bounds b = *this;
            for (int i = 0; moving && i < 3; i++) {
                float drift = velocity[i] - other[i];
                b.lo[i] += std::min(drift * lo[3], drift * hi[3]);
                b.hi[i] += std::max(drift * lo[3], drift * hi[3]);
            }
            b.velocity = other;
            return b;
        }
    };
    struct Item {
        int face;
        Bounds bounds;
    };
    using Items = std::vector<Item>;
    struct Task {
        KdNode* node;
        Bounds box;
        std::shared_ptr<Items> items;
        int level, depth; // level: the depth without the planes that only cut off empty space
    };
    struct Plane {
        int axis = -1;
        float position = 0;
        bool halves = false;
        int64_t copies = 0; // how many triangles the two sides have together
    };

    static int exponent(float value) {
        int e;
        std::frexp(value, &e);
        return e;
    }

    static bool getBounds(const raytree::StillTriangle& triangle, Bounds& bounds) {
        for (int k = 0; k < 9; k += 3) bounds.add(Vector(triangle.v + k), 0);
        return raytree::StillTriangle::hasArea(triangle.v);
    }
    static bool getBounds(const raytree::MovingTriangle& triangle, Bounds& bounds) {
        raytree::MovingBounds unused;
        if (!triangle.getBounds(unused)) return false;
        for (int k = 0; k < 9; k += 3)
            bounds.velocity +=
                (Vector(triangle.end + k) - Vector(triangle.start + k)) / (3 * (triangle.t1 - triangle.t0));
        for (int k = 0; k < 9; k += 3) {
            bounds.add(Vector(triangle.start + k), triangle.t0);
            bounds.add(Vector(triangle.end + k), triangle.t1);
        }
        return true;
    }

    int leafSize(int level) const {
        int half = settings.maxDepth / 2;
        float size = settings.leafCoef * float(level);
        return int((2 * level < settings.maxDepth ? size : float(level - half + 1) * size) + 1);
    }

    void divide(const Task& task, raytree::TaskPool<Task>& pool) {
        for (int before = deepest;
             before < task.level && !deepest.compare_exchange_weak(before, task.level);) {
        }
        Items& items = *task.items;
        if (items.empty()) return;
        Vector velocity;
        if (moving) {
            for (const Item& item : items) velocity += item.bounds.velocity;
            velocity /= float(items.size());
        }
        Bounds box = task.box.seenWith(velocity), inside;
        for (const Item& item : items) inside.add(item.bounds.seenWith(velocity));
        inside.velocity = velocity;

        Plane plane = findPlane(task, box, inside);
        if (plane.axis < 0) {
            makeLeaf(task);
            return;
        }
        KdNode& node = *task.node;
        node.split = plane.position;
        node.axis = plane.axis;
        node.velocity = velocity;
        KdNode* children = newChildren();
        node.child = children;

        auto above = std::make_shared<Items>(), below = std::make_shared<Items>();
        for (const Item& item : items) {
            Bounds bounds = item.bounds.seenWith(velocity);
            if (bounds.hi[plane.axis] <= plane.position)
                below->push_back(item);
            else if (bounds.lo[plane.axis] >= plane.position)
                above->push_back(item);
            else
                cut(item, plane, velocity, *below, *above);
        }
        items = Items();
        Bounds low = box, high = box;
        low.hi[plane.axis] = high.lo[plane.axis] = plane.position;
        int level = task.level + plane.halves;
        Task upper{children + 1, high, above, level, task.depth + 1};
        bool apart = above->size() > 1500;
        if (apart) pool.add(upper);
        divide({children, low, below, level, task.depth + 1}, pool);
        if (!apart) divide(upper, pool);
    }

    // The cheapest of three planes an axis: before all triangles, behind them, and through their middle.
    Plane findPlane(const Task& task, const Bounds& box, const Bounds& inside) {
        const Items& items = *task.items;
        int64_t n = int64_t(items.size());
        float diagonal = 0, smallest = std::max(settings.minLeafSize, 1e-6f);
        for (int i = 0; i < 3; i++) diagonal += (box.hi[i] - box.lo[i]) * (box.hi[i] - box.lo[i]);
        if (n < leafSize(task.level) + !moving || task.depth > settings.maxDepth ||
            diagonal < smallest * smallest)
            return {};

        float middle[4];
        int64_t below[4] = {}, above[4] = {};
        for (int i = 0; i < axes; i++) {
            float f = moving ? jitter(task.depth, i) : 0.5f;
            middle[i] = (1 - f) * inside.lo[i] + f * inside.hi[i];
        }
        for (const Item& item : items) {
            Bounds bounds = item.bounds.seenWith(inside.velocity);
            for (int i = 0; i < axes; i++) {
                below[i] += bounds.lo[i] <= middle[i];
                above[i] += bounds.hi[i] >= middle[i];
            }
        }

        Plane best;
        double cheapest = 1e36, wholeSize = 0;
        for (int i = 0; i < axes; i++) {
            if (inside.hi[i] - inside.lo[i] < 1e-6f) continue;
            // for size(): the surface of a part of the box that is so long on this axis
            double surface = 1, edges = 0;
            for (int k = 1; k < axes; k++) {
                int other = (i + k) % axes;
                double extent = box.hi[other] - box.lo[other];
                edges = edges * extent + surface;
                surface *= extent;
            }
            auto size = [&](double length) { return surface + edges * length; };
            wholeSize = size(box.hi[i] - box.lo[i]);
            auto take = [&](double cost, float position, bool halves, int64_t copies) {
                if (halves ? cost > cheapest : cost >= cheapest) return;
                best = {i, position, halves, copies};
                cheapest = halves ? cost : cost * settings.emptySide;
            };
            if (box.lo[i] < inside.lo[i])
                take(size(box.hi[i] - inside.lo[i]) * double(n), inside.lo[i], false, n);
            if (box.hi[i] > inside.hi[i])
                take(size(inside.hi[i] - box.lo[i]) * double(n), inside.hi[i], false, n);
            take(size(box.hi[i] - middle[i]) * double(above[i]) +
                     size(middle[i] - box.lo[i]) * double(below[i]),
                 middle[i], true, below[i] + above[i]);
        }
        const double saved = settings.faceCost * (wholeSize * double(n) - cheapest);
        if (settings.nodeCost > 0 && saved <= settings.nodeCost * wholeSize) return {};
        double most = double(n) * (7 - 4.0 * task.level / settings.maxDepth) / 3;
        return settings.limitCopies && double(best.copies) >= most ? Plane() : best;
    }

    // Moves planes a little off the middle of a node, where they would meet the corners of regular meshes.
    static float jitter(int depth, int axis) {
        uint32_t x = uint32_t(depth * 4 + axis) * 2654435761u;
        return 0.5f + (float(x >> 8) / (1 << 24) - 0.5f) * 1e-4f;
    }

    void cut(const Item& item, const Plane& plane, const Vector& velocity, Items& below, Items& above) {
        Item low{item.face, {}}, high{item.face, {}};
        low.bounds.velocity = high.bounds.velocity = item.bounds.velocity;
        auto cutLine = [&](const Vector& p, float t0, const Vector& q, float t1) {
            float a = plane.axis == 3 ? t0 : (p - velocity * t0)[plane.axis % 3];
            float b = plane.axis == 3 ? t1 : (q - velocity * t1)[plane.axis % 3];
            (a <= plane.position ? low : high).bounds.add(p, t0);
            if (a == plane.position) high.bounds.add(p, t0);
            if ((a - plane.position) * (b - plane.position) >= 0) return;
            float f = (plane.position - a) / (b - a), time = t0 + f * (t1 - t0);
            Vector crossing = p + (q - p) * f;
            low.bounds.add(crossing, time);
            high.bounds.add(crossing, time);
        };
        cutEdges(corners(item.face), item.bounds.lo[3], item.bounds.hi[3], cutLine);
        if (!moving) { // the crossings are rounded
            low.bounds.hi[plane.axis] = std::min(low.bounds.hi[plane.axis], plane.position);
            high.bounds.lo[plane.axis] = std::max(high.bounds.lo[plane.axis], plane.position);
        }
        for (auto [part, list] : {std::pair(&low, &below), std::pair(&high, &above)}) {
            part->bounds.clip(item.bounds);
            Bounds seen = part->bounds.seenWith(velocity);
            if (seen.lo[plane.axis] <= seen.hi[plane.axis]) list->push_back(*part);
        }
    }
    template<class CutLine>
    static void cutEdges(const raytree::StillTriangle& triangle, float, float, const CutLine& cutLine) {
        for (int k = 0; k < 9; k += 3)
            cutLine(Vector(triangle.v + k), 0, Vector(triangle.v + (k + 3) % 9), 0);
    }
    // Cuts the triangle's edges at the first and at the last time, and the ways of its corners between the
    // two, there and back.
    template<class CutLine>
    static void cutEdges(const raytree::MovingTriangle& triangle, float from, float to,
                         const CutLine& cutLine) {
        float ends[2] = {std::max(from, triangle.t0), std::min(to, triangle.t1)};
        Vector corner[2][3];
        for (int end = 0; end < 2; end++)
            for (int i = 0; i < 3; i++) {
                Vector p(triangle.start + 3 * i), q(triangle.end + 3 * i);
                corner[end][i] = p + (q - p) * ((ends[end] - triangle.t0) / (triangle.t1 - triangle.t0));
            }
        for (int end = 0; end < 2; end++)
            for (int i = 0; i < 3; i++) {
                cutLine(corner[end][i], ends[end], corner[end][(i + 1) % 3], ends[end]);
                cutLine(corner[end][i], ends[end], corner[!end][i], ends[!end]);
            }
    }

    KdNode* newChildren() {
        std::lock_guard lock(mutex);
        const int first = getNumNodes();
        KdNode* children = pairs.emplace_back().data();
        children[0].index = first;
        children[1].index = first + 1;
        return children;
    }
    void makeLeaf(const Task& task) {
        std::lock_guard lock(mutex);
        task.node->first = int(faces.size());
        task.node->count = int(task.items->size());
        for (const Item& item : *task.items) faces.push_back(item.face);
        leaves++;
        leafDepths += task.level;
    }

    void printStatistics(ProgressCallback& progress, int count) {
        progress.InfoMsg(moving ? "MBTree statistics:\n" : "SDTree statistics:\n");
        progress.IncMsgIndent();
        progress.InfoMsg("Total number of faces stored: %i", count);
        progress.InfoMsg("Max tree depth: %i", deepest.load());
        progress.InfoMsg("Average tree depth: %g", double(leafDepths) / std::max(leaves, 1));
        progress.InfoMsg("Number of tree nodes: %i", getNumNodes());
        progress.InfoMsg("Number of tree faces: %i", int(faces.size()));
        progress.InfoMsg("Number of tree leafs: %i", leaves);
        progress.InfoMsg("Average faces/leaf: %g", double(faces.size()) / std::max(leaves, 1));
        progress.DecMsgIndent();
    }

    KdSettings settings;
    std::function<Triangle(int)> corners;
    std::mutex mutex;
    StaticBox wholeBox;
    KdNode root;
    std::deque<std::array<KdNode, 2>> pairs; // a deque, as nodes point to their children
    std::vector<int> faces;
    std::atomic<int> deepest = 0;
    int leaves = 0;
    int64_t leafDepths = 0;
};

} // namespace KUtils
