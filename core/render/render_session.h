#pragma once

// What the core makes for one render and frees at its end.

#include "core/render/plugin_hooks.h"
#include "core/textures/scene_bitmaps.h"
#include "imageio/region/basic_channels.h"
#include "imageio/region/region_data.h"
#include "sdk/types/made.h"

#include <kelo/light_manager.h>
#include <kelo/ray_server.h>

#include <functional>
#include <memory>

namespace KUtils {

struct RenderSession {
    RenderSession(KeloRenderer& renderer, PluginManager& manager) : hooks(renderer, manager) {}

    PluginHooks hooks;
    Made<DefaultRayServer, deleteDefaultRayServer> rayServer{newDefaultRayServer()};
    Made<ResourceManager, deleteDefaultResourceManager> resourceManager{newDefaultResourceManager()};
    Made<ImageWriterInterface, deleteDefaultImageWriter> imageWriter{newDefaultImageWriter()};
    Made<KeloCamera, deleteDefaultCameraSampler> camera; // when no plug-in gives one
    std::unique_ptr<SceneBitmaps> bitmaps;               // made by the first texture that needs it
    std::unique_ptr<DirectLightManager> lightManager;
    std::unique_ptr<SamplingService> samplingService;
    KeloColorMapper colorMapper;
    CameraExposure cameraExposure;
    RGBChannelCallback colorChannel;
    AlphaChannelCallback alphaChannel;
    KLRegionData image; // for hosts whose receiver keeps no image

    KeloParams givenParams; // as the host gave them, before any plug-in has written them
    FrameFields givenFrame;
    KeloIntersectionShader* hostShader = nullptr;
    ImageFilter* pixelFilter = nullptr; // as set up for the render; a frame may have one of its own
    bool imageFinished = false;
    bool toldOfView = false, toldOfBlack = false;
};

// Steps of a render that are repeated when its scene is edited. False: a plug-in failed.
bool setUpSequence(KeloRenderer&);
bool setUpFrame(KeloRenderer&, bool isEdited = false);
void layOutImage(KeloRenderer&);
void forgetSetUp(RenderSession&, KeloSequenceData&); // clears all that points to plug-ins

// Renders the frame's region into the sequence data's image, bucket by bucket.
void renderBuckets(KeloRenderer&, const Table<RegionChannelCallback*>& channels);

// Saves the frame's image where the output options name a file. Where that fails, the render ends: the next
// frames would be lost too.
void saveFrame(KeloRenderer&);

// Warns when the image is black, and says why.
void explainBlackImage(KeloRenderer&);

// Calls save, and puts the file's name and the system's reason in front of its error.
ErrorCode saveExplained(const char* name, const std::function<ErrorCode()>& save);

// Fills in what follows from the frame's set-up: sizes that nobody gave, the region, the mapping to the film.
void completeFrameData(const KeloSequenceData&, KeloFrameData&);

} // namespace KUtils
