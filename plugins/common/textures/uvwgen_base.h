#pragma once

// A uvw generator knows where a point lies on its own map; what follows is the same for all: a placement that
// may move, cropping, tiling and mirroring per axis, and a last transformation.

#include "plugins/common/motion_keys.h"
#include "plugins/common/textures/shade_cache.h"
#include "plugins/common/textures/texture.h"

namespace KUtils {

// placementFlag: 1 when "uvw_transform" is a placement in the world
void addUVWGenBaseParams(KeloParameterListDesc&, int placementFlag);

struct MappedUVW {
    Transform transform;
    bool valid = false;
};

// One axis of the mapping. Tiles lie around 0, or between whole numbers.
enum UVWWrap : int { wrapOff, wrapTile, wrapMirror };
float wrapUVWCoord(float x, float coverage, bool crop, int wrap, bool onWholeNumbers, bool& valid);

class UVWGenBase : public KeloUVWGen {
public:
    explicit UVWGenBase(KeloPluginDesc*);

    void renderBegin(KeloRenderer*) override;
    void renderEnd(KeloRenderer*) override;
    void frameBegin(KeloRenderer*) override;
    void frameEnd(KeloRenderer*) override;

    Vector getUVW(KeloContext&, bool& valid) override;
    Vector getUVWFootprint(KeloContext&, bool& valid) override;
    Transform getUVWTransform(KeloContext&, bool& valid) override;

protected:
    // From steps around the hit to steps on the generator's own map; its offset is the place of the hit.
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

    MappedUVW map(KeloContext&);
    MappedUVW computeMapping(KeloContext&);

    Coords coords{*this};
    TraceTransform texTransform;
    TextureTransformInterface* uvwTransformTex = nullptr;
    Vector coverage;
    int wrapMode, requestedSamples;
    float footprintScale;
    MotionKeys<Transform> placement;
    ShadeCache<MappedUVW, rayNoMappingCache> cache;
    bool rendering = false;
};

} // namespace KUtils
