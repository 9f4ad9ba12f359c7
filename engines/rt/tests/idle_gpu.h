/*
 * Stands in for a device where code needs an RTOpenCLInterface: its methods return at once, and
 * those that have to answer say null, false or 0.
 */
#pragma once

// A GPU engine that takes everything and does nothing.

#include "engines/common/gpu_engine.h"

namespace KUtils {

class IdleGPU : public RTOpenCLInterface {
public:
    PluginBase* getPlugin() override { return nullptr; }
    int initRenderer(KeloRenderer*, int) override { return 0; }
    void finishRendering(KeloRenderer*) override {}
    int renderSamplePacket(const RTBundleHeader*, RTSample*, int, int) override { return 0; }
    void uploadGeometryTree(RTRayserver*) override {}
    void uploadLights(KeloRenderer*) override {}
    void uploadBitmaps(int) override {}
    void uploadGeometry(KeloRenderer*) override {}
    bool hasMeshLights() override { return false; }
    void addMaterial(RTMtlInterface*) override {}
    void removeMaterial(RTMtlInterface*) override {}
    void materialPluginChanged(PluginBase*) override {}
    void materialPluginRemoved(PluginBase*) override {}
    void updateNodes(int) override {}
    // The results stay as the caller has filled them.
    void traceRayPacket(const float*, const float*, const float*, const float*, int, int, int, int,
                        const int*, float*, int, int, int) override {}
    // With this answer RTServer::tracesOnGPU() is false for every thread, and tracePacketsOnGPU()
    // takes nothing from the results but finds all hits in the set itself.
    bool isMixedTraceMode() override { return false; }
    // No thread index is below 0, so this alone would keep threads off the device as well.
    int getMaxThreadSlots() override { return 0; }
    void setTextureOptions(int, int, int) override {}
    void setMixedMode(int) override {}
    void clearMaterialsChanged() override {}
    void freeSceneData() override {}
};

} // namespace KUtils
