// Passes on another texture's colour, or a plain colour. Without either it is grey.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"

#include <kelo/library.h>

using namespace KUtils;

// Declared outside the unnamed namespace, because it is defined in another source file and is a
// template argument of the class below.
int writeAColorForGpu(GpuText&);

namespace {

class TexAColor : public WithGpuText<KeloTexture, writeAColorForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        // No member is bound to this parameter, so nothing in this class can depend on its value.
        table.addUnbound<PluginBase*>("uvwgen", UVWGenInterface::ID,
                                      "Stored only: a placement, which the texture itself has");
        table.add("texture", input.texture, noDefault,
                  "The texture that is passed on; grey if there is none");
    }

    // Colour, bounds, gradient and alpha kind all come from the same input, so they stay
    // consistent whether a texture is connected or not.
    AColor getTexColor(KeloContext& ctx) override { return input(ctx); }
    void getTexColorBounds(AColor& min, AColor& max) override { input.bounds().get(min, max); }
    Vector getTexGradient(KeloContext& ctx) override { return input.gradient(ctx); }

private:
    AlphaKind findAlphaKind() override { return input.alphaKind(); }

    // The GPU text repeats this grey as literals; a change here needs the same change there.
    ColorInput input{AColor(0.5f, 0.5f, 0.5f, 1)};
};

KeloPluginDesc& texAColor() {
    static PluginType<TexAColor> type("TexAColor", 20051228000, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexAColor", "AColor texture for Kelo", texAColor)
