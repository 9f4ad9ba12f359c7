#pragma once

// The two records of a render: what holds for all its frames, and what holds for one. Settings plug-ins write
// them before the render begins; render threads read them without locks.

#include "kelo/camera.h"
#include "kelo/environment.h"
#include "kelo/image_sampling.h"
#include "kelo/light_manager.h"
#include "kelo/output.h"
#include "kelo/sampling.h"
#include "kelo/settings.h"
#include "sdk/progress/progress_callback.h"
#include "sdk/threads/thread_manager.h"

#include <atomic>
#include <memory>

namespace KUtils {

constexpr int usualKFBFlags = 16; // what hosts ask of the frame buffer's window

// Which part of a pixel gives its value to render channels that are not filtered.
enum UnfilteredFragment : int { takeLargestPart, takeNearestPart };

// What holds for a whole render: first its services, with who sets them in brackets, then numbers.
struct KELO_API SequenceFields {
    KeloRenderer* renderer = nullptr;           // [core]
    ProgressCallback* progress = nullptr;       // [host]
    RegionDoneCallback* regionDone = nullptr;   // [host]
    ThreadManager* threadManager = nullptr;     // [host]
    int numThreads = 0;                         // [core] set first; every context's threadIndex is below it
    int multithreaded = 1;                      // [core] numThreads > 1; nothing here asks for it
    ResourceManager* resourceManager = nullptr; // [core] numThreads + 1 thread slots
    RayServerInterface2* rayServer = nullptr;   // [core, or the progressive engine]
    KeloGlobalLightManager* globalLightManager = nullptr;   // [host, or the progressive engine]
    DirectLightManager* lightManager = nullptr;             // [core]
    SamplingService* samplingService = nullptr;             // [core]
    KeloIntersectionShader* intersectionShader = nullptr;   // [host; plug-ins chain theirs]
    ImageFilter* pixelFilter = nullptr;                     // [filter plug-ins] null: a box of one pixel
    RegsGen* regsGen = nullptr;                             // [settings] null: the core's own order
    KeloCamera* keloCamera = nullptr;                       // [camera plug-in] null: the core makes one
    KeloCameraSampler* cameraSampler = nullptr;             // [render view] camera motion
    KeloColorMapper* colorMapper = nullptr;                 // [core]
    CameraExposure* cameraExposure = nullptr;               // [core]
    KeloChannelFactors* channelFactors = nullptr;           // [lens effects]
    KeloKFB* frameBuffer = nullptr;                         // [core] null when the image goes elsewhere
    void* frameBufferWindow = nullptr;                      // [host, on a render server] native handle
    KLRegionData* imageRegion = nullptr;                    // [core] the whole image of the frame
    KeloDistributedRenderer* distributedRenderer = nullptr; // [host]

    double animStart = 0, animEnd = 1;

    int kfbOn = 1, kfbFlags = usualKFBFlags;
    int isServer = 0;       // this process renders for another one
    int renderMode = 0;     // allLightsOn, or 0
    int flags = 0;          // cropFilesToAlpha, or 0
    int maxTraceDepth = 5;  // [core] mtl_maxDepth; nothing here asks for it
    int movingGeometry = 0; // [core] whether motion blur is on
    int imageWidth = 0, imageHeight = 0;
    int diffuseSamples = 0;              // [core] the square of dmcGI.subdivs
    int interpolationMaps = 0;           // glossy layers may register interpolation maps
    int noGISpecular = 0;                // indirect light comes neither by mirrors nor through glass
    bool hasShadowlessMaterials = false; // [materials] some surfaces stop diffuse rays, but no shadow rays
    int backFaceTranslucency = 1;        // translucent bodies show what lies behind them
    struct {
        int compression = 3, half = 0;
        const char* extraAttributes = nullptr;
    } exr;
    struct {
        int unfiltered_fragment_method = takeLargestPart;
    } renderChannels;
};

// A KeloSequenceData::renderMode: lights shine too that the scene has switched off.
constexpr int allLightsOn = 2;
// A bit of KeloSequenceData::flags: EXR files of all channels leave out the transparent border.
constexpr int cropFilesToAlpha = 0x200;

class KELO_API KeloSequenceData : public PluginBase, public KeloParams, public SequenceFields {
public:
    KeloSequenceData();
    ~KeloSequenceData() override;
    void setDefaults();

    int newMaterialID() { return ++materialIDs; } // 1, 2, ... within a render
    void resetMaterialIDs() { materialIDs = 0; }

private:
    std::atomic<int> materialIDs = 0;
    struct Extensions; // the extensions that exist even without the host's classes
    std::unique_ptr<Extensions> extensions;
};

struct KELO_API FrameFields {
    double t = 0, frameStart = 0, frameEnd = 0; // the frame's time and its motion interval, in scene time
    int currentFrame = 0;
    // The camera looks along -Z.
    TraceTransform worldToCam = TraceTransform::identity(), camToWorld = TraceTransform::identity();
    float fov = 0.7853982f; // across the image's width; angles are in radians, lengths in scene units
    float nearRange = 0, farRange = unlimited;
    // How far away the picture is sharp. An orthographic view is as wide as a perspective one is there.
    float focal_dist = 0;
    float aperture = 0.2f, rotation = 0; // of the lens: its radius, and how far it is turned
    int clippingPlanes = 0;
    float clipNear = 0, clipFar = unlimited;
    int projType = 0;
    float zoomFractor = 1;
    int infiniteProj = 0; // with projType 1: orthographic
    float height = 0;     // of the cylindrical camera's picture
    int auto_fit = 1;     // of the fish-eye camera, as the next two: see SettingsCamera
    float dist = 1, curve = 0.5f;
    int orthoAdjustToScene = 0; // stored only
    Color ambient, background, globalLightLevel{1, 1, 1}, keloGIBackground, keloRRBackground,
        keloRefractBackground;
    float rgn_left = 0, rgn_width = 0, rgn_top = 0, rgn_height = 0;
    int imgWidth = 0, imgHeight = 0;
    // The bitmap's size, and the part of it (r_...) that is rendered.
    int bmp_width = 0, bmp_height = 0, r_left = 0, r_width = 0, r_top = 0, r_height = 0;
    float devAspect = 1;
    int fieldMask = 3, fieldOrder = 0, firstField = 0; // of interlaced video; stored only
    float dark_mult = 1, bright_mult = 1;

    double sceneOffset[3] = {}; // subtracted from all placements and hit points
    float pixelAngle = 0;       // a pixel at distance d is d * pixelAngle / imgWidth wide
    float offsetX = 0, scaleX = 1, sizeX = 1, offsetY = 0, scaleY = 1, sizeY = 1;
    TraceTransform camStart = TraceTransform::identity(), camEnd = TraceTransform::identity();
};

class KELO_API KeloFrameData : public PluginBase, public FrameFields {
public:
    KeloFrameData();
    ~KeloFrameData() override;
    void setDefaults();

    bool project(const double p[3], double& x, double& y) const; // to image pixels; false behind the camera
    TracePoint getSceneOffset() const { return TracePoint(sceneOffset); }

private:
    struct Extensions;
    std::unique_ptr<Extensions> extensions;
};

// --- extensions of the sequence data: seq->newInterface(id); any may be missing

class KELO_API SequenceDataOutputChannels : public Interface<2005131001, "EXT_SDATA_OUTPUT_CHANNELS"> {
public:
    void setDefaults() { channels.setCount(0); }
    Table<RegionChannelCallback*> channels; // borrowed; indexed by channel
};

class KELO_API SequenceDataOutputOptions : public Interface<2005052501, "EXT_SDATA_OUTPUT_OPTIONS"> {
public:
    SequenceDataOutputOptions() { setDefaults(); }
    ~SequenceDataOutputOptions() override;
    void setDefaults(); // frees the arrays; leaves the image writer
    void setFrames(const int* list, int count);
    void setFileName(const char*);
    void setDirName(const char*);

    int imgWidth, imgHeight;
    float pixelAspect;
    int frameStart;
    float framesPerSecond;
    int framePadding;
    char renumberOn;
    float renumberStart, renumberStep, renumberFirstFrame;
    int numFrames;
    int* frames = nullptr;
    int flags; // WriterFlags
    int rawFile, rawFileKFB;
    int fileFormat;
    char *fileName = nullptr, *dirName = nullptr;
    ImageWriterInterface* imageWriter = nullptr;
};

class KELO_API SequenceDataUnitsInfo : public Interface<2007041201, "EXT_SDATA_UNITSINFO"> {
public:
    void setDefaults() {
        meters_scale = 1;
        photometric_scale = 0.001f;
        upDir = {0, 0, 1};
        seconds_scale = 1;
    }
    double meters_scale = 1, photometric_scale = 0.001f;
    Vector upDir{0, 0, 1};
    float seconds_scale = 1;
};

class KELO_API SequenceDataLightCacheRetraceOptions : public Interface<2010102801> {
public:
    int enabled = 0;
    float threshold = 1;
};

class KELO_API SequenceDataCapabilitiesNotification : public Interface<2012051701> {
public:
    int transferAssets = 0, useCachedAssets = 1;
};

class KELO_API SequenceDataDRUseLocalhost : public Interface<2012092701> {
public:
    int useLocalhost = 1;
};

// Bloom and glare as the frame buffer's settings store them. EffectLens, which makes them, has its own.
struct LensEffectsParams {
    int bloom_on = 0, bloom_fill_edges = 0;
    float bloom_weight = 0, bloom_size = 0, bloom_shape = 0;
    int bloom_mode = 0, bloom_mask_intensity_on = 0;
    float bloom_mask_intensity = 0;
    int bloom_mask_objid_on = 0, bloom_mask_objid = 0, bloom_mask_mtlid_on = 0, bloom_mask_mtlid = 0;
    int glare_on = 0, glare_fill_edges = 0;
    float glare_weight = 0, glare_size = 0;
    int glare_type = 0, glare_mode = 0;
    CharString glare_image_path, glare_obstacle_image_path;
    int glare_diffraction_on = 0, glare_use_obstacle_image = 0, glare_cam_blades_on = 0,
        glare_cam_num_blades = 0;
    float glare_cam_rotation = 0, glare_cam_fnumber = 0;
    int glare_mask_intensity_on = 0;
    float glare_mask_intensity = 0;
    int glare_mask_objid_on = 0, glare_mask_objid = 0, glare_mask_mtlid_on = 0, glare_mask_mtlid = 0;
    int interactive = 0, receiver = 0;
};

class KELO_API SequenceDataLensEffectsParams : public Interface<2012071301> {
public:
    LensEffectsParams params;
};

// Stored only: the core chooses among lights by a tree that needs no settings.
struct LightTreeParams {
    bool on = false;
    int solids_enabled = 1, build_quality = 0;
};

class KELO_API SequenceDataLightTree : public Interface<2010030901> {
public:
    virtual void setParams(const LightTreeParams&) {}
};

class KELO_API SequenceDataCameraMotionBlur : public Interface<2010092301> {
public:
    int camera_motion_blur = 1;
};

class KELO_API SequenceDataShutterEfficiency : public Interface<2010100402> {
public:
    float value = 1;
};

class KELO_API SequenceDataGITexFiltering : public Interface<2012011901> {
public:
    float gi_texFilteringMultiplier = 1;
};

class KELO_API SequenceDataMissingAssets : public Interface<2012032101> {
public:
    int misc_abortOnMissingAsset = 0;
};

class KELO_API SequenceDataFrameStamp : public Interface<0x2009060801, "EXT_SDATA_FRAMESTAMP"> {
public:
    CharString text;
    int enabled = 0;
};

// --- extensions of the frame data

class KELO_API FrameDataExposure : public Interface<2010111201> {
public:
    Color exposure{1, 1, 1};
};

class KELO_API FrameDataFilmOffset : public Interface<2011080701> {
public:
    float x = 0, y = 0;
};

class KELO_API FrameDataPhysicalCamera : public Interface<2009011402> {
public:
    float fNumber = 8, filmWidth = 36, focalLength = 40;
};

} // namespace KUtils
