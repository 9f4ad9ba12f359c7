#pragma once

// KeloRenderer, which every hook of a plug-in is given: it runs the render sequence, traces and shades.

#include "kelo/context.h"
#include "kelo/geometry.h"
#include "kelo/plugin.h"

#include <memory>

class KeloRendererState; // the core's own

namespace KUtils {

class DRTask;
struct DRRequest;

constexpr int mostGPUWorkers = 256;

class KELO_API ImageFunction {
public:
    virtual ~ImageFunction() = default;
};

class KELO_API KeloCore : public Plugin {
public:
    // Workers of a GPU engine have thread numbers above the thread count.
    virtual KeloThreadData* getThreadData(int thread) = 0;
};

class KELO_API KeloRenderer : public KeloCore, public ImageFunction {
public:
    virtual void resetAtmosphere(KeloContext&) = 0;
    virtual void evalEnvironment(KeloContext&) = 0;
    virtual void setDefaultRenderChannels(KeloContext&) = 0; // once per camera hit, after shading
    virtual int findIntersection(KeloContext&) = 0;          // casts without shading
    virtual void shadeRayResult(KeloContext&) = 0;
    virtual Color traceRay(KeloContext&) = 0;
    virtual double getTimeInFrames(double time) = 0;
    virtual int registerIrradianceMap(IrradianceMapOwner*) = 0;

    virtual int beginSequence(KeloSequenceData*) = 0; // 0: failed; the caller calls endSequence all the same
    virtual int beginFrame(KeloFrameData*) = 0;
    virtual void renderImage(const KeloImageData&) = 0;
    virtual void endFrame() = 0;
    virtual void endSequence() = 0;
    // infiniteOnly: only plug-ins with InfiniteGeomGenInterface. A render thread may ask for it too, while
    // all others are parked.
    virtual void compileGeometry(int infiniteOnly = 0) = 0;
    virtual void clearGeometry(int infiniteOnly = 0) = 0;
    virtual int traceScreenRay(KeloContext&, double x, double y) = 0;
    virtual void renderBegin() = 0;
    virtual void renderEnd() = 0;
    virtual void frameBegin() = 0;
    virtual void frameEnd() = 0;
    virtual void renderActiveBegin() {}
    virtual void renderActiveEnd() {}
    virtual void setResult(KeloContext&, const Color&) = 0;
    virtual int reservedHosts31() { return 0; }
    virtual int reservedHosts32() { return 0; }
    virtual int reservedHosts33() { return 0; }
    virtual int reservedHosts34() { return 0; }
    virtual int reservedHosts35() { return 0; }
    virtual int reservedHosts36() { return 0; }
    virtual int reservedHosts37() { return 0; }
    virtual int reservedHosts38() { return 0; }
    virtual int reservedHosts39() { return 0; }
    virtual void rayserverStart() = 0;
    virtual void rayserverEnd() = 0;
    virtual void modifySequenceData(KeloSequenceData*) {}
    virtual void modifyFrameData(KeloFrameData*) {}

    KeloSequenceData* getSequenceData() const { return sequenceData; }
    KeloFrameData* getFrameData() const { return frameData; } // may be null during a reload
    KeloImageData* getImageData();
    int getNumThreads() const;
    bool isFrameInProgress() const;
    // Mode 1 uninstalls second, others install the first.
    void setCameraRaySampler(KeloCamera*, int mode, KeloCamera* second);
    IrradianceMap* getIrradianceMap(int index);
    KeloSequenceData* releaseSequenceData();
    void reopenSequenceData(KeloSequenceData*);
    Vector getViewDirection();
    PluginManager* getPluginManager();

    void* registerDRTask(DRTask*);
    int getRenderData(const DRRequest*, void* task, int dataIndex, int, int frameIndex, void** bundle,
                      int* size, int);
    int sendResult(uint64_t* out, void* task, int samples, int, int frameId, const void* block, int size);

    KeloRendererState* getState() const { return state.get(); }

protected:
    KeloRenderer();
    ~KeloRenderer() override;

    std::unique_ptr<KeloRendererState> state;
    KeloSequenceData* sequenceData = nullptr;
    KeloFrameData* frameData = nullptr;
};

template<class Context> class KELO_API GenRenderer : public KeloRenderer {};

class KELO_API KeloPluginRendererInterface : public Interface<2009100802, "EXT_PLUGIN_RENDERER"> {
public:
    virtual PluginManager* getPluginManager(KeloRenderer* = nullptr) = 0;
};

class KELO_API KeloRendererSceneAccess : public Interface<2007113001> {
public:
    virtual KeloScene* getScene() = 0;
};

class KELO_API CommandQueueInterface : public Interface<0x2008031100, "EXT_COMMAND_QUEUE"> {
public:
    virtual CommandQueue* getCommandQueue() = 0;
};

class KELO_API KeloPluginRenderer : public GenRenderer<KeloContext2>, public KeloPluginRendererInterface {
public:
    KeloPluginRenderer();
    ~KeloPluginRenderer() override;
    void init(PluginManager*); // registers the core's plug-in types

    PluginInterface* newInterface(InterfaceID) override;
    bool addInterface(PluginInterface*, int owned) override;
    bool removeInterface(PluginInterface*) override;
    PluginBase* getPlugin() override { return this; }
    PluginManager* getPluginManager(KeloRenderer* = nullptr) override;

    KeloThreadData* getThreadData(int thread) override;
    void resetAtmosphere(KeloContext&) override;
    void evalEnvironment(KeloContext&) override;
    void setDefaultRenderChannels(KeloContext&) override;
    int findIntersection(KeloContext&) override;
    void shadeRayResult(KeloContext&) override;
    Color traceRay(KeloContext&) override;
    double getTimeInFrames(double time) override;
    int registerIrradianceMap(IrradianceMapOwner*) override;
    int beginSequence(KeloSequenceData*) override;
    int beginFrame(KeloFrameData*) override;
    void renderImage(const KeloImageData&) override;
    void endFrame() override;
    void endSequence() override;
    void compileGeometry(int infiniteOnly = 0) override;
    void clearGeometry(int infiniteOnly = 0) override;
    int traceScreenRay(KeloContext&, double x, double y) override;
    void renderBegin() override;
    void renderEnd() override;
    void frameBegin() override;
    void frameEnd() override;
    void setResult(KeloContext&, const Color&) override;
    void rayserverStart() override;
    void rayserverEnd() override;
};

class KELO_API KeloRTPluginRenderer : public KeloPluginRenderer {
public:
    // Chooses the view that gives the camera when there are several; null: the first. A progressive render
    // that runs takes the choice with the next edits.
    void setCameraPlugin(KeloPlugin*);
    const KeloPlugin* getCameraPlugin() const; // it may have been deleted since
};

} // namespace KUtils
