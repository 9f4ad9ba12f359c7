#pragma once

// A uvw generator knows where a point lies on its own map; what follows is the same for all: a placement that
// may move, cropping, tiling and mirroring per axis, and a last transformation.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/motion_keys.h"
#include "plugins/common/textures/shade_cache.h"
#include "plugins/common/textures/texture.h"

namespace KUtils {

struct MappedUVW {
    Transform transform;
    bool valid = false;
};

// A coordinate in its tile, and how far it goes for a step of 1 on the map: backwards where it is mirrored.
struct TileCoord {
    float x, slope = 1;
};

// wrapUVWCoord crops and wraps one axis of the mapping. Tiles lie around whole numbers, or between them.
enum UVWWrap : int { wrapOff, wrapTile, wrapMirror };
TileCoord wrapUVWCoord(float x, float coverage, bool crop, int wrap, bool onWholeNumbers, bool& valid);

// A generator's transform, wrapping and cropping for the GPU: as lines of a descriptor, as numbers, and the
// transform as a variable of code.
void describePlacement(GpuText&);
void describeUVWTransform(GpuText&); // the descriptor's line for the transform
void describeUVWTransform(GpuText&, const Transform&);
void addPlacementNumbers(GpuText&);
void declarePlacement(GpuText&, const char* name);

// The variables that a request for code wants filled; `place` is empty for all other requests.
struct MappingVariables {
    std::string place, matrix;
};
MappingVariables getMappingVariables(const GpuText&);

class UVWGenBase : public KeloUVWGen {
public:
    using KeloUVWGen::KeloUVWGen;
    void describe(Parameters&, bool placedInWorld = false); // what "uvw_transform" is

    void renderBegin(KeloRenderer*) override;
    void renderEnd(KeloRenderer*) override;
    void frameBegin(KeloRenderer*) override;
    void frameEnd(KeloRenderer*) override;

    Vector getUVW(KeloContext&, bool& valid) override;
    Vector getUVWFootprint(KeloContext&, bool& valid) override;
    Transform getUVWTransform(KeloContext&, bool& valid) override;

protected:
    // Turns steps around the hit into steps on the generator's own map. Its offset is the place of the hit on
    // that map.
    virtual Transform getLocalUVWTransform(KeloContext&, bool& valid) = 0;

    TraceTransform uvwTransform; // at the frame's time, or at the start of its motion
    int wrap[3], crop[3];

private:
    class Coords : public TextureVectorInterface {
    public:
        explicit Coords(UVWGenBase& generator) : generator(generator) {}
        PluginBase* getPlugin() override { return nullptr; }
        Vector getTexVector(KeloContext&) override;
        void getTexVectorBounds(Vector& min, Vector& max) override;

    private:
        UVWGenBase& generator;
    };

    void readPlacement(KeloRenderer&);
    MappedUVW map(KeloContext&);
    MappedUVW computeMapping(KeloContext&);

    Coords coords{*this};
    TraceTransform texTransform;
    TextureTransformInterface* uvwTransformTex = nullptr;
    Vector coverage;
    int wrapMode, requestedSamples;
    float footprintScale;
    MotionKeys<Transform> placement;
    bool isPlaced = true, isMovedAfterwards = true; // whether uvw_transform and tex_transform move the uvw
    bool isWrapped = true;                          // or cropped, on some axis
    ShadeCache<MappedUVW, rayNoMappingCache> cache;
    bool rendering = false;
};

} // namespace KUtils
