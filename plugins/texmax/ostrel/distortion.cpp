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
    // Textures cache their results for a shading point. Results at the moved point must not be taken from
    // these caches, nor go into them.
    AColor evalAt(KeloContext& ctx, const Vector&) override {
        const Vector step = distortion(ctx);
        if (step == Vector()) return source(ctx);
        const Temporarily moved(ctx.hitPoint, ctx.hitPoint + step);
        const Temporarily uncached(ctx.rayFlags, ctx.rayFlags | rayNoResultCache);
        return source(ctx);
    }

    void getBounds(AColor& min, AColor& max) override { source.bounds().get(min, max); }

    ColorInput source;
    Distortion distortion;
};

} // namespace

KeloPluginDesc& texOstrelDistortion() {
    static PluginType<TexOstrelDistortion> type("TexOstrelDistortion", 201112141, {TextureInterface::ID});
    return type;
}
