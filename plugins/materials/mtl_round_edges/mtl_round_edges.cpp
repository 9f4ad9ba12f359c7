// Another material, shaded as if the sharp edges of its mesh were rounded.

#include "plugins/common/materials/bump.h"

#include <kelo/library.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

// Gets its effect only by turning normals. shade changes them in the context for the base
// material, while newBSDF wraps the base's sampler in a bump. Both start from getRounding.
class MtlRoundEdges : public BumpingMaterial {
public:
    using BumpingMaterial::BumpingMaterial;

    void describe(Parameters& table) {
        table.add("base_mtl", base.plugin, MaterialInterface::ID, "Base material");
        table.add("radius", radius, noDefault, "Rounding radius");
    }

    void shade(KeloContext& ctx) override {
        // Both normals are restored when shade returns, so the caller does not see the rounded
        // ones.
        const Temporarily normal(ctx.normal), surfaceNormal(ctx.surfaceNormal);
        if (const std::optional<Vector> rounding = getRounding(ctx)) {
            ctx.normal = turnNormal(ctx.normal, *rounding);
            ctx.surfaceNormal = turnNormal(ctx.surfaceNormal, *rounding);
        }
        base.shadeOrBlack(ctx);
    }
    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        // Without a radius texture there can be no rounding, and the base's sampler goes out
        // without a wrapper.
        if (!radius) return base.newBSDF(ctx, flags);
        // Where there is no rounding at this point, a zero vector takes its place.
        const Vector normal = turnNormal(ctx.normal, getRounding(ctx).value_or(Vector()));
        return newBumpedSampler(ctx, flags, Bump{normal, {}, ctx.geomNormal});
    }

private:
    // The bump vector that turns the surface's normal into the rounded one, whichever side they look to.
    std::optional<Vector> getRounding(KeloContext& ctx) const {
        const float r = radius ? radius->getTexFloat(ctx) : 0;
        // A radius below 0.000001, also a zero or negative one, never reaches the mesh query.
        // Shade data without chamfered edges gives no rounding either.
        auto* edges = r >= 1e-6f ? queryInterface<ChamferedEdgesInterface>(ctx.shadeData) : nullptr;
        if (!edges) return {};
        return getBumpVector(ctx.surfaceNormal, edges->getChamferedNormal(ctx, r));
    }

    // Evaluated per shading point, so the radius can vary over the surface; null means none.
    TextureFloatInterface* radius;
};

KeloPluginDesc& mtlRoundEdges() {
    static PluginType<MtlRoundEdges> type("MtlRoundEdges", 0x77A104BA, {MaterialInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("MtlRoundEdges", "Round edges material plugin for Kelo", mtlRoundEdges)
