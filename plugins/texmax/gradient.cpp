// Three colours, one after the other along v or from the middle of the map outwards.

#include "plugins/common/textures/mapped_texture.h"
#include "plugins/texmax/ramp_noise.h"

#include <kelo/library.h>

using namespace KUtils;

// A position between 0 and 1 is found from the mapped point, shifted by noise if there is any, and
// then turned into a pair of neighbouring colours with the share of the second. Colour evaluation
// and the gradient both go through findStretch, so they agree on the pair. The noise settings are
// read from the parameters and prepared at the start of a frame, before the first lookup.
int writeGradientForGpu(GpuText&);

namespace {

class TexGradient : public WithGpuText<MappedTexture, writeGradientForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        table.add("color1", top.texture, AColor(0, 0, 0, 1), "First color");
        table.add("color2", middle.texture, AColor(0.5f, 0.5f, 0.5f, 1), "Middle color");
        table.add("color3", bottom.texture, AColor(1, 1, 1, 1), "End color");
        table.add("has_textures", hasTextures, false,
                  "This affects bump mapping, following a peculiarity in the 3ds Max implementation");
        table.add("middle", middleAt, 0.5f, "Middle color position");
        table.add("type", radial, 0, "Gradient type (0 - linear, 1 - radial)");
        table.add("noise_amount", shift.amount, 0, "Noise amount");
        table.add("noise_size", shift.size, 1, "Noise size");
        table.add("noise_type", shift.type, noiseRegular,
                  "Noise type (0 - regular, 1 - fractal, 2 - turbulence)");
        table.add("noise_iterations", shift.levels, 4, "Noise iterations");
        table.add("noise_phase", shift.phase, 0, "Noise phase");
        table.add("noise_low", shift.low, 0, "Noise low threshold");
        table.add("noise_high", shift.high, 1, "Noise high threshold");
        table.add("noise_smooth", shift.smooth, 0, "Threshold smoothing");
    }

    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        shift.prepare();
    }

private:
    // The references point to members of the texture, so a stretch must not outlive it.
    struct Stretch {
        const ColorInput &from, &to;
        float share;
    };

    Stretch findStretch(const Vector& uvw) const {
        // The radial distance is doubled so that the edge midpoints of the map lie at 1: (0.75,
        // 0.5) gives 0.5. The corners would lie beyond and are held at 1.
        float f = radial ? std::min(2 * std::hypot(uvw.x - 0.5f, uvw.y - 0.5f), 1.0f) : uvw.y;
        if (shift.amount != 0) f = saturated(f + shift(*noise, uvw.x, uvw.y, 1));
        // The third colour is at 0 and the first at 1. With the middle at 0.5, a position of 0.25
        // is halfway from bottom to middle. The tests for 0 and 1 avoid dividing by an empty
        // stretch.
        if (f < middleAt) return {bottom, middle, middleAt == 0 ? 0 : f / middleAt};
        return {middle, top, middleAt == 1 ? float(f > 1) : (f - middleAt) / (1 - middleAt)};
    }

    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        const auto [from, to, share] = findStretch(uvw);
        // Close to either end only one input is evaluated. Shares below 0 or above 1, which come
        // from a v outside the map when there is no noise, end here too and keep the end colours.
        return share < 1e-6f       ? getColor(ctx, from)
               : share > 0.999999f ? getColor(ctx, to)
                                   : getMix(ctx, from, to, share);
    }
    AlphaKind findAlphaKind() override {
        return mix(mix(top.alphaKind(), middle.alphaKind()), bottom.alphaKind());
    }

    void getBounds(AColor& min, AColor& max) override {
        (top.bounds() | middle.bounds() | bottom.bounds()).get(min, max);
    }

    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        constexpr float wholeSlope = 100; // getIntensityGradient gives a hundredth
        const Vector own = getIntensityGradient(ctx, p) * wholeSlope;
        if (!hasTextures) return own;
        const auto [from, to, share] = findStretch(p.uvw);
        // The slopes of the two inputs are blended by the share, and the ramp's own slope is
        // added, weighted by how much brighter the second input is than the first.
        return mix(from.gradient(ctx), to.gradient(ctx), share) +
               own * (to(ctx).color.intensity() - from(ctx).color.intensity());
    }

    ColorInput top, middle, bottom;
    bool hasTextures;
    float middleAt;
    int radial;
    RampNoise shift;
};

} // namespace

KeloPluginDesc& texGradient() {
    static PluginType<TexGradient> type("TexGradient", 2007110202, {TextureInterface::ID});
    return type;
}
