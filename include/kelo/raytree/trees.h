#pragma once

// The ray trees by their names: the two of a scene store triangles themselves, each at an address that stays;
// the two of a mesh know only how its faces are numbered.

#include "kelo/primitive.h"
#include "kelo/raytree/triangle_tree.h"
#include "sdk/progress/progress_callback.h"
#include "sdk/threads/sequence.h"

namespace KUtils {

class GeomTreeBase {
public:
    virtual ~GeomTreeBase() = default;
    virtual void freeMem() = 0;
    virtual int64_t getMemUsage() = 0;
    // threadCount 0: the default count. Without a thread manager the calling thread builds.
    virtual void build(ProgressCallback*, ThreadManager*, int threadCount, int freeWorkersAfter) = 0;
};

// Face: a record of the ray server. Leaf: how the tree keeps its corners.
template<class Face, class Leaf> class TreeBunch : public GeomTreeBase {
public:
    // From any thread; the caller writes the corners.
    Face* addFace(GeometryGenerator* owner, int id) {
        Face* face = faces.newElement();
        face->parent = owner;
        face->id = uint32_t(id);
        return face;
    }
    // A run of them with ids from firstId on; write(face, i) is called from several threads.
    template<class Write>
    void addFaces(GeometryGenerator* owner, int firstId, int count, ThreadManager* threadManager,
                  const Write& write) {
        faces.append(count, threadManager, [&](Face& face, int i) {
            face.parent = owner;
            face.id = uint32_t(firstId + i);
            write(face, i);
        });
    }
    int count() const { return int(faces.count()); }
    Face& operator[](int i) { return faces[i]; }
    typename Leaf::Triangle getTriangle(int i) const { return triangleOf(faces[i]); }
    bool isEmpty() const { return tree.isEmpty(); }
    // -1: it is none of these.
    int findFace(const GenericPrimitive* face) const {
        for (int first = 0; first < count(); first += facesPerBlock) {
            const uintptr_t i = (uintptr_t(face) - uintptr_t(&faces[first])) / sizeof(Face);
            if (i < uintptr_t(facesPerBlock)) return first + int(i);
        }
        return -1;
    }

    void build(ProgressCallback* progress, ThreadManager* threadManager, int threadCount, int) override {
        if (threadCount <= 0) threadCount = getDefaultNumThreads();
        if (progress && count())
            progress->DumpMsg(0, messageThreadPool, "Creating and initializing %i thread(s).\n", threadCount);
        try {
            tree.build(progress, threadManager, threadCount, count(),
                       [this](int i) { return getTriangle(i); });
        } catch (const std::bad_alloc&) {
            tree.clear();
            if (progress)
                progress->DumpMsg(0, messageThreadPool, "Not enough memory to save faces for rendering!\n");
        }
        blocks.clear();
        for (int first = 0; first < count(); first += facesPerBlock) blocks.push_back(&faces[first]);
        if (progress && count()) printStatistics(*progress);
    }
    void freeMem() override {
        tree.clear();
        blocks.clear();
        faces.freeMem();
    }
    int64_t getMemUsage() override { return faces.getMemUsage() + tree.getMemUsage(); }
    const typename Leaf::Bounds& getBounds() const { return tree.getBounds(); }

    // The nearest triangle inside the ray's segment; a hit fills the ray's hit and ends the segment there.
    // walkRay: the same ray, for all trees that it meets.
    int intersectRay(RayQuery& ray, raytree::WalkRay& walkRay) {
        if (tree.isEmpty()) return 0;
        walkRay.start = ray.segStart;
        walkRay.end = ray.segEnd;
        raytree::TriangleHit hit;
        auto accept = [&](int i) {
            Face& face = getBuiltFace(i);
            if (face.id == ray.skipFaceId) return false;
            walkRay.answered = ray.flags & queryAnyBlocker && blocksAllLight(face);
            return true;
        };
        if (!tree.intersect(walkRay, accept, hit, ray.nodeCount)) return 0;
        Face& face = getBuiltFace(hit.face);
        ray.segEnd = ray.hitDistance = hit.distance;
        ray.hitPrimitive = &face;
        std::copy_n(hit.bary, 3, ray.hitBary);
        ray.hitFaceId = face.id;
        return 1;
    }

private:
    // As faces[i], without a division by a number that only the sequence knows.
    Face& getBuiltFace(int i) const {
        return blocks[unsigned(i) / unsigned(facesPerBlock)][unsigned(i) % unsigned(facesPerBlock)];
    }

    static raytree::StillTriangle triangleOf(const SimpleStaticTriangle& face) {
        raytree::StillTriangle triangle;
        std::copy_n(face.p0, 3, triangle.v);
        std::copy_n(face.p1, 3, triangle.v + 3);
        std::copy_n(face.p2, 3, triangle.v + 6);
        return triangle;
    }
    // One that is a line at either end is never hit.
    static raytree::MovingTriangle triangleOf(const SimpleMovingTriangle& face) {
        raytree::MovingTriangle triangle;
        copyCorners(triangle.start, face.start, face.edgeForm);
        copyCorners(triangle.end, face.end, face.edgeForm);
        bool whole =
            raytree::StillTriangle::hasArea(triangle.start) && raytree::StillTriangle::hasArea(triangle.end);
        triangle.t0 = face.t0;
        triangle.t1 = whole ? face.t1 : face.t0;
        return triangle;
    }
    static void copyCorners(float out[9], const float in[9], bool edges) {
        for (int i = 0; i < 9; i++) out[i] = edges && i > 2 ? in[i % 3] + in[i] : in[i];
    }

    void printStatistics(ProgressCallback& progress) {
        const raytree::WideTreeStatistics& s = tree.getStatistics();
        constexpr bool moves = std::is_same_v<Face, SimpleMovingTriangle>;
        progress.InfoMsg(moves ? "MBTree statistics:\n" : "SDTree statistics:\n");
        progress.IncMsgIndent();
        progress.InfoMsg("Total number of faces stored: %i\n", count());
        progress.InfoMsg("Max tree depth: %i\n", s.depth);
        progress.InfoMsg("Number of tree nodes: %i\n", s.nodes);
        progress.InfoMsg("Number of tree leafs: %i\n", s.leaves);
        progress.InfoMsg("Average faces/leaf: %g\n", double(count()) / std::max(s.leaves, 1));
        progress.InfoMsg("Memory usage: %.2f MB\n", double(getMemUsage()) / (1 << 20));
        progress.DecMsgIndent();
    }

    static constexpr int facesPerBlock = 20000;
    LockedSequence<Face> faces{facesPerBlock};
    std::vector<Face*> blocks; // of the faces that the tree knows
    raytree::TriangleTree<Leaf> tree;
};

using SDTreeBunch = TreeBunch<Bunch::SDFace, raytree::StillTriangles>;

class MBTree2 final : public TreeBunch<SimpleMovingTriangle, raytree::MovingTriangles> {
public:
    // From now on everybody reads the triangles as a corner with its two edges.
    void build(ProgressCallback* progress, ThreadManager* threadManager, int threadCount,
               int unused) override {
        TreeBunch::build(progress, threadManager, threadCount, unused);
        for (int i = 0; i < count(); i++) {
            SimpleMovingTriangle& face = (*this)[i];
            if (std::exchange(face.edgeForm, true)) continue;
            for (float* v : {face.start, face.end}) {
                for (int k = 0; k < 9; k += 3) box.add(Vector(v + k));
                for (int k = 3; k < 9; k++) v[k] -= v[k % 3];
            }
        }
    }
    void freeMem() override {
        TreeBunch::freeMem();
        box = {};
    }
    const StaticBox& getBox() const { return box; } // at both ends of all ways

private:
    StaticBox box;
};

// Over the faces of a mesh, numbered from 0. The tree has corners of its own: the mesh may go.
template<class Leaf> class FaceTree final : public GeomTreeBase {
public:
    using Triangle = typename Leaf::Triangle;

    // get(face) is asked from several threads while the tree is built.
    FaceTree(int faceCount, std::function<Triangle(int face)> get)
        : faceCount(faceCount), get(std::move(get)) {}

    void build(ProgressCallback* progress, ThreadManager* threadManager, int threadCount, int) override {
        tree.build(progress, threadManager, threadCount, faceCount, get);
    }
    void freeMem() override { tree.clear(); }
    int64_t getMemUsage() override { return tree.getMemUsage(); }
    bool isEmpty() const { return tree.isEmpty(); }
    const typename Leaf::Bounds& getBounds() const { return tree.getBounds(); }

    // skipFace: the face that the ray leaves, or -1. The ray stays as it is but for its count of nodes.
    bool intersectRay(RayQuery& ray, int skipFace, raytree::TriangleHit& hit) const {
        return tree.intersect(
            ray, ray.getSideMode(), [=](int face) { return face != skipFace; }, hit);
    }

    // see TriangleTree
    template<class Visit>
    void visitNear(const Vector& place, const float& radius2, const Visit& visit) const {
        tree.visitNear(place, radius2, visit);
    }

private:
    int faceCount;
    std::function<Triangle(int)> get;
    raytree::TriangleTree<Leaf> tree;
};

using SDTree = FaceTree<raytree::StillTriangles>;
using MBTree = FaceTree<raytree::MovingTriangles>;

} // namespace KUtils
