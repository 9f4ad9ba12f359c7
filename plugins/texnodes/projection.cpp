// Shows a texture only where its uvw generator reaches the surface.

#include "plugins/common/textures/mapped_texture.h"
#include "plugins/common/textures/outputs.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

using namespace KUtils;

namespace {

// The colour comes from the base texture through evalAt. The second output, out_transparency, is
// worked out here from the alpha of that colour and from the three transparency inputs.
class MayaProjectionTex : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table, hasWrap);
        table.add("base_texture", base.texture, noDefault, "The texture that is projected");
        table.add("nouvw_transparency", transparencyOutside.texture, noDefault,
                  "The transparency where the projection does not reach; white if there is none");
        table.add("transparency_mult", transparencyMult.texture, noDefault, "Multiplies out_transparency");
        table.add("transparency_offset", transparencyOffset.texture, noDefault, "Added to out_transparency");
        paramList.setOutputParamCache("out_transparency", &transparency); // replaces the base class's output
    }

    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        ProgressCallback* progress = renderer->getSequenceData()->progress;
        // A missing base is only reported. Rendering goes on, and shown() puts noUVWColor in its
        // place.
        if (!base && progress)
            progress->WarningMsg("MayaProjectionTex %s is missing its base texture parameter !",
                                 getName() ? getName() : "");
        // This follows the base class's frameBegin, so a value that was set there does not outlast
        // it.
        alphaFromIntensity = 0;
    }

private:
    ColorInput shown() const { return base ? base : ColorInput{{}, noUVWColor}; }

    AlphaKind findAlphaKind() override { return base.alphaKind(); }
    AColor evalAt(KeloContext& ctx, const Vector&) override { return shown()(ctx); }
    void getBounds(AColor& min, AColor& max) override { shown().bounds().get(min, max); }
    Vector evalUVWGradient(KeloContext&, const UVWPoint&) override { return {}; }

    // Inside the projection, an alpha of 0.75 with a white multiplier and a black offset gives a
    // transparency of 0.25. Outside it, neither the multiplier nor the offset is applied.
    AColor getTransparency(KeloContext& ctx) {
        if (UVWPoint place; !findPlace(ctx, place, false)) return transparencyOutside(ctx);
        return AColor(transparencyMult(ctx).color * (1 - getTexColor(ctx).alpha) +
                      transparencyOffset(ctx).color);
    }

    // Must enclose whatever getTransparency can return, so the range inside the projection is
    // joined with the one outside.
    Range<AColor> getTransparencyBounds() {
        // The texture's own bounds are asked for through an input. One minus alpha turns the ends
        // round: alphas from 0.2 to 0.9 give shares from 0.1 to 0.8, hence max before min.
        const auto [min, max] = ColorInput{{}, this}.bounds();
        Range<AColor> inside = transparencyMult.bounds() * Range<float>{1 - max.alpha, 1 - min.alpha} +
                               transparencyOffset.bounds();
        // getTransparency builds its inside colour from three channels only, so the alphas that
        // the range arithmetic has produced mean nothing and are replaced.
        inside.min.alpha = inside.max.alpha = 1;
        return inside | transparencyOutside.bounds();
    }

    ColorInput base, transparencyOutside{AColor(1, 1, 1, 1)}, transparencyMult{AColor(1, 1, 1, 1)},
        transparencyOffset;
    Output<AColor> transparency{{[this](KeloContext& ctx) { return getTransparency(ctx); },
                                 [this] { return getTransparencyBounds(); },
                                 [this](KeloContext& ctx) { return -getTexGradient(ctx); }}};
};

} // namespace

KeloPluginDesc& mayaProjectionTex() {
    static PluginType<MayaProjectionTex> type("MayaProjectionTex", 0x77B07185, {TextureInterface::ID});
    return type;
}
