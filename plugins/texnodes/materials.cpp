// Materials that change what another one has shaded: its alpha, or how much of it is there.

#include "plugins/common/materials/material.h"
#include "plugins/common/textures/inputs.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

class MaterialOverBase : public KeloMaterial {
public:
    using KeloMaterial::KeloMaterial;

    void frameBegin(KeloRenderer* renderer) override {
        KeloMaterial::frameBegin(renderer);
        material = queryInterface<MaterialInterface>(base);
        surface = queryInterface<BSDFInterface>(base);
    }

    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        return surface ? surface->newBSDF(ctx, flags) : nullptr;
    }
    void deleteBSDF(KeloContext& ctx, BSDFSampler* sampler) override {
        if (surface) surface->deleteBSDF(ctx, sampler);
    }

protected:
    static constexpr InterfaceID anyPlugin = 0;

    PluginBase* base;
    MaterialInterface* material = nullptr;
    BSDFInterface* surface = nullptr;
};

// Changes what camera rays see of its base material; all other rays see that material as it is.
class MayaMtlMatte : public MaterialOverBase {
public:
    using MaterialOverBase::MaterialOverBase;

    void describe(Parameters& table) {
        table.add("mode", mode, opacityGain,
                  "The matte mode (0 - black hole; 1 - solid matte; 2 - opacity gain; 3 - solid alpha)");
        table.add("base_mtl", base, anyPlugin, "Base material");
        table.add("matte_opacity", opacity.texture, noDefault,
                  "Matte opacity (0 is transparent; 1 is opaque or normal)");
        table.add("alpha_transparency", alphaTransparency.texture, noDefault,
                  "Alpha transparency (used only in mode 3)");
    }

    void shade(KeloContext& ctx) override {
        if (ctx.isCameraHit() && mode == blackHole) return shadeHole(ctx);
        if (material)
            material->shade(ctx);
        else
            ctx.result.setOpaqueBlack();
        if (!ctx.isCameraHit()) return;

        ShadeResult& result = ctx.result;
        const float share = opacity(ctx);
        if (mode == opacityGain) {
            result.alpha *= share;
            result.alphaTransparency = mix(Color::white(), result.alphaTransparency, share);
        } else {
            result.alpha = Color(share);
            result.alphaTransparency = Color(mode != solidMatte && alphaTransparency(ctx) > 0.1);
        }
    }
    bool blocksAllLight() override { return !material || material->blocksAllLight(); }

private:
    enum Mode : int { blackHole, solidMatte, opacityGain, solidAlpha };

    // A black hole keeps only the transparency of the base material, which for a shadow ray computes nothing
    // else.
    void shadeHole(KeloContext& ctx) {
        if (!material) return ctx.result.clear();
        const Temporarily inShadow(ctx.rayFlags, ctx.rayFlags | rayShadow);
        material->shade(ctx);
        ctx.result.set(Color(), ctx.result.transparency, Color(), Color());
    }

    int mode;
    FloatInput opacity{1}, alphaTransparency{1};
};

class MtlStreakFade : public MaterialOverBase {
public:
    using MaterialOverBase::MaterialOverBase;

    void describe(Parameters& table) {
        table.add("base_mtl", base, anyPlugin, "Base material");
        table.add("fade", kept, 1, "1.0f - no fade, < 1.0f - fade");
    }

    void shade(KeloContext& ctx) override {
        if (material)
            material->shade(ctx);
        else
            ctx.volumeResult.setTransparent();
        if (kept >= 1) return;
        const float gone = 1 - saturated(kept);
        ctx.result.scale(Color(std::max(0.0f, 1 - gone)));
        ctx.result.transparency += Color(gone);
        ctx.result.alphaTransparency += Color(gone);
    }
    int getMaterialID(KeloContext& ctx) override { return material ? material->getMaterialID(ctx) : 0; }

private:
    float kept;
};

} // namespace

KeloPluginDesc& mayaMtlMatte() {
    static PluginType<MayaMtlMatte> type("MayaMtlMatte", 0x7792DAE9, {MaterialInterface::ID});
    return type;
}

KeloPluginDesc& mtlStreakFade() {
    static PluginType<MtlStreakFade> type("MtlStreakFade", 0x77CEF5A1, {MaterialInterface::ID});
    return type;
}
