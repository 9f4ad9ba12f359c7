// Shows a mapping: u, v and w as red, green and blue, or one of them as grey.

#include "plugins/common/textures/cached_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

class TexUVW : public KeloCachedTexture {
public:
    using KeloCachedTexture::KeloCachedTexture;

    void describe(Parameters& table) {
        table.add("uvwgen", uvwgen, UVWGenInterface::ID, "The uvw space that will be displayed as RGB");
        table.add("component", component, 0,
                  "Specifies which component to show (0 - all, 1 - u, 2 - v, 3 - w)");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloCachedTexture::frameBegin(renderer);
        // Fetched again for each frame, so that computeColor needs no lookup of its own and a
        // changed uvwgen takes effect.
        generator = getUVWGen(uvwgen);
    }

    void getTexColorBounds(AColor& min, AColor& max) override {
        // Coordinates have no natural limits, so no narrower range can be promised.
        min = AColor(Color(-unlimited));
        max = AColor(Color(unlimited));
    }

private:
    AColor computeColor(KeloContext& ctx) override {
        if (!generator) return {};
        bool valid = false;
        const Vector uvw = generator->getUVW(ctx, valid);
        // Mid grey marks points for which the generator has no valid coordinates, while a missing
        // generator gives the default colour above.
        if (!valid) return AColor(Color(0.5f));
        // The test also keeps the index within 0 to 2: component 2 shows uvw[1] as grey, while 0
        // and values such as 4 or -1 show all three.
        return AColor(component >= 1 && component <= 3 ? Color(uvw[component - 1])
                                                       : Color(uvw.x, uvw.y, uvw.z));
    }

    PluginBase* uvwgen;
    UVWGenInterface* generator = nullptr;
    int component;
};

KeloPluginDesc& texUVW() {
    static PluginType<TexUVW> type("TexUVW", 2004121401, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexUVW", "UVW to RGB texture plugin for Kelo", texUVW)
