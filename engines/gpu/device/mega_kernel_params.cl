// All that kernels know of a render, as host and device see it: two blocks, and the addresses of the buffers,
// which setMegaKernelParams gathers in one record.

#ifndef KELO_MEGA_KERNEL_PARAMS
#define KELO_MEGA_KERNEL_PARAMS
#include "light_records.cl"
#include "scene_node_mesh.cl"
#include "tex_instructions.cl"

enum { noFocus = 0, focusOfFrame = 2 };

// The types of cameras, numbered as in the camera settings.
enum {
    perspectiveCamera,
    sphericalCamera,
    cylindricalCamera,
    cylindricalOrthoCamera,
    boxCamera,
    fishEyeCamera,
    warpedSphericalCamera,
    orthographicCamera,
    pinholeCamera
};

// What the settings have switched off for all lights and surfaces.
enum RenderSwitches {
    lightsAreOff = 1,    // lights light no surface, but the camera and its mirrors see them
    lightsAreUnseen = 2, // the camera and its mirrors see neither lights nor what these light directly
    shadowsAreOff = 4,
    glossIsOff = 8,       // rough layers are smooth
    backFacesAreOff = 16, // the camera and shadow rays look through them
    ownDepthsAreOff = 32, // all layers have the depth of the settings
};

typedef struct {
    float clipNear, clipFar;
    int projection, isStereo;
    int width, height;
    int bitmapWidth, bitmapHeight;
    int region[4]; // left, top, width, height
    float up[3], giDistance;      // how far diffuse rays reach
    float right[3], giSaturation; // of indirect light, as the next two
    float forward[3], giContrast;
    float camPos[3], giContrastBase;
    float fov, pixelAspect;
    int motionBlur;
    int linearWorkflow;
    float shutterStart[12], shutterEnd[12];
    int numBounces, numGIBounces, reflectCaustics, refractCaustics;
    float filmOffset[2], filmScale[2]; // from a sample's place to pixels of the image
    float halfWidth; // half the view's width, at distance 1 unless the camera is orthographic
    float lensBias, lensRotation, lensAnisotropy;
    int lensSides; // 0: round
    float cylinderHeight;
    float ballDistance, ballCurve; // of the fish-eye
    float leftEye[12];             // in the camera's space; the right one is its mirror image
    int focusMode;
    float aperture, focusDistance;
    float giMultiplier[2]; // of the first diffuse bounce and of all later ones
    int giFindsLights[2];  // of the same; 0: there light samples bring all direct light
    int switches;
    int layerDepth; // of layers without a depth of their own
    float workflowGamma;
    float three; // this and the next always hold what their names say, and no kernel reads them
    int two;
    float lightLevel[3]; // of lights that follow the global light level
} CameraBlock;

// What one kind of rays sees when it leaves the scene: the image times its weight, over the colour.
typedef struct {
    float color[3];
    float imageWeight;
} SkyColor;
enum { backgroundSky, giSky, reflectionSky, refractionSky, skyKinds };

typedef struct {
    int triangleCount;
    float box[8], movingBox[8]; // two corners, each followed by 1
    int movingTriangleCount;
    int hasLights;
    int tileWidth, tileHeight;
    int lightCount;
    SkyColor sky[skyKinds];
    int mapping, hasImage;
    float mapTransform[3][4];
    float flipsAndMult[4], flips[2];
    int domeCount;
    int mostPassedSurfaces, mostBounces;
    int mapWidth;
    float frameRandom;
    float mapMult;
    int mapColorSpace;
    float mapGamma;
    int mapHeight;
} RenderBlock;

// The image of a dome, as the texture of its light lays it around the scene.
typedef struct {
    float number; // among the images of lights; -1: devices have only the light's map
    float layout;
    float axes[3][4], flips[2];
} DomeImage;

// LightTraits stand in front of each light's record, and tell what that has no room for.
enum BeamShape { noBeam, openBeam, roundBeam, rectangularBeam, linearCone, smoothCone };
typedef struct {
    float followsLevel, castsShadows;
    float diffuse, specular; // how much of the light diffuse and glossy layers get
    float ambient;           // the part that comes to every surface from straight above
    float softness;          // the radius of a point light; of a direct one that of its cone of rays
    float decay, decayStart; // the exponent of the distance, and where it begins to dim; 0: at once
    float nearStart, nearEnd, farStart, farEnd; // where the light fades in and out
    float beam;                                 // a BeamShape
    // Half the beam's width and height, at distance 1 of a point; of a cone the angles of its edge.
    float beamSize[2];
    float hotSpot;     // the part of the cross-section that has all light
    float reach;       // the length of one unit along a parallel beam
    float toBeam[12];  // from the world into the beam's space, where it leaves the plane z = 0 downwards
    DomeImage image;
} LightTraits;

// Where the noise's tables begin in samplerBase3: behind the sampler's own entries.
enum {
    samplerTableSize = 65536,
    noisePermutation = samplerTableSize,
    noiseGradients = noisePermutation + 256
};
// The size of a path, for kernels that keep their paths in a buffer.
enum { rayStateBytes = 672 };

// The arguments of setMegaKernelParams but the last. Every joined list of map channels begins with three
// zeros, which stand for a channel that a mesh has not.
#define KELO_SCENE_ARGUMENTS(BUFFER, COUNT)                                                                  \
    BUFFER(CameraBlock, camera)                                                                              \
    BUFFER(float, samplerBase2)                                                                              \
    BUFFER(float, samplerBase3)                                                                              \
    BUFFER(RenderBlock, render)                                                                              \
    BUFFER(StaticTriangle, triangles)                                                                        \
    BUFFER(TreeNode, treeNodes)                                                                              \
    BUFFER(int, leafFaces)                                                                                   \
    BUFFER(int, triangleNodes)                                                                               \
    BUFFER(int, triangleIds)                                                                                 \
    BUFFER(NodeRecord, nodes)                                                                                \
    BUFFER(MeshRecord, meshes)                                                                               \
    BUFFER(int, normalIndices)                                                                               \
    BUFFER(float, normals)                                                                                   \
    BUFFER(int, triangleKernels)                                                                             \
    BUFFER(int, movingTriangleKernels)                                                                       \
    BUFFER(int, movingTriangleNodes)                                                                         \
    BUFFER(int, movingTriangleIds)                                                                           \
    BUFFER(NodeRecord, movingNodes)                                                                          \
    BUFFER(MeshRecord, movingMeshes)                                                                         \
    BUFFER(int, movingNormalIndices)                                                                         \
    BUFFER(float, movingNormals)                                                                             \
    BUFFER(int, endNormalIndices)                                                                            \
    BUFFER(float, endNormals)                                                                                \
    BUFFER(int, movingUVWIndices)                                                                            \
    BUFFER(float, movingUVWs)                                                                                \
    BUFFER(int, movingUVWIndexStarts)                                                                        \
    BUFFER(int, movingUVWStarts)                                                                             \
    BUFFER(int, endUVWIndices)                                                                               \
    BUFFER(float, endUVWs)                                                                                   \
    BUFFER(int, endUVWIndexStarts)                                                                           \
    BUFFER(int, endUVWStarts)                                                                                \
    BUFFER(MotionTreeNode, motionNodes)                                                                      \
    BUFFER(MovingTriangle, movingTriangles)                                                                  \
    BUFFER(int, motionLeafFaces)                                                                             \
    BUFFER(MaterialRecord, materials)                                                                        \
    BUFFER(int, triangleMaterials) /* the static ones, then the moving ones */                               \
    BUFFER(int, lightOffsets)                                                                                \
    BUFFER(float, lightData)                                                                                 \
    BUFFER(int, nodeLights)                                                                                  \
    BUFFER(int, movingNodeLights)                                                                            \
    BUFFER(float, lightSelection)                                                                            \
    BUFFER(BitmapEntry, bitmaps)                                                                             \
    BUFFER(BitmapEntry, lightBitmaps)                                                                        \
    BUFFER(int, uvwIndexStarts)                                                                              \
    BUFFER(int, uvwStarts)                                                                                   \
    BUFFER(int, uvwIndices)                                                                                  \
    BUFFER(float, uvws)                                                                                      \
    BUFFER(int, revision)                                                                                    \
    BUFFER(int, domeOffsets)                                                                                 \
    BUFFER(float, cameraMotion)                                                                              \
    BUFFER(TextureSlot, textureSlots)                                                                        \
    COUNT(stillInstanceCount)                                                                                \
    COUNT(movingInstanceCount)                                                                               \
    BUFFER(DynamicMesh, dynamicMeshes)                                                                       \
    BUFFER(DynamicInstance, instances)                                                                       \
    BUFFER(BoxNode, boxNodes)                                                                                \
    BUFFER(int, boxInstances)                                                                                \
    BUFFER(StaticTriangle, dynamicTriangles)                                                                 \
    BUFFER(MovingTriangle, dynamicMovingTriangles)                                                           \
    BUFFER(TreeNode, dynamicNodes)                                                                           \
    BUFFER(MotionTreeNode, dynamicMotionNodes)                                                               \
    BUFFER(int, dynamicLeafFaces)                                                                            \
    BUFFER(int, dynamicNormalIndices)                                                                        \
    BUFFER(float, dynamicNormals)                                                                            \
    BUFFER(int, dynamicUVWIndices)                                                                           \
    BUFFER(float, dynamicUVWs)                                                                               \
    BUFFER(int, dynamicFaceMaterials)                                                                        \
    COUNT(boxNodeCount)

#ifndef __cplusplus

#define KELO_BUFFER_FIELD(type, name) __global const type* name;
#define KELO_COUNT_FIELD(name) int name;
typedef struct {
    KELO_SCENE_ARGUMENTS(KELO_BUFFER_FIELD, KELO_COUNT_FIELD)
} clMegaKernelParams;
typedef __global const clMegaKernelParams* Scene;

// The kernel takes the record as bytes: no kernel's argument may be declared to hold addresses.
#define KELO_BUFFER_ARGUMENT(type, name) __global const type *name,
#define KELO_COUNT_ARGUMENT(name) int name,
#define KELO_KEEP_BUFFER(type, name) scene->name = name;
#define KELO_KEEP_COUNT(name) scene->name = name;
#define KELO_PARAMS_KERNEL                                                                                   \
    __kernel void setMegaKernelParams(KELO_SCENE_ARGUMENTS(KELO_BUFFER_ARGUMENT, KELO_COUNT_ARGUMENT)        \
                                          __global void* params) {                                           \
        __global clMegaKernelParams* scene = (__global clMegaKernelParams*)params;                           \
        KELO_SCENE_ARGUMENTS(KELO_KEEP_BUFFER, KELO_KEEP_COUNT)                                              \
    }

#endif
#endif
