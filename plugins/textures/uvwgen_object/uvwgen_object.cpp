// Places a texture in the space of the object, so that it moves with it.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/texture.h"

#include <kelo/library.h>
#include <kelo/shade_data.h>

using namespace KUtils;

// Takes points into the space of the object and from there through uvw_transform to the texture.
// The three queries share two helpers, map for places and getSteps for changes of place, and each
// of them reports its result as valid. The function declared here is handed to WithGpuText for the
// GPU engines.
int writeObjectMappingForGpu(GpuText&);

namespace {

class UVWGenObject : public WithGpuText<KeloUVWGen, writeObjectMappingForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("uvw_transform", placement, Transform::identity(),
                  "Takes points of the object to the texture");
        table.add("duvw_scale", footprintScale, 1, "Additional scale factor for the texture derivatives");
    }

    Vector getUVW(KeloContext& ctx, bool& valid) override {
        valid = true;
        return map(ctx, ctx.hitPoint);
    }
    Vector getUVWFootprint(KeloContext& ctx, bool& valid) override {
        valid = true;
        return getMappedFootprint(ctx, getSteps(ctx));
    }
    Transform getUVWTransform(KeloContext& ctx, bool& valid) override {
        valid = true;
        return {getSteps(ctx), map(ctx, ctx.refPoint)}; // callers add the way from refPoint to hitPoint
    }

private:
    Vector map(KeloContext& ctx, const TracePoint& point) const {
        return Vector(placement * getObjectPoint(ctx, point));
    }

    // Steps are differences, so only the matrix of the placement counts. duvw_scale acts here
    // alone: it changes the footprint and the transform's matrix, but no place.
    Matrix getSteps(KeloContext& ctx) const { return placement.m * (getObjectSteps(ctx) * footprintScale); }

    TraceTransform placement;
    float footprintScale;
};

KeloPluginDesc& uvwGenObject() {
    static PluginType<UVWGenObject> type("UVWGenObject", 2006012002, {UVWGenInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("UVWGenObject", "Object space UVWGen plugin for Kelo", uvwGenObject)
