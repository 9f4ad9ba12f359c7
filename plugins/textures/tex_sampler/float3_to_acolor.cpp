// A colour from four numbers.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"

#include <kelo/library.h>

using namespace KUtils;

// Puts a color together from three number inputs and a fourth for the alpha, and can invert the
// color while leaving the alpha alone. The bounds and the gradient apply the same inversion, so a
// change to it must be made in all three methods. The GPU text comes from writeChannelsForGpu.
int writeChannelsForGpu(GpuText&);

namespace {

class Float3ToAColor : public WithGpuText<KeloTexture, writeChannelsForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("float1", red.texture, noDefault, "First color");
        table.add("float2", green.texture, noDefault, "Second color");
        table.add("float3", blue.texture, noDefault, "Third color");
        table.add("alpha", alpha.texture, noDefault, "Alpha");
        table.addOutput("color", *this, "The resulting color");
        table.add("invert", invert, false, "true to invert the color, but not the alpha");
    }

    AColor getTexColor(KeloContext& ctx) override {
        const Color color{red(ctx), green(ctx), blue(ctx)};
        return AColor(invert ? color.whiteComplement() : color, alpha(ctx));
    }

    void getTexColorBounds(AColor& min, AColor& max) override {
        const Range<float> r = red.bounds(), g = green.bounds(), b = blue.bounds();
        const Color low(r.min, g.min, b.min), high(r.max, g.max, b.max);
        // The complement swaps the ends: red from 0.2 to 0.7 becomes 0.3 to 0.8, so the low end
        // comes from high.
        min = AColor(invert ? high.whiteComplement() : low, alpha.bounds().min);
        max = AColor(invert ? low.whiteComplement() : high, alpha.bounds().max);
    }

    Vector getTexGradient(KeloContext& ctx) override {
        // This is the gradient of the mean of the three channels. Inverting flips its sign, and
        // alpha plays no part.
        return (red.gradient(ctx) + green.gradient(ctx) + blue.gradient(ctx)) / (invert ? -3 : 3);
    }

private:
    FloatInput red{1}, green{1}, blue{1}, alpha{1};
    bool invert;
};

} // namespace

KeloPluginDesc& float3ToAColor() {
    static PluginType<Float3ToAColor> type("Float3ToAColor", 2005081818, {TextureInterface::ID});
    return type;
}
