#pragma once

// SDTreeBunch and MBTree2 store the still and the moving triangles of a scene. SDTree and MBTree lie over the
// faces of one mesh, which they know by number alone.

#include "kelo/material.h"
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

// TreeBunch owns triangles of the scene and the tree over them. Face: the record of one triangle. Leaf: how
// the tree stores eight of them.
template<class Face, class Leaf> class TreeBunch : public GeomTreeBase {
public:
    // Any thread may add a face. The caller then writes its corners.
    Face* addFace(GeometryGenerator* owner, int id) {
        Face* face = faces.newElement();
        face->parent = owner;
        face->id = uint32_t(id);
        return face;
    }
    // Adds count faces with ids from firstId on. write(face, i) writes the corners of one; several threads
    // call it.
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
    // The index of a face that a ray has hit; -1 when it is not one of this TreeBunch.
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
            throw;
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

    // Looks for the nearest triangle inside the ray's segment. A hit is written to the ray, whose segment
    // then ends there. walkRay: the same ray, prepared once for all trees that it visits.
    bool intersectRay(RayQuery& ray, raytree::WalkRay& walkRay) const {
        return tree.mayMeet(walkRay) && findHit(ray, walkRay);
    }

private:
    // Tells the walk through the tree which faces end it.
    struct Ends {
        const TreeBunch& bunch;
        const bool atBlockers;

        bool operator()(int face) const { return atBlockers && blocksAllLight(bunch.getBuiltFace(face)); }
        // Fetches the record of a face that the ray may have hit, while the walk computes its distance.
        void expect(int face) const {
            const auto* record = reinterpret_cast<const char*>(&bunch.getBuiltFace(face));
            __builtin_prefetch(record);
            __builtin_prefetch(record + sizeof(Face) - 1);
        }
    };

    [[gnu::noinline]] bool findHit(RayQuery& ray, raytree::WalkRay& walkRay) const {
        raytree::TriangleHit hit;
        if (!tree.intersect(walkRay, Ends{*this, (ray.flags & queryAnyBlocker) != 0}, hit)) return false;
        Face& face = getBuiltFace(hit.face);
        ray.segEnd = ray.hitDistance = hit.distance;
        ray.hitPrimitive = &face;
        std::copy_n(hit.bary, 3, ray.hitBary);
        ray.hitFaceId = face.id;
        return true;
    }

    // The same as faces[i], but faster: with facesPerBlock as a constant the processor need not divide.
    Face& getBuiltFace(int i) const {
        return blocks[unsigned(i) / unsigned(facesPerBlock)][unsigned(i) % unsigned(facesPerBlock)];
    }

    static raytree::StillTriangle triangleOf(const SimpleStaticTriangle& face) {
        raytree::StillTriangle triangle;
        std::copy_n(face.p0, 3, triangle.v);
        std::copy_n(face.p1, 3, triangle.v + 3);
        std::copy_n(face.p2, 3, triangle.v + 6);
        triangle.id = int(face.id);
        return triangle;
    }
    // A moving triangle that has no area at either end of its motion is never hit: with t1 = t0 the tree
    // leaves it out.
    static raytree::MovingTriangle triangleOf(const SimpleMovingTriangle& face) {
        raytree::MovingTriangle triangle;
        copyCorners(triangle.start, face.start, face.edgeForm);
        copyCorners(triangle.end, face.end, face.edgeForm);
        bool whole =
            raytree::StillTriangle::hasArea(triangle.start) && raytree::StillTriangle::hasArea(triangle.end);
        triangle.t0 = face.t0;
        triangle.t1 = whole ? face.t1 : face.t0;
        triangle.id = int(face.id);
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
    std::vector<Face*> blocks; // where each block of faces begins, as of the last build
    raytree::TriangleTree<Leaf> tree;
};

using SDTreeBunch = TreeBunch<Bunch::SDFace, raytree::StillTriangles>;

class MBTree2 final : public TreeBunch<SimpleMovingTriangle, raytree::MovingTriangles> {
public:
    // Also turns the three corners of every face into one corner and two edges: the form in which
    // SimpleMovingTriangle is read after the build.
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
    const StaticBox& getBox() const { return box; } // holds all triangles at both ends of their motion

private:
    StaticBox box;
};

// A tree over the faces of one mesh, numbered from 0. It copies their corners: after the build the mesh may
// be deleted.
template<class Leaf> class FaceTree final : public GeomTreeBase {
public:
    using Triangle = typename Leaf::Triangle;

    // get(face) returns the corners of a face. Several threads call it during build.
    FaceTree(int faceCount, std::function<Triangle(int face)> get)
        : faceCount(faceCount), get(std::move(get)) {}

    void build(ProgressCallback* progress, ThreadManager* threadManager, int threadCount, int) override {
        tree.build(progress, threadManager, threadCount, faceCount, [this](int face) {
            Triangle triangle = get(face);
            triangle.id = face;
            return triangle;
        });
    }
    void freeMem() override { tree.clear(); }
    int64_t getMemUsage() override { return tree.getMemUsage(); }
    bool isEmpty() const { return tree.isEmpty(); }
    const typename Leaf::Bounds& getBounds() const { return tree.getBounds(); }

    // skipFace: the face on which the ray starts, or -1. A ray that ends at any blocker has the primitive
    // that stands for all faces as its hitPrimitive.
    bool intersectRay(const RayQuery& ray, int skipFace, raytree::TriangleHit& hit) const {
        raytree::WalkRay walkRay(ray, ray.getSideMode());
        walkRay.skip = skipFace;
        return intersectRay(walkRay, ray.flags & queryAnyBlocker ? ray.hitPrimitive : nullptr, hit);
    }
    // blocker: if it blocks all light, any face ends the search; null: only the nearest will do.
    bool intersectRay(raytree::WalkRay& ray, GenericPrimitive* blocker, raytree::TriangleHit& hit) const {
        const auto ends = [blocker](int) {
            Shadeable* surface = blocker ? blocker->getHitShadeable() : nullptr;
            return surface && surface->blocksAllLight();
        };
        return tree.mayMeet(ray) && tree.intersect(ray, ends, hit);
    }

    // See TriangleTree::visitNear.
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
