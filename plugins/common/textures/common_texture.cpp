/*
 * Turns what a subclass evaluates at a point into the finished colour. getTexColor looks in the
 * cache first, then asks evalColor, and passes the result through the modifiers unless the point
 * has no place on the surface, where the no-UVW colour stands in untouched. One template does the
 * modifying for single points and for ranges, so that the bounds follow the same steps as the
 * colours. frameBegin has to run before the lookups of a frame, as it empties the cache, drops
 * modifiers without effect and decides whether the rest are needed. Alpha, intensity and
 * transparency are derived from the same lookup.
 */
#include "plugins/common/textures/common_texture.h"

#include "plugins/common/textures/inputs.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

constexpr float noColorAlpha = -5e17f; // textures mark points without colour by an alpha below
constexpr AColor noUVWDefault(0.5f, 0.5f, 0.5f, 1);

// A texture's colour goes through the modifiers as values of one point, or as ranges that hold those of all
// points.
struct AtPoint {
    // Read with alpha switched off: only the colour of a multiplier or offset is used, so its own
    // alpha must not count in it.
    Color read(TextureInterface* texture) const { return ColorInput{{}, texture}.alone(ctx).color; }
    float read(TextureFloatInterface* texture) const { return FloatInput{0, texture}(ctx); }
    KeloContext& ctx;
};
struct Everywhere {
    Range<Color> read(TextureInterface* texture) const {
        const auto [min, max] = ColorInput{{}, texture}.bounds();
        return {min.color, max.color};
    }
    Range<float> read(TextureFloatInterface* texture) const { return FloatInput{0, texture}.bounds(); }
};

Color complementOf(const Color& c) { return c.whiteComplement(); }
// Stops at zero, so that an alpha of 1.25 becomes 0 and not -0.25.
float complementOf(float alpha) { return std::max(0.0f, 1 - alpha); }
template<class Value> Range<Value> complementOf(const Range<Value>& r) {
    return {complementOf(r.max), complementOf(r.min)};
}
template<class Mean> float meanOf(const Color& c, Mean mean) { return mean(c); }
// Measuring the two ends is enough only for a mean that grows with each channel, as luminance does
// with its positive weights.
template<class Mean> Range<float> meanOf(const Range<Color>& r, Mean mean) {
    return {mean(r.min), mean(r.max)};
}
void setOpaque(float& alpha) { alpha = 1; }
void setOpaque(Range<float>& alphas) { alphas = {1, 1}; }

// Forgets a modifier that changes nothing, so that no point asks for it.
template<class Value> void dropNeutral(typename TextureKind<Value>::Interface*& modifier, float neutral) {
    // The neutral value serves as the fallback too, so an absent modifier would compare as equal
    // and simply stay absent.
    const Value unchanged = filled<Value>(neutral);
    if (isConstant(modifier) && Input<Value>{unchanged, modifier}.bounds().min == unchanged)
        modifier = nullptr;
}

} // namespace

// The host decides the order, and the order changes the result. Take an alpha of 0.2, an alpha
// multiplier of 2 and inversion that includes alpha: the first host scales to 0.4 and inverts to
// 0.6, the second inverts to 0.8 and scales to 1.6. Colour and alpha are changed in place.
template<class Place, class Colors, class Numbers>
void CommonTexture::modify(const Place& place, Colors& color, Numbers& alpha, int host) const {
    const auto applyInversion = [&] {
        if (!invert) return;
        color = complementOf(color);
        if (invertAlpha) alpha = complementOf(alpha);
    };
    if (host == secondHost) {
        applyInversion();
        // Taken after the inversion but before the scaling, so the alpha multiplier and offset
        // still act on this luminance. Every setting other than alphaOfTexture leads here.
        if (alphaFromIntensity != alphaOfTexture) alpha = meanOf(color, luminance);
    }
    if (colorMult) color = color * place.read(colorMult);
    if (colorOffset) color = color + place.read(colorOffset);
    if (alphaMult) alpha = alpha * place.read(alphaMult);
    if (alphaOffset) alpha = alpha + place.read(alphaOffset);
    if (host == firstHost) {
        applyInversion();
        // Measured on the scaled and inverted colour. It replaces the alpha, so the alpha
        // multiplier and offset leave no trace in this mode, nor in the opaque one below.
        if (alphaFromIntensity == alphaIsIntensity)
            alpha = meanOf(color, [](const Color& c) { return c.intensity(); });
        if (alphaFromIntensity == alphaIsOne) setOpaque(alpha);
    }
}

void CommonTexture::describe(Parameters& table) {
    table.add("compatibility_with", compatibility, 0,
              "This is used to differentiate between textures exported from different applications. The "
              "value means : 0 - 3ds Max (this is also the default), 1 - Maya, ...",
              "enum=(0:Max;1:Maya)"_hint);
    table.add("alpha_from_intensity", alphaFromIntensity, alphaOfTexture,
              "If 2- the alpha is forced to 1.0f; 1-the resulting alpha is the color intensity; 0 - the "
              "alpha is taken from the bitmap alpha",
              "enum=(0:Bitmap alpha;1:Color intensity;2:Force opaque)"_hint);
    table.add("invert", invert, false, "If true, the resulting texture color will be inverted");
    table.add("invert_alpha", invertAlpha, true,
              "If true and invert is on, the resulting texture alpha will be inverted too. If false, just "
              "the color will be inverted");
    table.add("color_mult", colorMult, AColor(1, 1, 1, 1), "A multiplier for the texture color");
    table.add("color_offset", colorOffset, AColor(0, 0, 0, 0), "An additional offset for the texture color");
    table.add("alpha_mult", alphaMult, 1, "A multiplier for the texture alpha");
    table.add("alpha_offset", alphaOffset, 0, "An additional offset for the texture alpha");
    table.add("nouvw_color", noUVWColor, noUVWDefault, "The color when there are no valid uvw coordinates");
    // The question is virtual: asked from this class's own constructor, it would get false
    // whatever a subclass answers.
    if (!takesColorParameter()) table.addOutput("color", *this, "The resulting color");
    table.addOutput("out_transparency", transparency, "The resulting transparency");
    table.addOutput("out_alpha", alpha, "The resulting alpha");
    table.addOutput("out_intensity", intensity, "The resulting intensity");
}

void CommonTexture::renderBegin(KeloRenderer* renderer) {
    cache.begin(renderer->getSequenceData()->numThreads);
}
void CommonTexture::renderEnd(KeloRenderer*) { cache.end(); }
void CommonTexture::frameBegin(KeloRenderer* renderer) {
    KeloTexture::frameBegin(renderer);
    cache.clear();
    // The neutral modifiers must go before isModified is worked out, or a multiplier of plain 1
    // would send each point through modify for nothing.
    dropNeutral<AColor>(colorMult, 1);
    dropNeutral<AColor>(colorOffset, 0);
    dropNeutral<float>(alphaMult, 1);
    dropNeutral<float>(alphaOffset, 0);
    isModified = colorMult || colorOffset || alphaMult || alphaOffset || invert || alphaFromIntensity;
}

AColor CommonTexture::getTexColor(KeloContext& ctx) {
    // An alpha of another making has nothing to do with the image's.
    const Temporarily ofImage(ctx.alphaCounts, ctx.alphaCounts && getAlphaKind() != AlphaKind::unknown);
    // The lookup comes after alphaCounts is settled, so that it and the store below see the same
    // setting.
    if (const AColor* known = cache.find(ctx)) return *known;
    bool valid = true;
    AColor c = evalColor(ctx, valid);
    if (!valid) return getNoUVWColor(ctx);
    // An alpha of -1e18, for example, marks a point without colour. The first host gets an empty
    // colour at once. Otherwise the mark becomes alpha 0, which keeps the huge number out of the
    // arithmetic, and the modifiers still apply.
    if (c.alpha < noColorAlpha) {
        if (compatibility == firstHost) return {};
        c.alpha = 0;
    }
    if (isModified) c = modify(ctx, c, compatibility);
    // A raw colour has skipped the multipliers and offsets, so it must not be kept for ordinary
    // lookups of the same point.
    if (!(ctx.rayFlags & rayRawTexture)) cache.store(ctx, c);
    return c;
}

AColor CommonTexture::modify(KeloContext& ctx, AColor c, int host) {
    // Raw rays get no scaling, and inversion only changes the sign: 0.3 becomes -0.3, with the
    // alpha left alone.
    if (ctx.rayFlags & rayRawTexture) return invert ? AColor(-c.color, c.alpha) : c;
    const auto change = [&](AColor given) {
        modify(AtPoint{ctx}, given.color, given.alpha, host);
        return given;
    };
    // A colour already multiplied by its alpha must be changed as a straight one. At alpha 0.5 a
    // stored 0.25 stands for 0.5; inverted and multiplied again it is 0.25, whereas inverting the
    // stored number would give 0.75.
    const bool divides = ctx.alphaCounts && getAlphaKind() == AlphaKind::multiplied;
    return divides ? changeMultiplied(c, change) : change(c);
}

// Colour and alpha travel as separate ranges, because the modifiers treat them separately. A new
// step in the template needs a form for ranges as well as for points.
Range<AColor> CommonTexture::modify(const Range<AColor>& bounds, int host) const {
    Range<Color> colors{bounds.min.color, bounds.max.color};
    Range<float> alphas{bounds.min.alpha, bounds.max.alpha};
    modify(Everywhere{}, colors, alphas, host);
    return {AColor(colors.min, alphas.min), AColor(colors.max, alphas.max)};
}

AColor CommonTexture::getNoUVWColor(KeloContext& ctx) {
    AColor c = noUVWColor ? noUVWColor->getTexColor(ctx) : noUVWDefault;
    // For the second host the luminance replaces the alpha of whatever is connected, so a grey of
    // 0.5 gets alpha 0.5. The built-in default keeps its alpha of 1.
    if (noUVWColor && compatibility == secondHost) c.alpha = luminance(c.color);
    return c;
}

// Has to mirror getNoUVWColor. Luminance never falls as a channel rises, so the ends of the
// colours give the ends of the alpha.
Range<AColor> CommonTexture::getNoUVWBounds() const {
    Range<AColor> bounds = ColorInput{noUVWDefault, noUVWColor}.bounds();
    if (noUVWColor && compatibility == secondHost) {
        bounds.min.alpha = luminance(bounds.min.color);
        bounds.max.alpha = luminance(bounds.max.color);
    }
    return bounds;
}

void CommonTexture::getTexColorBounds(AColor& min, AColor& max) {
    getColorBounds(min, max); // the wrong way round, and huge, where the texture knows none
    // The ends are sorted first, since the modifiers expect a lower and an upper one. The no-UVW
    // range joins only afterwards, as those colours are returned unmodified.
    const Range<AColor> bounds = modify({lesser(min, max), greater(min, max)}, compatibility);
    (mayLackPlace() ? bounds | getNoUVWBounds() : bounds).get(min, max);
}

Vector CommonTexture::getTexGradient(KeloContext& ctx) {
    bool valid = true;
    Vector gradient = evalGradient(ctx, valid);
    if (!valid) return noUVWColor ? noUVWColor->getTexGradient(ctx) : Vector();
    if (invert) gradient = -gradient;
    if (compatibility != secondHost || !colorMult) return gradient;
    const float own = evalColor(ctx, valid).color.intensity();
    // The product rule on intensities: with a texture of intensity 0.5 and slope 2, and a
    // multiplier of intensity 0.8 and slope 1, the slope is 1 * 0.5 + 2 * 0.8 = 2.1.
    return colorMult->getTexGradient(ctx) * own + gradient * colorMult->getTexColor(ctx).color.intensity();
}

AColor CommonTexture::Transparency::getTexColor(KeloContext& ctx) {
    // Goes through the alpha output to share its cached lookup. An alpha of 0.3 gives a grey of
    // 0.7, itself opaque.
    return AColor(Color(1 - texture.alpha.getTexFloat(ctx)), 1);
}

void CommonTexture::Transparency::getTexColorBounds(AColor& min, AColor& max) {
    texture.getTexColorBounds(min, max);
    // Swapped before the subtraction, which reverses the order: alphas from 0.2 to 0.9 give
    // transparencies from 0.1 to 0.8.
    std::swap(min, max);
    for (AColor* end : {&min, &max}) *end = AColor(Color(1 - end->alpha), 1);
}

void CommonTexture::FloatOutput::getTexFloatBounds(float& min, float& max) {
    AColor low, high(1, 1, 1, 1);
    texture.getTexColorBounds(low, high);
    // Reading each end suffices because the value read, alpha or intensity, rises with the colour.
    min = read(low);
    max = read(high);
}

} // namespace KUtils
