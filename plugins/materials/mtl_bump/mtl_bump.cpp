// Another material, shaded with the normals of a height texture or a normal map.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/materials/bump.h"

#include <kelo/library.h>

using namespace KUtils;

// Declared ahead of the class because it is a template argument of its base.
int writeBumpForGpu(GpuText&);

namespace {

// Wherever there is nothing to bump, both shade and newBSDF hand over to the base material
// directly, so the bumped sampler is made just when the settings call for it.
class MtlBump : public WithGpuText<BumpingMaterial, writeBumpForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("base_mtl", base.plugin, MaterialInterface::ID, "Base material");
        table.add("bump_tex_color", bump.colorTex, noDefault, "Bump texture");
        table.add("bump_tex_float", bump.floatTex, noDefault, "Bump texture");
        bump.describeAmount(table);
        bump.describeAmountTexture(table);
        table.add("bump_tex", oldTexture, InterfaceID(0),
                  "Bump texture; this is deprecated, use bump_tex_color or bump_tex_float instead");
        bump.describeShadows(table);
        bump.describeDeltaScale(table);
        table.add("maya_compatible", bump.mayaCompatible, false,
                  "When this is true the BRDFBump will try to match the Maya bump/normal mapping");
        bump.describeMapType(table);
    }

    void frameBegin(KeloRenderer* renderer) override {
        BumpingMaterial::frameBegin(renderer);
        bump.frameBegin();
        // Passed on after bump.frameBegin has run, and again in each frame.
        if (oldTexture) bump.setTexture(oldTexture);
    }

    void shade(KeloContext& ctx) override {
        // A missing base also ends here, as BumpingMaterial::shade is to be reached only with a
        // base, a texture and an amount.
        if (!base.material || !bump.hasTexture() || !hasAmount()) return base.shadeOrBlack(ctx);
        ctx.result.setTransparent();
        BumpingMaterial::shade(ctx);
    }
    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        const bool isHeight = bump.mapType == bumpFromHeight || bump.mapType == bumpFromGradient;
        // A zero amount flattens a height, so the bump can be skipped for the two height types.
        // For the other map types the amount does not decide here, and computeBump still runs.
        if (!bump.hasTexture() || (isHeight && !hasAmount())) return base.newBSDF(ctx, flags);
        return newBumpedSampler(ctx, flags, bump.computeBump(ctx));
    }

private:
    // The sign does not matter: a negative amount counts as a bump as well.
    bool hasAmount() const { return std::abs(bump.amount) >= 1e-12f; }

    BumpSettings bump;
    PluginBase* oldTexture;
};

KeloPluginDesc& mtlBump() {
    static PluginType<MtlBump> type("MtlBump", 0x7782ACEA, {MaterialInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("MtlBump", "Bumped material plugin for Kelo", mtlBump)
