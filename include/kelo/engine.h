#pragma once

// The interactive progressive engine as host and core see it.

#include "kelo/forward.h"

#include <chrono>

namespace KUtils {

struct RTStatistics {
    double pathsPerSecond;
    uint32_t milliseconds, samples;
};
struct RTLookupEntry {
    int64_t key;
    const int* record;
};
struct RTPickHit {
    double distance;
    int value1, value2;
};

// RTEngineCallback and RTPickCallback are called from render threads.
class KELO_API RTEngineCallback {
public:
    virtual void onStart() {}
    virtual void onLimit(int reason) {} // 0 time, 1 noise, 2 samples; once an image
    virtual void onPublish() {}
};
class KELO_API RTPickCallback {
public:
    virtual void onPick(int tag, uint32_t count, const RTPickHit*) = 0;
};

// Control of the running engine. Any thread may call these functions, also during a render.
class KELO_API RTEngineInterface : public Interface<2008031102> {
public:
    static constexpr PluginID pluginType = 2007032001;

    virtual void noOperation1() = 0;
    virtual void setDistributedMode(int) = 0; // not 0: local threads take no work
    virtual void setTraceDepth(int) = 0;
    virtual void noOperation2(int) = 0;
    virtual void setBundleSize(int) = 0;
    virtual void setSamplesPerPixel(int) = 0;
    virtual void setCoherentTracing(int) = 0;
    virtual void setTimeLimit(float minutes) = 0; // 0: none
    virtual void setNoiseThreshold(float) = 0;
    virtual void setShowNoiseMask(int) = 0;
    virtual void setCallback(RTEngineCallback*) = 0;
    virtual void noOperation3(int) = 0;
    virtual void noOperation4(int) = 0;
    virtual void setGIDepth(int) = 0;
    virtual void setRenderRegion(int x, int y, int width, int height) = 0;
    virtual int getStatistics(RTStatistics*) = 0;
    virtual void setPaused(int) = 0;
    virtual void restartImage() = 0;
    virtual void setDataIndex(int) = 0;
    virtual int setStereo(int mode, float eyeDistance, int focus) = 0;
    virtual void setStopWhenDone(int) = 0;
    virtual void setSampleLimit(int) = 0; // 0: none
    virtual void requestPick(int tag, int maxHitsPlus1, double epsilon, RTPickCallback*, double x,
                             double y) = 0;
    virtual uint32_t setLookupTable(uint32_t row, int count, const RTLookupEntry*) = 0;
    virtual void setProgressiveSamplesPerPixel(int) = 0;
};

// A renderer has this interface where the progressive engine renders.
class KELO_API RTRendererInterface : public Interface<2010220801> {
public:
    virtual int getEngineKind() = 0; // 2 GPU engine, 1 processor
    virtual void lockScene(int shared) = 0;
    virtual void unlockScene(int shared) = 0;
};

struct DRRequest {
    uint32_t words[4]; // the first numbers the render server; all zero for local threads
};

enum RenderDataStatus : int { bundleGiven = 0, noMoreBundles = 1, noBundleNow = 2 };

// After how long a silence a render server counts as lost: KELO_DR_TIMEOUT.
KELO_API std::chrono::seconds getServerTimeout();

// The engine's source of work for local and remote render threads.
class KELO_API DRTask {
public:
    virtual void reserved0() {}
    virtual void reserved1() {}
    virtual void setRenderer(KeloRenderer*) {}
    virtual void stop() = 0;
    virtual void start() = 0;
    virtual void stopAgain() {}
    // Returns a RenderDataStatus. A bundle is one malloc block; its consumer frees it.
    virtual int getRenderData(const DRRequest*, int dataIndex, int, int frameIndex, void** bundle,
                              int* size) = 0;
    virtual int receiveResult(int requester, int samples, int, int frameId, const void* block, int size) = 0;
    virtual void requesterLost(const DRRequest*) {} // no more results will come from it
};

} // namespace KUtils
