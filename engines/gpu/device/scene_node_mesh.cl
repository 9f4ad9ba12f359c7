// The records of geometry, as host and device see them. Matrices are three columns, transforms these and an
// offset.

#ifndef KELO_SCENE_NODE_MESH
#define KELO_SCENE_NODE_MESH

enum { mapChannels = 5, noMaterial = -1 };

// The nodes of trees of planes. A node's second child follows its first.
enum { leafAxis = 3, timeAxis = 3, motionLeafMark = -0x800000 }; // the mark is 0xFF800000
typedef struct {
    int split; // the plane's place, as the bits of a float; in a leaf its first entry in the list of faces
    int child; // the first child times 4, plus the axis; in a leaf its count of faces times 4, plus leafAxis
} TreeNode;
typedef struct {
    int split; // as in TreeNode; in a leaf its count of faces, with motionLeafMark
    int child; // as in TreeNode; in a leaf its first entry in the list of faces
    float velocity[3];
} MotionTreeNode;

typedef struct {
    float corner[3], edge1[3], edge2[3], zeros[3];
} StaticTriangle;
typedef struct {
    float x, zero, y, z;
} SpacedVector;
typedef struct {
    float startTime, endTime;
    SpacedVector start[3], end[3]; // a corner and its two edges
} MovingTriangle;

typedef struct {
    int firstTriangle, triangleCount;
    int firstId; // a triangle's id minus firstId is its face in the mesh
    int mesh, materialId;
    int mirrored;
    float normalMatrix[9];
    int endMirrored;
    float endNormalMatrix[9];
    float worldToObjectTransform[12], endWorldToObjectTransform[12];
    float rotation[4], endRotation[4];
    float transform[12], endTransform[12];
} NodeRecord;

// Where a mesh's normals and map channels begin in the lists of indices; -1: it has none.
typedef struct {
    int normalOffset, mapChannelOffset[mapChannels];
    int channelCount;
    int endNormalOffset, endMapChannelOffset[mapChannels];
} MeshRecord;

// A mesh on demand, in its own space. A hierarchy lies over the boxes of all instances of such meshes.
typedef struct {
    int moving; // whether its nodes and triangles are of the moving kind
    int faceCount, firstTriangle, firstNode, firstLeafFace;
    int firstNormalIndex, firstNormal; // these count indices and floats, as the next two do
    int firstUVWIndex[mapChannels];    // -1: it has no such channel
    int firstUVW[mapChannels];
    int unused;
    float box[6];
    int normalStride; // in floats
} DynamicMesh;

typedef struct {
    int mesh; // -1: there is none
    int isMulti, material;
    int faceMaterials; // with isMulti: where the materials of its faces begin
    int mirrored;
    float normalMatrix[9];
    int endMirrored;
    float endNormalMatrix[9];
    int moving;
    float startTime, endTime;
    float worldToObjectTransform[12], endWorldToObjectTransform[12];
    float transform[12], endTransform[12];
    int unused[13];
} DynamicInstance;

typedef struct {
    int child;   // the first child times 4, plus the axis; in a leaf its first entry times 4, plus leafAxis
    float split; // the plane's place; in a leaf its count of instances
    float box[6];
} BoxNode;

#endif
