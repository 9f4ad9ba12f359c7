// An image over a ground colour. The ground shows through a mask, where the image has a key colour, and along
// the edges of each tile.

#include "plugins/common/textures/blending_texture.h"
#include "plugins/texnodes/colors.h"

#include <kelo/library.h>
#include <kelo/shade_data.h>

#include <optional>

using namespace KUtils;

namespace {

// Rises from 0 at the edges of a tile to 1 inside, with round corners.
float getEdgeFade(const Vector& uvw, float blend) {
    // Keeps the width below from being zero. Written as a negation, the test also catches a blend
    // that is not a number.
    if (!(blend > 1e-6f)) return 1;
    // The distance to the nearer edge, counted within one tile: 1.8 gives 0.8 and then 0.2.
    auto fromEdge = [](float t) {
        const float inTile = std::fmod(t, 1.0f);
        return inTile > 0.5f ? 1 - inTile : inTile;
    };
    // A blend of 0.2 gives a corner of 0.1 and a width of 0.09, so a point 0.05 from one edge and
    // far from the others gets 0.56.
    const float corner = blend / 2, width = 0.9f * corner, x = fromEdge(uvw.x), y = fromEdge(uvw.y);
    // In a corner the distance is measured from a circle of radius corner. With a blend of 0.2, x
    // = y = 0.05 gives (0.1 - 0.0707) / 0.09, about 0.33. Where x reaches corner this becomes y /
    // width, so it joins the straight edges without a step.
    if (x < corner && y < corner) return saturated((corner - std::hypot(corner - x, corner - y)) / width);
    return std::min(std::min(x, y) / width, 1.0f);
}

// getCover decides how much of the image is seen, and both the colour and the gradient start from
// its answer. They have to treat its cases alike: no place on the map, ground alone, or a blend.
class TexStencil : public CommonTexture {
public:
    using CommonTexture::CommonTexture;

    void describe(Parameters& table) {
        CommonTexture::describe(table);
        table.add("image", image.texture, noDefault, "The texture that is used as a stencil");
        table.add("mask", mask.texture, noDefault, "Represents the Stencil's transparency");
        table.add("key_masking", usesKey, false,
                  "If true, selects the areas in the texture similar to or equal to the Color Key and masks "
                  "them out");
        table.add("positive_key", keepsKey, false,
                  "If true, inverts the Chroma Key mask(only the colors specified in the Color Key and HSV "
                  "Range are displayed)");
        table.add("color_key", key.texture, noDefault, "The color to be masked in the texture");
        table.add("hue_range", hueRange.texture, noDefault,
                  "The range of hues centered on the Color Key color which are also masked");
        table.add("sat_range", saturationRange.texture, noDefault,
                  "The range of saturations centered on the Color Key color which are also masked");
        table.add("val_range", valueRange.texture, noDefault,
                  "The range of values centered on the Color Key color which are also masked");
        table.add("default_color", ground.texture, noDefault, "Represents the texture that is underneath");
        table.add("edge_blend", edgeBlend, 0, "Controls the sharpness of the texture edges.");
        table.add("uvwgen", uvwgen, UVWGenInterface::ID,
                  "UVWGen from which the uvw coordinates will be taken");
    }

    void frameBegin(KeloRenderer* renderer) override {
        CommonTexture::frameBegin(renderer);
        // May be null, in which case getCover takes the coordinates from the surface.
        generator = getUVWGen(uvwgen);
    }

    // The common modifiers don't change the ground where it shows alone.
    AColor getTexColor(KeloContext& ctx) override {
        if (const AColor* known = cache.find(ctx)) return *known;
        const std::optional<float> cover = getCover(ctx);
        // The cover can be negative, as a fade of 0.4 less a mask of 0.7 is -0.3. The second case
        // catches this too, so blend gets no share below 1e-6.
        const AColor color =
            !cover ? noUVWColor->getTexColor(ctx)
            : *cover < 1e-6f
                ? ground.as(getAlphaKind(), ctx)
                : modify(ctx, TwoColors{ground, image, KeloTexture::getAlphaKind()}.blend(ctx, *cover),
                         secondHost);
        // A colour found for a raw texture ray is not kept, so a later lookup at this point can't
        // pick it up.
        if (!(ctx.rayFlags & rayRawTexture)) cache.store(ctx, color);
        return color;
    }

    void getTexColorBounds(AColor& min, AColor& max) override {
        // Three kinds of colour can come out: a modified blend, the bare ground and the colour for
        // points without a place. Leaving one out would make the bounds too narrow.
        const Range<AColor> shown = image.bounds() | ground.bounds();
        (modify(shown, secondHost) | ground.bounds() | ColorInput{{}, noUVWColor}.bounds()).get(min, max);
    }

    Vector getTexGradient(KeloContext& ctx) override {
        const std::optional<float> cover = getCover(ctx);
        if (!cover) return {};
        if (*cover < 1e-6f) return ground.gradient(ctx);
        const Vector gradient = mix(ground.gradient(ctx), image.gradient(ctx), *cover) * (invert ? -1 : 1);
        // This is the product rule: the slope of the multiplier times a brightness, plus the slope
        // of the colour times the multiplier. Without a colorMult texture the factor is white.
        const ColorInput factor{AColor(1, 1, 1, 1), colorMult};
        return factor.gradient(ctx) * image(ctx).color.intensity() + gradient * factor(ctx).color.intensity();
    }

private:
    AlphaKind findAlphaKind() override { return mix(image.alphaKind(), ground.alphaKind()); }
    // The colour, its bounds and the gradient are overridden above and do not call these three
    // hooks, so they return fixed values.
    AColor evalColor(KeloContext&, bool&) override { return {0, 0, 0, 1}; }
    Vector evalGradient(KeloContext&, bool&) override { return {}; }
    void getColorBounds(AColor&, AColor&) override {}

    // The image's share; none where the point has no place on the map.
    std::optional<float> getCover(KeloContext& ctx) const {
        // The generator goes before the surface. The flag starts true if there is either of them,
        // and the generator is handed it to report a point that it can't place.
        auto* surface = queryInterface<MappedSurface>(ctx.shadeData);
        bool valid = generator || surface;
        const Vector uvw = generator ? generator->getUVW(ctx, valid)
                           : surface ? surface->getUVW(ctx, defaultMapChannel)
                                     : Vector();
        if (!valid) return {};
        // Without keepsKey the points that have the key colour are masked out, and with it all the
        // others are. Points that the key spares, or all of them when it is off, still go through
        // the mask texture.
        const float masked = usesKey && hasKeyColor(ctx) != keepsKey ? 1 : mask(ctx);
        return getEdgeFade(uvw, edgeBlend) - (masked >= 1e-6f ? masked : 0);
    }

    bool hasKeyColor(KeloContext& ctx) const {
        // Hue is in degrees while its range is a share of the circle: 36 degrees apart counts as
        // 0.1. All three tests include equality, so an exact match passes even with ranges of 0.
        const Vector apart = vabs(toVector(toHSVChannels(key(ctx)) - toHSVChannels(image(ctx))));
        return apart.x / 360 <= hueRange(ctx) && apart.y <= saturationRange(ctx) &&
               apart.z <= valueRange(ctx);
    }

    ColorInput image{AColor(1, 1, 1, 1)}, key{AColor(1, 1, 1, 1)}, ground{AColor(0, 0, 0, 1)};
    FloatInput mask, hueRange, saturationRange, valueRange;
    bool usesKey, keepsKey;
    float edgeBlend;
    PluginBase* uvwgen;
    UVWGenInterface* generator = nullptr;
};

} // namespace

KeloPluginDesc& texStencil() {
    static PluginType<TexStencil> type("TexStencil", 0x77C09975, {TextureInterface::ID});
    return type;
}
