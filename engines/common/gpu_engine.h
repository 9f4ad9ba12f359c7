#pragma once

// A GPU engine as the progressive engine drives it, and the work that it is given.

#include <kelo/gpu_source.h>

#include <cstddef>

namespace KUtils {

class RTRayserver;

// The values of the engine's parameter "use_opencl".
enum EngineMode : int {
    engineProcessor = 0,
    engineSingleKernel = 1,
    engineMultiKernel = 2,
    engineIntersectionOnly = 3,
    engineCUDA = 4,
};

// How devices and processor share a render.
enum MixedMode : int {
    mixedDevicesAlone = 0,
    mixedSideBySide = 1,
    mixedDevicesIntersect = 2, // the processor's threads shade, the devices trace their packets
};

#pragma pack(push, 4)
// The beginning of a bundle of work, as it also travels to render servers.
struct RTBundleHeader {
    enum Flags : uint32_t { progressiveSampling = 8 };

    float viewPosition[3], viewTarget[3], viewUp[3];
    uint16_t regionX, regionY, regionWidth, regionHeight; // what of the image is being rendered
    // Positions are numbered through all passes of an image.
    uint64_t firstSample;
    uint64_t positions; // from firstSample + skipped on
    uint64_t samplesBeforeRestart;
    uint64_t skipped;
    uint8_t giDepth, traceDepth, unused[2];
    uint32_t samplesPerPixel, coherentTracing;
    uint32_t frameId; // counts the restarts of the image
    uint32_t workListBytes;
    uint32_t sampledPositions; // those that the work list marks; all of them without one
    uint32_t stereoMode;
    float stereoEyeDistance;
    uint32_t stereoFocus;
    uint32_t flags;
};
#pragma pack(pop)
static_assert(sizeof(RTBundleHeader) == 116 && offsetof(RTBundleHeader, giDepth) == 76);

// One path from the camera. Whoever traces it fills in the colour.
struct RTSample {
    double x, y;     // in the image, in pixels
    uint16_t px, py; // the pixel, within the region
    AColor color;
    int index;     // among the pixel's samples
    uint32_t seed; // of the pixel
    float value;   // in [0, 1): the path ends where its chance to go on falls to this
    int pass;
    const RTBundleHeader* bundle;
};
static_assert(sizeof(RTSample) == 64 && offsetof(RTSample, index) == 36);

// Only renderSamplePacket and traceRayPacket are called by several threads at once.
class RTOpenCLInterface : public Interface<2009111301, "EXT_RTOPENCL"> {
public:
    virtual int initRenderer(KeloRenderer*, int engineMode) = 0; // its worker slots; 0: no device
    virtual void finishRendering(KeloRenderer*) = 0;
    // How many of the first samples it has traced. Below 1: the device is lost, and the processor renders the
    // image anew.
    virtual int renderSamplePacket(const RTBundleHeader*, RTSample*, int count, int slot) = 0;
    virtual void uploadGeometryTree(RTRayserver*) = 0;
    virtual void uploadLights(KeloRenderer*) = 0;
    virtual void uploadBitmaps(int force) = 0;
    virtual void uploadGeometry(KeloRenderer*) = 0;
    virtual bool hasMeshLights() = 0;
    virtual void addMaterial(RTMtlInterface*) = 0;
    virtual void removeMaterial(RTMtlInterface*) = 0;
    // Any plug-in that was edited, or that uses one that was; any that is about to be deleted.
    virtual void materialPluginChanged(PluginBase*) = 0;
    virtual void materialPluginRemoved(PluginBase*) = 0;
    virtual void updateNodes(int geometryChanged) = 0; // not 0: the geometry has just been uploaded
    // The nearest static triangles. Origins and directions have four floats a ray; a skip index is that of a
    // stored triangle, or -1. results: four arrays of count floats, the distances, the weights of corner 2,
    // those of corner 1, and the triangles' indices, negative for a miss. When the device fails,
    // isMixedTraceMode answers false from then on, and the processor traces these rays too.
    virtual void traceRayPacket(const float* origins, const float* directions, const float* minDistances,
                                const float* maxDistances, int, int, int, int, const int* skipIndices,
                                float* results, int previousCount, int count, int thread) = 0;
    virtual void reserved19() {}
    virtual bool isMixedTraceMode() = 0;
    virtual int getMaxThreadSlots() = 0; // threads below it may call traceRayPacket
    virtual void setTextureOptions(int size, int resize, int format) = 0;
    virtual void setMixedMode(int) = 0;
    virtual void reserved24() {}
    virtual void clearMaterialsChanged() = 0;
    virtual void freeSceneData() = 0; // after every set of edits
};

} // namespace KUtils
