#pragma once

// The ray server of the progressive engine, with what GPU engines read of it. While that engine renders,
// KeloSequenceData::rayServer is of this class. The tables for GPU engines are filled only while such an
// engine is loaded.

#include "engines/common/gpu_scene.h"

#include <kelo/raytree/kdtree.h>

namespace KUtils {

struct InstanceListener {
    virtual void onBeginStaticInstance(MeshInfoBase*, const TraceTransform*, int firstId) = 0;
};

class RTRayserver : public RayServerInterface2 {
public:
    // The tree over the static triangles. Node 0 is its root; a node's second child follows the first.
    virtual int getNumLeafFaceRefs() = 0;
    virtual int getLeafFaceIndex(int i) = 0; // an index for getStaticTriangle; -1 where i is beyond the end
    virtual int getNumTreeNodes() = 0;
    virtual const SDNode* getTreeNode(int i) = 0; // null beyond the end
    virtual void getStaticTreeBox(float box[6]) = 0;
    static int getTreeNodeIndex(const SDNode* node) { return node ? node->index : -1; }
    static bool isLeafNode(const SDNode* node) { return !node->child; }
    static int getLeafFirstRef(const SDNode* node) { return node->first; }
    static int getLeafRefCount(const SDNode* node) { return node->count; }
    static int getNodeAxis(const SDNode* node) { return node->axis; }
    static float getNodeSplit(const SDNode* node) { return node->split; }
    static const SDNode* getNodeChild(const SDNode* node) { return node->child; }

    // The tree over the moving triangles. Each triangle is a corner and its two edges, at both ends of its
    // motion.
    virtual int getNumMBLeafRefs() = 0;
    virtual int getNumMovingTriangles() = 0;
    virtual void getMBTreeBox(float box[6]) = 0;
    virtual const SimpleMovingTriangle* getMovingTriangle(int i) = 0; // null beyond the end
    virtual int getNumMBNodes() = 0;
    virtual const MBNode* getMBNode(int i) = 0;
    virtual int getMBLeafFaceIndex(const MBNode*, int j) = 0;
    const SimpleMovingTriangle* getMBLeafFace(const MBNode* node, int j) {
        return getMovingTriangle(getMBLeafFaceIndex(node, j));
    }
    static void getMovingTriangleData(const SimpleMovingTriangle* triangle, float start[9], float end[9],
                                      float times[2]) {
        std::copy_n(triangle->start, 9, start);
        std::copy_n(triangle->end, 9, end);
        times[0] = triangle->t0;
        times[1] = triangle->t1;
    }
    static bool isMBLeaf(const MBNode* node) { return !node->child; }
    static int getMBLeafCount(const MBNode* node) { return node->count; }
    static int getMBNodeAxis(const MBNode* node) { return node->axis; }
    static float getMBNodeSplit(const MBNode* node) { return node->split; }
    static const MBNode* getMBNodeChild(const MBNode* node) { return node->child; }
    static Vector getMBNodeVelocity(const MBNode* node) { return node->velocity; }

    // flags: ScenePackage::Flags. getStaticScenePackage returns null while no GPU engine is loaded.
    virtual std::unique_ptr<ScenePackage> getStaticScenePackage(uint32_t flags) = 0;
    virtual std::unique_ptr<ScenePackage> getMovingScenePackage(uint32_t flags) = 0;
    void clearNodeRecords() { nodeRecords.clear(); }
    virtual void setInstanceListener(InstanceListener*) = 0; // called even while no GPU engine is loaded

    // All these lists are emptied with the geometry. The GPU engine also empties updates and nodeRecords
    // after every set of edits.
    std::vector<GPUInstance> staticInstances, movingInstances;
    std::vector<GPUMesh> staticMeshes, movingMeshes;
    std::vector<RTMtlInterface*> materials; // those that the instances had when they were added, each once
    std::vector<GPUUpdate> updates;
    std::vector<GPUNode> nodeRecords;
    std::unique_ptr<OCLBVHTree> dynamicTree; // null until a GPU engine is loaded
};

} // namespace KUtils
