// Two colours stirred into each other: noise on a map that is turned the more, the farther from a centre.

#include "plugins/common/textures/mapped_texture.h"
#include "plugins/texmax/formulas.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

class TexSwirl : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        table.add("color1", color1.texture, AColor(1, 1, 1, 1), "First color");
        table.add("color2", color2.texture, AColor(0, 0, 0, 0), "Second color");
        table.add("swirl_intensity", strength, 2, "Swirl Intensity");
        table.add("color_contrast", octaveGain, 0.4f, "Color Contrast");
        table.add("swirl_amount", amount, 1, "Swirl Amount");
        table.add("constant_detail", octaves, 4, "Constant Detail");
        table.add("center_x", shiftU, -0.5f,
                  "Where the center is along u, with the opposite sign: -0.5 for 0.5");
        table.add("center_y", shiftV, -0.5f,
                  "Where the center is along v, with the opposite sign: -0.5 for 0.5");
        table.add("random_seed", seed, 0, "Random Seed");
        table.add("twist", twist, 1, "Twist");
    }

private:
    float swirlValue(const Vector& uvw) const {
        // The shifts are the centre with its sign turned, so adding them moves the centre to the
        // origin.
        const float x = uvw.x + shiftU, y = uvw.y + shiftV;
        // The angle grows with the square of the distance. With a twist of 1, a point at distance
        // 0.5 has made a quarter turn and one at distance 1 a full turn.
        const float angle = (x * x + y * y) * twist * 2 * pi;
        const float cos = std::cos(angle), sin = std::sin(angle);
        const NoiseParams fractal{.gain = octaveGain, .octaves = toOctaves(float(octaves))};
        // The pair is the point after its turn, still as far from the centre as before. The seed
        // serves as the third coordinate and so picks another slice of the same noise. Strength
        // and amount are plain factors of the result.
        return noise->fractalNoise(fractal, cos * y - sin * x, cos * x + sin * y, seed, false) * strength *
               amount;
    }

    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        // The swirl value is not held within 0 to 1, so the mix can run past either colour. The
        // result is cut instead.
        const AColor c = getMix(ctx, color1, color2, swirlValue(uvw));
        return AColor(saturated(c.color), saturated(c.alpha));
    }
    AlphaKind findAlphaKind() override { return mix(color1.alphaKind(), color2.alphaKind()); }

    // Follows from the cut in evalAt, whatever the two colours are.
    void getBounds(AColor& min, AColor& max) override { Range<AColor>::between(0, 1).get(min, max); }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        // Taken from the intensity of the finished colour, so where that is cut off there is no
        // bump.
        return getIntensityGradient(ctx, p) * 2;
    }

    ColorInput color1, color2;
    float strength, octaveGain, amount;
    int octaves;
    float shiftU, shiftV, seed, twist;
};

} // namespace

KeloPluginDesc& texSwirl() {
    static PluginType<TexSwirl> type("TexSwirl", 2008140801, {TextureInterface::ID});
    return type;
}
