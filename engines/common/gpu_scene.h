#pragma once

// The scene in the form in which the ray server hands it to GPU engines. Most triangles are stored in the ray
// server's own trees, still and moving ones apart. Meshes on demand are not: each has a tree of its own, and
// a hierarchy of boxes lies over their instances. Matrices are three columns.

#include <kelo/gpu_source.h>
#include <kelo/mesh.h>

#include <array>
#include <memory>
#include <vector>

namespace KUtils {

constexpr int gpuMapChannels = 5; // the map channels 0 to 4 reach devices

// An instance of a mesh with stored triangles, as devices read it. The fields for the end of its motion are 0
// unless it moves.
struct DeviceInstance {
    enum : int { noMaterial = -1, lightGeometry = -2 };

    int firstTriangle, triangleCount; // among all static or all moving triangles
    int firstId;                      // a triangle's id minus firstId is its face in the mesh
    int mesh;
    int materialId; // the low word of the material's instance id, or noMaterial or lightGeometry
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
    int hiddenMaterialId; // the material's id where materialId is lightGeometry
};

struct GPUMesh {
    MeshInfoBase *start, *end;
};

// Tells that an instance has got another material. oldMtl may have been deleted: its address is there to be
// compared, not to be followed.
struct GPUUpdate {
    int instance, moving;
    MaterialInterface *oldMtl, *newMtl;
};
struct GPUNode { // the same for an instance of a mesh on demand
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

// All static or all moving instances. The arrays of their meshes are joined end to end.
struct ScenePackage {
    enum Flags : uint32_t { lightsOnly = 1 };

    // `vertices` has three floats a vertex, `indices` three entries a face, which count from the first vertex
    // of the joined array.
    struct Arrays {
        std::vector<float> vertices;
        std::vector<int> indices;
    };

    std::vector<DeviceInstance> instances;
    std::vector<PackageMesh> meshes;
    // One entry for each stored triangle; -1: it belongs to no instance
    std::vector<int> triangleInstance, triangleId;
    Arrays mesh, channel[gpuMapChannels]; // `mesh` holds the normals, as the triangles have the corners
    Arrays endMesh, endChannel[gpuMapChannels];
    std::vector<int> lightInstances;
    std::vector<RTLightInterface*> lights;
    std::vector<RTMtlInterface*> materials;
};

// A mesh on demand, in its own space. OCLBVHTree::buildTree fills the arrays.
struct OCLDynamicMesh {
    MeshInfo *start = nullptr, *end = nullptr; // end: the mesh at the end of its motion, or null
    float t0 = 0, t1 = 0;
    StaticBox box;
    bool dirty = true;
    // Whether the arrays have the moving form; false also where start and end have the same shape
    bool moving = false;

    int faceCount = 0;
    // A face of a still mesh has 9 floats: a corner and its two edges. One of a moving mesh has 26: the same
    // at the start and at the end, with a 0 after each vector, then the two times.
    std::vector<float> faces;
    // A node of a still mesh has 2 words: {split, child << 2 | axis}, or in a leaf {first, count << 2 | 3}.
    // One of a moving mesh has 5: {split, child << 2 | axis, velocity}, or in a leaf {movingLeaf | count,
    // first, 0, 0, 0}.
    static constexpr uint32_t movingLeaf = 0xFF800000;
    int nodeCount = 0;
    std::vector<uint32_t> nodes;
    std::vector<int> leafList;    // the leaves' faces, by number
    std::vector<int> faceNormals; // three indices into `normals` a face
    std::vector<float> normals;   // in the moving form each is followed by the normal at the end
    int channelCount = 0;
    ScenePackage::Arrays channels[gpuMapChannels];
    std::vector<int> faceValues; // the faces' material ids; empty unless every face has one
};

struct OCLBVHPrim {
    int index;
    StaticBox box; // in world space
    const DynamicGeometryRecord* record;
};
struct OCLMovingBVHPrim {
    StaticBox box; // in world space, around both ends of a segment of the motion
    MovingBox movingBox;
    const DynamicGeometryRecord* record;
    int sample; // the motion sample at which the segment begins
};

// A node of the hierarchy of boxes, as {word0, word1}. Inner: {left child << 2 | axis, split}, the right
// child follows the left. Leaf: {first << 2 | 3, count}.
struct BVHNode {
    static constexpr uint32_t leaf = 3;
    static constexpr float nothing = -1e18f; // word1 of the only node of an empty hierarchy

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
    virtual int findMesh(MeshInfo* start) = 0; // -1: it is not stored
    virtual int findStaticPrim(const DynamicGeometryRecord*) = 0;

    std::vector<BVHNode> nodes;
    // What the leaves hold: indices into staticPrims, and behind its end into movingPrims
    std::vector<int> primIndices;
    std::vector<std::unique_ptr<OCLDynamicMesh>> meshes;
    std::vector<OCLBVHPrim> staticPrims;
    std::vector<OCLMovingBVHPrim> movingPrims;
};

} // namespace KUtils
