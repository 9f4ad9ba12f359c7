// Textures that pass on another one, with the common modifiers: as it is, or as a normal map with other axes.

#include "plugins/common/textures/common_texture.h"
#include "plugins/common/textures/inputs.h"

#include <kelo/library.h>

using namespace KUtils;

// Declared outside the unnamed namespace, since the definitions are in another source file and the
// classes below need the names as template arguments.
int writeOutputForGpu(GpuText&);
int writeNormalMapForGpu(GpuText&);

namespace {

class TexOutput : public WithGpuText<CommonTexture, writeOutputForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        CommonTexture::describe(table);
        table.add("texmap", input.texture, AColor(1, 1, 1, 1), "The texture");
        table.add("bump_amount", bumpAmount, 1,
                  "Bump amount if the texture is used for bump mapping with a map_type of 5");
    }

private:
    AColor evalColor(KeloContext& ctx, bool&) override { return input(ctx); }
    AlphaKind findAlphaKind() override { return input.alphaKind(); }
    void getColorBounds(AColor& min, AColor& max) override { input.bounds().get(min, max); }
    // The amount scales the slope and leaves the colour alone. A negative one turns bumps into
    // dents.
    Vector evalGradient(KeloContext& ctx, bool&) override { return input.gradient(ctx) * bumpAmount; }

    ColorInput input;
    float bumpAmount;
};

class TexNormalMap : public WithGpuText<CommonTexture, writeNormalMapForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        CommonTexture::describe(table);
        // The default is the usual colour of an undisturbed normal, which points straight out of
        // the surface.
        table.add("texmap", input.texture, AColor(0.5f, 0.5f, 1, 1), "The texture");
        table.add("flip_red", flipsRed, false, "true to flip the texture red channel");
        table.add("flip_green", flipsGreen, false, "true to flip the texture green channel");
        table.add("swap_redgreen", swaps, false, "true to swap the red and green channels");
    }

private:
    AColor evalColor(KeloContext& ctx, bool&) override {
        return input.changed(ctx, [this](const AColor& c) { return turn(c); });
    }
    AlphaKind findAlphaKind() override { return input.alphaKind(); }
    void getColorBounds(AColor& min, AColor& max) override {
        const auto [low, high] = input.bounds();
        // A flip turns a range around: red from 0.2 to 0.7 becomes 0.8 to 0.3. The ends therefore
        // have to be put in order again, channel by channel.
        const AColor a = turn(low), b = turn(high);
        min = lesser(a, b);
        max = greater(a, b);
    }
    // The colours stand for directions and not for heights, so their slope is no bump.
    Vector evalGradient(KeloContext&, bool&) override { return {}; }

    // Flips come before the swap, so "red" and "green" mean the channels of the input. With green
    // flipped and both swapped, (0.2, 0.7) becomes (0.2, 0.3) and then (0.3, 0.2).
    AColor turn(AColor c) const {
        if (flipsRed) c.color.r = 1 - c.color.r;
        if (flipsGreen) c.color.g = 1 - c.color.g;
        if (swaps) std::swap(c.color.r, c.color.g);
        return c;
    }

    ColorInput input;
    bool flipsRed, flipsGreen, swaps;
};

} // namespace

KeloPluginDesc& texOutput() {
    static PluginType<TexOutput> type("TexOutput", 2007110401, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texNormalMapFlip() {
    static PluginType<TexNormalMap> type("TexNormalMapFlip", 2009021701, {TextureInterface::ID});
    return type;
}
