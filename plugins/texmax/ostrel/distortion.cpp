// Distorts a texture: each point shows what the texture has a little way off, up the slope of another
// texture.

#include "plugins/texmax/ostrel/ostrel_texture.h"

#include <kelo/library.h>

#include <utility>

using namespace KUtils;

namespace {

class TexOstrelDistortion : public OstrelTexture {
public:
    using OstrelTexture::OstrelTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        table.add("map_source", source.texture, noDefault, "map to be distorted");
        distortion.describe(table);
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector&) override {
        const Temporarily moved(ctx.hitPoint, ctx.hitPoint + distortion(ctx));
        return source(ctx);
    }

    AlphaKind findAlphaKind() override { return source.alphaKind(); }
    void getBounds(AColor& min, AColor& max) override { source.bounds().get(min, max); }

    ColorInput source;
    Distortion distortion;
};

} // namespace

KeloPluginDesc& texOstrelDistortion() {
    static PluginType<TexOstrelDistortion> type("TexOstrelDistortion", 201112141, {TextureInterface::ID});
    return type;
}
