#pragma once

// The interface through which the progressive engine drives a GPU engine, and the work that it hands over.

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
    mixedDevicesIntersect = 2, // the processor's threads shade, the devices trace rays for them
};

#pragma pack(push, 4)
// The header of a bundle: a piece of the image's work, with the view and the settings that it is rendered
// with. Render servers receive it in this very form.
struct RTBundleHeader {
    enum Flags : uint32_t {
        progressiveSampling = 8,
        raysSplit = 16, // where a camera ray hits, several rays of a kind may start
    };

    float viewPosition[3], viewTarget[3], viewUp[3];
    uint16_t regionX, regionY, regionWidth, regionHeight; // the part of the image that is being rendered
    // A position is one pixel in one pass over the image. Positions are numbered through all passes.
    uint64_t firstSample;
    uint64_t positions; // how many, from firstSample + skipped on
    uint64_t samplesBeforeRestart;
    uint64_t skipped;
    uint8_t giDepth, traceDepth, unused[2];
    uint32_t samplesPerPixel, coherentTracing;
    uint32_t frameId; // counts the restarts of the image
    uint32_t workListBytes;
    // How many of the positions are rendered: all, or those that the work list marks
    uint32_t sampledPositions;
    uint32_t stereoMode;
    float stereoEyeDistance;
    uint32_t stereoFocus;
    uint32_t flags;
};
#pragma pack(pop)
static_assert(sizeof(RTBundleHeader) == 116 && offsetof(RTBundleHeader, giDepth) == 76);

// One path from the camera. The processor's thread or the device that traces it fills in `color` and
// `backdrop`.
struct RTSample {
    double x, y;     // in the image, in pixels
    uint16_t px, py; // the pixel, within the region
    AColor color;
    int index;     // the sample's number among those of its pixel
    uint32_t seed; // the same for all samples of a pixel
    float value;   // random, in [0, 1): the path ends where its chance to go on is no greater
    int pass;
    const RTBundleHeader* bundle;
    Color backdrop = {}; // the part of `color` that shows the environment, see ShadeResult
};
static_assert(offsetof(RTSample, index) == 36);

// A GPU engine. Several threads call renderSamplePacket and traceRayPacket at once; for all else there is one
// caller at a time.
class RTOpenCLInterface : public Interface<2009111301, "EXT_RTOPENCL"> {
public:
    // Returns how many slots it offers to worker threads; 0: there is no device
    virtual int initRenderer(KeloRenderer*, int engineMode) = 0;
    virtual void finishRendering(KeloRenderer*) = 0;
    // Renders the samples, or as many of the first ones as the device takes at once, and returns how many.
    // Below 1: the device is lost, and the processor renders the image anew.
    virtual int renderSamplePacket(const RTBundleHeader*, RTSample*, int count, int slot) = 0;
    virtual void uploadGeometryTree(RTRayserver*) = 0;
    virtual void uploadLights(KeloRenderer*) = 0;
    virtual void uploadBitmaps(int force) = 0;
    virtual void uploadGeometry(KeloRenderer*) = 0;
    virtual bool hasMeshLights() = 0;
    virtual void addMaterial(RTMtlInterface*) = 0;
    virtual void removeMaterial(RTMtlInterface*) = 0;
    // Both get plug-ins of every kind, not only materials. materialPluginChanged: this one was edited, or
    // uses one that was. materialPluginRemoved: this one is about to be deleted.
    virtual void materialPluginChanged(PluginBase*) = 0;
    virtual void materialPluginRemoved(PluginBase*) = 0;
    virtual void updateNodes(int geometryChanged) = 0; // not 0: the geometry has just been uploaded
    // Finds the nearest static triangle for each of `count` rays. Origins and directions have four floats a
    // ray; a skip index is that of a stored triangle, which the ray ignores, or -1. results: four arrays of
    // count floats, the distances, the weights of corner 2, those of corner 1, and the triangles' indices,
    // negative for a miss. When the device fails, isMixedTraceMode answers false from then on, and the
    // processor traces these rays too.
    virtual void traceRayPacket(const float* origins, const float* directions, const float* minDistances,
                                const float* maxDistances, int, int, int, int, const int* skipIndices,
                                float* results, int previousCount, int count, int thread) = 0;
    virtual void reserved19() {}
    virtual bool isMixedTraceMode() = 0;
    virtual int getMaxThreadSlots() = 0; // threads with a lower number may call traceRayPacket
    virtual void setTextureOptions(int size, int resize, int format) = 0;
    virtual void setMixedMode(int) = 0;
    virtual void reserved24() {}
    virtual void clearMaterialsChanged() = 0;
    virtual void freeSceneData() = 0; // called after every set of edits
};

} // namespace KUtils
