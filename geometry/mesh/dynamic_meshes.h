#pragma once

// A mesh instance that hands no triangles to the ray server, only a box. Rays that reach the box go into the
// mesh's own space and walk the one tree that all its instances share, which is there while any of them needs
// it.

#include "geometry/mesh/boxed_primitive.h"
#include "geometry/mesh/mesh_generators.h"
#include "geometry/mesh/mesh_info.h"

namespace KUtils {

// Mesh is the class that derives from DynamicMesh. It has: int64_t buildTree(), int64_t releaseTree(), and
// int intersect(Tree&, RayQuery&).
template<class Mesh, class Box> class DynamicMesh : public MeshGenerator {
public:
    void changeMaterial(MaterialInterface* before, MaterialInterface* now) override {
        if (segment.index == 0) rayServer->addNodeRecord(&instance, before, now);
    }

protected:
    DynamicMesh(KeloRenderer*, BaseMeshInstance&, BaseMeshShadeData&, Segment);

    struct Tree final : TreePrimitive<Box> {
        explicit Tree(Mesh& mesh) : mesh(mesh) {}
        using TreePrimitive<Box>::intersectIn;

        int64_t getMemUsage() override { return sizeof *this; }
        int intersect(RayQuery& ray) override { return mesh.intersect(*this, ray); }
        void setIntersectionData(const RayQuery& ray, IntersectionData& hit) override {
            mesh.setIntersectionData(ray, hit);
        }
        void setIntersectionDataPacket(RayPacket& packet, PacketHits& hits, const uint8_t* rays,
                                       int count) override {
            mesh.setIntersectionDataPacket(packet, hits, rays, count);
        }
        Shadeable* getHitShadeable() override { return mesh.getHitShadeable(); }
        KeloShadeInstance* getHitShadeInstance() override { return mesh.getHitShadeInstance(); }
        KeloShadeData* getHitShadeData() override { return mesh.getHitShadeData(); }
        KeloVolume* getHitVolume() override { return mesh.getHitVolume(); }

        Mesh& mesh;
    };

    struct Primitive final : OnDemandPrimitive<Box> {
        explicit Primitive(Mesh& mesh) : tree(mesh) {}

        int64_t getMemUsage() override { return sizeof *this; }
        int64_t expand(DynamicRaycaster<Box>* collector, int thread) override {
            const int64_t bytes = tree.mesh.buildTree();
            tree.enter(*collector, thread, *this);
            return bytes;
        }
        int64_t collapse(DynamicRaycaster<Box>* collector, int thread) override {
            collector->remove(thread, &tree);
            return tree.mesh.releaseTree();
        }

        Tree tree;
    };

    ThreadManager* const threadManager;
    Primitive primitive{static_cast<Mesh&>(*this)};
};

class StaticDMesh final : public DynamicMesh<StaticDMesh, StaticBox> {
public:
    StaticDMesh(KeloRenderer*, BaseMeshInstance&, BaseMeshShadeData&);

    void registerGeometry(KeloRenderer*) override;
    // Instead of registerGeometry, for a mesh inside another primitive.
    int addToCollector(int thread, DynamicRaycaster<StaticBox>&, GeometryGenerator* owner, int id);
    void removeFromCollector(int thread, DynamicRaycaster<StaticBox>&);

    void setIntersectionData(const RayQuery&, IntersectionData&) override;

private:
    friend DynamicMesh;
    int64_t buildTree() { return shape.buildTree(threadManager); }
    int64_t releaseTree() { return shape.releaseTree(); }
    int intersect(Tree&, RayQuery&);

    // Every ray reads the first two, and every hit the others. So they stand together, and right behind the
    // primitive that rays ask; the instance has them, too, but in many places.
    const TraceTransform worldToObject;
    DefMeshInfo& shape; // as the meshes of all instances are
    const TraceTransform objectToWorld;
    const Matrix normalMatrix;
};

// A mesh on one segment of its motion.
class MovingDMesh final : public DynamicMesh<MovingDMesh, MovingBox> {
public:
    MovingDMesh(KeloRenderer*, BaseMeshInstance&, GeomMeshInterface& source, int segment, BaseMeshShadeData&);
    ~MovingDMesh() override { source.releaseMovingMeshInfo(&way); }

    void registerGeometry(KeloRenderer*) override;
    int addToCollector(int thread, DynamicRaycaster<MovingBox>&, GeometryGenerator* owner, int id);
    void removeFromCollector(int thread, DynamicRaycaster<MovingBox>&);

    void setIntersectionData(const RayQuery&, IntersectionData&) override;

private:
    friend DynamicMesh;
    int64_t buildTree() { return way.buildTree(threadManager); }
    int64_t releaseTree() { return way.releaseTree(); }
    int intersect(Tree&, RayQuery&);
    MovingBox measure() const;

    GeomMeshInterface& source;
    MovingMeshInfo& way;
};

} // namespace KUtils
