// A pillow in every unit square: white in the middle, black in a band around it.

#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// The height along one axis: a parabola that is 1 in the middle and falls to 0 at the band.
float getArch(float x, float band) {
    const float fromMiddle = std::abs(fraction(x) - 0.5f), reach = 0.5f - band / 2;
    return fromMiddle < reach ? 1 - (fromMiddle / reach) * (fromMiddle / reach) : 0;
}

class TexBulge : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        table.add("u_width", uWidth, 0.1f, "The width of the black band along u, as a share of a tile");
        table.add("v_width", vWidth, 0.1f, "The width of the black band along v, as a share of a tile");
    }

private:
    AColor evalAt(KeloContext&, const Vector& uvw) override {
        return AColor(Color(getArch(uvw.x, uWidth) * getArch(uvw.y, vWidth)));
    }

    void getBounds(AColor& min, AColor& max) override {
        min = AColor(0, 0, 0, 1);
        max = AColor(1, 1, 1, 1);
    }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient(ctx, p);
    }

    float uWidth, vWidth;
};

KeloPluginDesc& texBulge() {
    static PluginType<TexBulge> type("TexBulge", 200505137, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexBulge", "Bulge Texture plugin for Kelo", texBulge)
