#pragma once

// A texture parameter without a default, together with the constant that stands in while nothing is
// connected:
//
//     ColorInput vein{AColor(0.3f, 0, 0, 1)};      table.add("vein_color_tex", vein.texture);      vein(ctx)

#include "plugins/common/textures/range.h"
#include "plugins/common/textures/texture.h"
#include "sdk/types/temporarily.h"

#include <kelo/texture.h>

namespace KUtils {

template<class Value> struct TextureKind;
template<> struct TextureKind<float> {
    using Interface = TextureFloatInterface;
    static constexpr auto getValue = &Interface::getTexFloat;
    static constexpr auto getBounds = &Interface::getTexFloatBounds;
};
template<> struct TextureKind<AColor> {
    using Interface = TextureInterface;
    static constexpr auto getValue = &Interface::getTexColor;
    static constexpr auto getBounds = &Interface::getTexColorBounds;
};
template<> struct TextureKind<Vector> {
    using Interface = TextureVectorInterface;
    static constexpr auto getValue = &Interface::getTexVector;
    static constexpr auto getBounds = &Interface::getTexVectorBounds;
};

template<class Value> struct Input {
    using Kind = TextureKind<Value>;

    Value operator()(KeloContext& ctx) const {
        if constexpr (!std::is_same_v<Value, AColor>) return alone(ctx);
        return texture ? (texture->*Kind::getValue)(ctx) : fallback;
    }
    // For masks and measures: their pictures are not shown, so that alpha does not count in them, even where
    // it does in the colour that they are read for.
    Value alone(KeloContext& ctx) const {
        const Temporarily isShown(ctx.alphaCounts, false);
        return texture ? (texture->*Kind::getValue)(ctx) : fallback;
    }
    Vector gradient(KeloContext& ctx) const { return texture ? texture->getTexGradient(ctx) : Vector(); }
    Range<Value> bounds() const {
        if (!texture) return {fallback, fallback};
        Range<Value> range{filled<Value>(0), filled<Value>(1)};
        (texture->*Kind::getBounds)(range.min, range.max);
        return range;
    }
    // The same for one moment, when even a parameter in motion has a single value.
    Range<Value> boundsAt(double time) const {
        if (isRealTexture(texture)) return bounds();
        const Value value = texture ? readParameter(*texture, time) : fallback;
        return {value, value};
    }
    Input orElse(const Value& other) const { return {other, texture}; }
    explicit operator bool() const { return texture; }

    // Of colours; see TextureInterface.
    AlphaKind alphaKind() const { return texture ? texture->getAlphaKind() : AlphaKind::unknown; }
    bool isStraight() const { return alphaKind() == AlphaKind::straight; }
    AColor multiplied(KeloContext& ctx) const {
        return texture ? texture->getMultipliedColor(ctx) : fallback;
    }
    // For arithmetic on colours and their alpha, which needs multiplied ones where alpha counts.
    AColor joinable(KeloContext& ctx) const { return ctx.alphaCounts ? multiplied(ctx) : (*this)(ctx); }
    // For textures that pass the colour on: whoever asks them decides whether alpha counts.
    AColor straight(KeloContext& ctx) const {
        const bool divides = ctx.alphaCounts && alphaKind() == AlphaKind::multiplied;
        return divides ? texture->getStraightColor(ctx) : (*this)(ctx);
    }
    // Changed by more than a factor, such as inverted. The alpha is of the same kind as before.
    template<class Change> AColor changed(KeloContext& ctx, const Change& change) const {
        const bool divides = ctx.alphaCounts && alphaKind() == AlphaKind::multiplied;
        return divides ? changeMultiplied((*this)(ctx), change) : change((*this)(ctx));
    }
    // For a mix of this kind. A picture that is mixed by its own alpha counts as opaque, as the amount holds
    // its alpha already, and hides the colours that lie behind it.
    AColor as(AlphaKind kind, KeloContext& ctx) const {
        if (isCutOut) {
            const Temporarily byAlpha(ctx.alphaCounts, true);
            return AColor(straight(ctx).color, 1);
        }
        return kind == AlphaKind::straight ? straight(ctx) : (*this)(ctx);
    }
    Range<AColor> multipliedBounds() const {
        const auto [min, max] = bounds();
        if (!isStraight()) return {min, max};
        const Range<Color> colors =
            Range<Color>{min.color, max.color} * Range<float>{saturated(min.alpha), saturated(max.alpha)};
        return {AColor(colors.min, min.alpha), AColor(colors.max, max.alpha)};
    }

    Value fallback{};
    typename Kind::Interface* texture = nullptr;
    bool isCutOut = false; // mixed by its own alpha, as a label on a wall
};

using ColorInput = Input<AColor>;
using FloatInput = Input<float>;
using VectorInput = Input<Vector>;

struct ColorShare {
    const ColorInput& color;
    float share;
};
// kind: of all colours that the texture mixes. Where alpha counts, so does each colour's own in the mix.
inline AColor mixInputs(KeloContext& ctx, AlphaKind kind, std::initializer_list<ColorShare> shares) {
    const bool weighs = ctx.alphaCounts && kind == AlphaKind::straight;
    AColor sum;
    for (const auto& [color, share] : shares) {
        if (share == 0) continue;
        const AColor c = color.as(kind, ctx);
        sum += (weighs ? weighStraight(c) : c) * share;
    }
    return weighs ? unweighStraight(sum) : sum;
}

// A plain colour with a texture laid over it.
struct TextureOverColor {
    Color operator()(KeloContext& ctx) const { return evalTextureOverColor(ctx, over.texture, plain, mult); }
    Range<AColor> bounds() const { // of the colour
        const Range<AColor> own{AColor(plain), AColor(plain)}, textured = over.multipliedBounds();
        if (!over || mult < 1e-12f) return own;
        const Range<float> clear{1 - mult * saturated(textured.max.alpha),
                                 1 - mult * saturated(textured.min.alpha)};
        return own * clear + textured * mult;
    }

    ColorInput over;
    Color plain;
    float mult;
};

} // namespace KUtils
