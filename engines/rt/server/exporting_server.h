/*
 * Takes in geometry through the calls of the ray server and gives it out again through tree
 * getters and scene packages. An engine has to be set before the geometry is reported, since the
 * calls that record it do nothing otherwise. Trees can be read after buildAccelerators, until
 * resetTrees or freeMem empties them.
 */
#pragma once

// A ray server that keeps a second description of the scene while a GPU engine is there to read it.

#include "engines/common/gpu_engine.h"
#include "engines/common/ray_server.h"

#include <kelo/raytree/geometry_server.h>

#include <unordered_map>

namespace KUtils {

class ExportingServer : public GeometryServer<RTRayserver> {
public:
    void setGPUInterface(RTOpenCLInterface*); // null before the GPU engine is deleted
    // Needed because materials holds bare pointers that would outlast the plug-in.
    void forgetMaterial(PluginBase*);         // that is about to be deleted

    int buildAccelerators(int threadCount, ResourceManager*, ProgressCallback*, ThreadManager*) override;
    void resetTrees() override;
    void freeMem() override;
    void setDynamicSetMode(int on) override;

    void beginStaticInstance(MeshInfoBase*, const TraceTransform*, int firstId) override;
    void endStaticInstance(PluginBase* instance, uint64_t key) override;
    void updateStaticInstance(uint64_t key, MaterialInterface* oldMtl, MaterialInterface* newMtl) override;
    void beginMovingInstance(MeshInfoBase* start, MeshInfoBase* end, const TraceTransform* tm0,
                             const TraceTransform* tm1, int firstId) override;
    void endMovingInstance(PluginBase* instance, uint64_t key) override;
    void updateMovingInstance(uint64_t key, MaterialInterface* oldMtl, MaterialInterface* newMtl) override;
    // Stays in force for all instances that end later, until another owner or null is set.
    void setInstanceOwner(PluginInterface* owner) override { instanceOwner = owner; }
    // Not owned; it hears of static instances only, as they begin.
    void setInstanceListener(InstanceListener* wanted) override { listener = wanted; }
    void addDynamicStaticMesh(const DynamicGeometryRecord*) override;
    void addDynamicMovingMesh(const DynamicGeometryRecord*, int sample, const MovingBox*) override;
    void addNodeRecord(PluginBase* instance, MaterialInterface* oldMtl, MaterialInterface* newMtl) override;

    // Counts the entries of all leaves, not the triangles: one that lies in several leaves counts
    // several times.
    int getNumLeafFaceRefs() override { return int(stillTree.getFaces().size()); }
    int getLeafFaceIndex(int i) override;
    int getNumTreeNodes() override { return stillTree.getNumNodes(); }
    const SDNode* getTreeNode(int i) override;
    void getStaticTreeBox(float box[6]) override;
    int getNumMBLeafRefs() override { return int(movingTree.getFaces().size()); }
    // Taken from the stored set, not from the tree, so it is right before the tree is built.
    int getNumMovingTriangles() override { return set.sets[0].moving.count(); }
    void getMBTreeBox(float box[6]) override;
    const SimpleMovingTriangle* getMovingTriangle(int i) override;
    int getNumMBNodes() override { return movingTree.getNumNodes(); }
    const MBNode* getMBNode(int i) override;
    int getMBLeafFaceIndex(const MBNode*, int j) override;
    std::unique_ptr<ScenePackage> getStaticScenePackage(uint32_t flags) override;
    std::unique_ptr<ScenePackage> getMovingScenePackage(uint32_t flags) override;

protected:
    // Not owned. Null turns the recording off.
    RTOpenCLInterface* gpu = nullptr;

private:
    // The static or the moving ones.
    struct Instances {
        // References to vectors kept outside this struct; the maps below belong to it and must be
        // emptied with them.
        std::vector<GPUInstance>& records;
        std::vector<GPUMesh>& meshes;
        bool moving;
        // From the start mesh to its position in meshes, so that instances can share one.
        std::unordered_map<MeshInfoBase*, int> meshIndices = {};
        // From the caller's key to a position in records, for later changes of material.
        std::unordered_map<uint64_t, int> byKey = {};
    };

    int countTriangles(const Instances&);
    GPUInstance& beginInstance(Instances&, const GPUMesh&, const TraceTransform&, int firstId);
    void endInstance(Instances&, PluginBase* instance, uint64_t key);
    void updateInstance(Instances&, uint64_t key, MaterialInterface* oldMtl, MaterialInterface* newMtl);
    // A material that is already listed is returned without being added again.
    RTMtlInterface* addMaterial(PluginInterface* material); // null: it has no form for devices
    std::unique_ptr<ScenePackage> makePackage(const Instances&, uint32_t flags);

    // The flag decides which triangles countTriangles counts, and so which numbering the records
    // use.
    Instances still{staticInstances, staticMeshes, false}, moving{movingInstances, movingMeshes, true};
    KdTree<raytree::StillTriangle> stillTree;
    KdTree<raytree::MovingTriangle> movingTree;
    // Copied into each record when its instance ends.
    PluginInterface* instanceOwner = nullptr;
    InstanceListener* listener = nullptr;
};

} // namespace KUtils
