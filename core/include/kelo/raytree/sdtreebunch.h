#pragma once

// The triangles of a scene that stand still: stored here, each at an address that stays, with the tree over
// them.

#include "kelo/primitive.h"
#include "kelo/raytree/geom_tree.h"
#include "kelo/raytree/still_tree.h"
#include "sdk/threads/sequence.h"

namespace KUtils {

class SDTreeBunch final : public GeomTreeBase {
public:
    // From any thread.
    SimpleStaticTriangle* addFace(GeometryGenerator* owner, int id, const float v[9]) {
        Bunch::SDFace* face = faces.newElement();
        face->parent = owner;
        face->id = uint32_t(id);
        std::copy_n(v, 3, face->p0);
        std::copy_n(v + 3, 3, face->p1);
        std::copy_n(v + 6, 3, face->p2);
        return face;
    }
    int count() const { return int(faces.count()); }
    SimpleStaticTriangle& operator[](int i) { return faces[i]; }

    void build(ProgressCallback* progress, ThreadManager* threadManager, int threadCount, int) override {
        tree.build(progress, threadManager, threadCount, count(), [this](int i, float v[9]) {
            const SimpleStaticTriangle& face = faces[i];
            std::copy_n(face.p0, 3, v);
            std::copy_n(face.p1, 3, v + 3);
            std::copy_n(face.p2, 3, v + 6);
        });
    }
    void freeMem() override {
        tree.clear();
        faces.freeMem();
    }
    int64_t getMemUsage() override { return faces.getMemUsage() + tree.getMemUsage(); }
    int64_t getTreeMemUsage() const { return tree.getMemUsage(); }
    StaticBox getBox() const { return tree.getBox(); }

    // The nearest triangle inside the ray's segment; a hit fills the ray's hit and ends the segment there.
    int intersectRay(RayQuery& ray) const {
        raytree::TriangleHit hit;
        auto skip = [&](int i) { return faces[i].id != ray.skipFaceId; };
        if (!tree.intersect(ray, ray.flags & 3, skip, hit)) return 0;
        const Bunch::SDFace& face = faces[hit.face];
        ray.segEnd = ray.hitDistance = hit.distance;
        ray.hitPrimitive = const_cast<Bunch::SDFace*>(&face);
        std::copy_n(hit.bary, 3, ray.hitBary);
        ray.hitFaceId = face.id;
        return 1;
    }

private:
    LockedSequence<Bunch::SDFace> faces{20000};
    raytree::StillTriangleTree tree;
};

} // namespace KUtils
