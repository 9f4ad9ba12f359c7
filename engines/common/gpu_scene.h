#pragma once

// The scene as GPU engines take it along: instances of meshes whose triangles the ray server stores, and
// meshes on demand, each with a tree of its own below a hierarchy of boxes. Matrices are three columns.

#include <kelo/gpu_source.h>
#include <kelo/mesh.h>

#include <array>
#include <memory>
#include <vector>

namespace KUtils {

constexpr int gpuMapChannels = 5; // those with the indices 0 to 4

// What devices know of an instance. The fields of the end are 0 unless it moves.
struct DeviceInstance {
    enum : int { noMaterial = -1, lightGeometry = -2 };

    int firstTriangle, triangleCount; // among the stored ones of its kind
    int firstId;                      // a triangle's id minus this is its face
    int mesh;
    int materialId; // the low word of the material's instance id, or one of the above
    int mirrored;
    Matrix normalMatrix;
    int endMirrored;
    Matrix endNormalMatrix;
    Transform inverse, endInverse;
    std::array<float, 4> rotation, endRotation; // quaternions, w first; of moving instances only
    Transform transform, endTransform;
};
static_assert(sizeof(DeviceInstance) == 324);

struct GPUInstance : DeviceInstance {
    PluginBase* instance;
    PluginInterface* owner;
    int hiddenMaterialId; // of light geometry
};

struct GPUMesh {
    MeshInfoBase *start, *end;
};

// The material of an instance has changed. The old one may be gone: only its address means something.
struct GPUUpdate {
    int instance, moving;
    MaterialInterface *oldMtl, *newMtl;
};
struct GPUNode { // the same of an instance on demand
    PluginBase* instance;
    MaterialInterface *oldMtl, *newMtl;
};

// Where a mesh's indices begin in the arrays of a package; -1: it has none there.
struct PackageMesh {
    int firstIndex = -1, channelFirstIndex[gpuMapChannels] = {-1, -1, -1, -1, -1};
    int channelCount = 0;
    int endFirstIndex = -1, endChannelFirstIndex[gpuMapChannels] = {-1, -1, -1, -1, -1};
};
static_assert(sizeof(PackageMesh) == 52);

// All static or all moving instances, with their meshes joined.
struct ScenePackage {
    enum Flags : uint32_t { lightsOnly = 1 };

    // Three floats a vertex, three indices a face; these count from the array's first vertex.
    struct Arrays {
        std::vector<float> vertices;
        std::vector<int> indices;
    };

    std::vector<DeviceInstance> instances;
    std::vector<PackageMesh> meshes;
    std::vector<int> triangleInstance, triangleId; // one a stored triangle; -1: of no instance
    Arrays mesh, channel[gpuMapChannels];          // mesh: the normals, as the corners are in the triangles
    Arrays endMesh, endChannel[gpuMapChannels];
    std::vector<int> lightInstances;
    std::vector<RTLightInterface*> lights;
    std::vector<RTMtlInterface*> materials;
};

// A mesh on demand, in its own space; the arrays are filled when the hierarchy is built.
struct OCLDynamicMesh {
    MeshInfo *start = nullptr, *end = nullptr; // end: of one that was stored as moving
    float t0 = 0, t1 = 0;
    StaticBox box;
    bool dirty = true;
    bool moving = false; // which form the arrays have; a mesh whose vertices stay has the still one

    int faceCount = 0;
    // Still: a corner and its two edges, 9 floats. Moving: the same at both ends with a 0 after each vector,
    // then the two times, 26 floats.
    std::vector<float> faces;
    // Still, 2 words: {split, child << 2 | axis} or {first, count << 2 | 3}. Moving, 5 words:
    // {split, child << 2 | axis, velocity} or {movingLeaf | count, first, 0, 0, 0}.
    static constexpr uint32_t movingLeaf = 0xFF800000;
    int nodeCount = 0;
    std::vector<uint32_t> nodes;
    std::vector<int> leafList;    // faces
    std::vector<int> faceNormals; // three a face
    std::vector<float> normals;   // moving: each followed by that of the end
    int channelCount = 0;
    ScenePackage::Arrays channels[gpuMapChannels];
    std::vector<int> faceValues; // material ids, when every face has one
};

struct OCLBVHPrim {
    int index;
    StaticBox box; // in the world
    const DynamicGeometryRecord* record;
};
struct OCLMovingBVHPrim {
    StaticBox box; // around both ends of the segment
    MovingBox movingBox;
    const DynamicGeometryRecord* record;
    int sample; // at which the segment begins
};

// Inner: {left child << 2 | axis, split}, the right child follows the left. Leaf: {first << 2 | 3, count}.
struct BVHNode {
    static constexpr uint32_t leaf = 3;
    static constexpr float nothing = -1e18f; // the count of the only node of an empty hierarchy

    uint32_t word0;
    float word1;
    StaticBox box;
};
static_assert(sizeof(BVHNode) == 32);

class OCLBVHTree {
public:
    virtual ~OCLBVHTree() = default;
    virtual void buildTree(ProgressCallback*, ThreadManager*, int threadCount, int keep) = 0;
    virtual OCLBVHPrim* storeDynamicMesh(const DynamicGeometryRecord*) = 0;
    virtual void storeDynamicMovingMesh(const DynamicGeometryRecord*, int sample, const MovingBox*) = 0;
    virtual void clear() = 0;
    virtual int findMesh(MeshInfo* start) = 0; // -1: none
    virtual int findStaticPrim(const DynamicGeometryRecord*) = 0;

    std::vector<BVHNode> nodes;
    std::vector<int> primIndices; // the static primitives count first, then the moving ones
    std::vector<std::unique_ptr<OCLDynamicMesh>> meshes;
    std::vector<OCLBVHPrim> staticPrims;
    std::vector<OCLMovingBVHPrim> movingPrims;
};

} // namespace KUtils
