#pragma once

// The names that the renderer's headers share.

#include "sdk/params/parameter.h"
#include "sdk/params/texture.h"
#include "sdk/plugin/plugin.h"
#include "sdk/text/error_code.h"
#include "sdk/types/color.h"
#include "sdk/types/table.h"
#include "sdk/types/vector.h"

#include <cstdint>

// Marks everything that libkelo defines for others. Other libraries hide what they have.
#define KELO_API [[gnu::visibility("default")]]

class FragmentList;
class KLRegionData;
class MapChannel;
class MeshInfo;
class MeshInfoBase;
class MovingMeshInfo;
class PStream;
class PluginManager;
class RegsGen;

namespace KUtils {

using real = float;
using tchar = char;

// Stands for "no limit" in distances and probabilities.
constexpr float unlimited = 1e18f;
// What a ray meets at this distance or beyond is the sky, or a light as far as it.
constexpr double infinitelyFar = 0.01 * unlimited;

class BRDFSampler;
class BSDFInterface;
class BSDFSampler;
class CameraExposure;
class CommandQueue;
class DirectLightManager;
class Fragment;
class FragmentManager;
class GenericPrimitive;
class GeometryGenerator;
class ImageFilter;
class ImageWriterInterface;
class IrradianceMap;
class IrradianceMapOwner;
class KeloCamera;
class KeloCameraSampler;
class KeloChannelFactors;
class KeloColorMapper;
class KeloContext;
class KeloDistributedRenderer;
class KeloFrameData;
class KeloGlobalLightManager;
class KeloIntersectionShader;
class KeloKFB;
class KeloPlugin;
class KeloPluginDesc;
class KeloRenderer;
class KeloScene;
class KeloSequenceData;
class KeloShadeData;
class KeloShadeInstance;
class KeloStaticGeometry;
class KeloSurfaceProperties;
class KeloThreadData;
class KeloVolume;
class LightInterface;
class MaterialInterface;
class OCLData;
class PixelFilter;
class ProgressCallback;
class RTRayCallback;
class RayServerInterface;
class RayServerInterface2;
class RegionChannelCallback;
class RegionDoneCallback;
class Resource;
class ResourceManager;
class SamplingService;
class ShaderSource;
class Shadeable;
class ThreadManager;
struct IntersectionData;
struct KeloImageData;
struct PacketHits;
struct RayPacket;
struct RayQuery;

} // namespace KUtils
