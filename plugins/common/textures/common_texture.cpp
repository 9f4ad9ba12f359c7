#include "plugins/common/textures/common_texture.h"

#include "plugins/common/textures/inputs.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

constexpr float noColorAlpha = -5e17f; // textures mark points without colour by an alpha below

} // namespace

void CommonTexture::describe(Parameters& table) {
    table.add("compatibility_with", compatibility, 0,
              "This is used to differentiate between textures exported from different applications. The "
              "value means : 0 - 3ds Max (this is also the default), 1 - Maya, ...",
              "enum=(0:Max;1:Maya)"_hint);
    table.add("alpha_from_intensity", alphaFromIntensity, 0,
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
    table.add("nouvw_color", noUVWColor, AColor(0.5f, 0.5f, 0.5f, 1),
              "The color when there are no valid uvw coordinates");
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
}

AColor CommonTexture::getTexColor(KeloContext& ctx) {
    if (const AColor* known = cache.find(ctx)) return *known;
    bool valid = true;
    AColor c = evalColor(ctx, valid);
    if (!valid) return getNoUVWColor(ctx);
    if (c.alpha < noColorAlpha) {
        if (compatibility == firstHost) return {};
        c.alpha = 0;
    }
    c = modify(ctx, c, compatibility);
    if (!(ctx.rayFlags & rayRawTexture)) cache.store(ctx, c);
    return c;
}

AColor CommonTexture::modify(KeloContext& ctx, AColor c, int host) const {
    if (ctx.rayFlags & rayRawTexture) return invert ? AColor(-c.color, c.alpha) : c;

    if (host == secondHost) {
        applyInversion(c);
        if (alphaFromIntensity) c.alpha = luminance(c.color);
    }
    if (colorMult) c.color *= colorMult->getTexColor(ctx).color;
    if (colorOffset) c.color += colorOffset->getTexColor(ctx).color;
    if (alphaMult) c.alpha *= alphaMult->getTexFloat(ctx);
    if (alphaOffset) c.alpha += alphaOffset->getTexFloat(ctx);
    if (host == firstHost) {
        applyInversion(c);
        if (alphaFromIntensity == 1) c.alpha = c.color.intensity();
        if (alphaFromIntensity == 2) c.alpha = 1;
    }
    return c;
}

void CommonTexture::applyInversion(AColor& c) const {
    if (!invert) return;
    c.color = c.color.whiteComplement();
    if (invertAlpha) c.alpha = std::max(0.0f, 1 - c.alpha);
}

AColor CommonTexture::getNoUVWColor(KeloContext& ctx) {
    AColor c = noUVWColor ? noUVWColor->getTexColor(ctx) : AColor(0.5f, 0.5f, 0.5f, 1);
    if (noUVWColor && compatibility == secondHost) c.alpha = luminance(c.color);
    return c;
}

void CommonTexture::getTexColorBounds(AColor& min, AColor& max) {
    getColorBounds(min, max);
    if (invert) {
        applyInversion(min);
        applyInversion(max);
        for (int i = 0; i < 3; i++)
            if (min.color[i] > max.color[i]) std::swap(min.color[i], max.color[i]);
        if (min.alpha > max.alpha) std::swap(min.alpha, max.alpha);
    }
    if (alphaFromIntensity) {
        min.alpha = min.color.intensity();
        max.alpha = max.color.intensity();
    }
    const Range<float> alphas = Range<float>{min.alpha, max.alpha} * FloatInput{1, alphaMult}.bounds() +
                                FloatInput{0, alphaOffset}.bounds();
    (Range<AColor>{min, max} * ColorInput{filled<AColor>(1), colorMult}.bounds() +
     ColorInput{{}, colorOffset}.bounds())
        .get(min, max);
    alphas.get(min.alpha, max.alpha);
}

Vector CommonTexture::getTexGradient(KeloContext& ctx) {
    bool valid = true;
    Vector gradient = evalGradient(ctx, valid);
    if (!valid) return noUVWColor ? noUVWColor->getTexGradient(ctx) : Vector();
    if (invert) gradient = -gradient;
    if (compatibility != secondHost || !colorMult) return gradient;
    const float own = evalColor(ctx, valid).color.intensity();
    return colorMult->getTexGradient(ctx) * own + gradient * colorMult->getTexColor(ctx).color.intensity();
}

AColor CommonTexture::Transparency::getTexColor(KeloContext& ctx) {
    return AColor(Color(1 - texture.getTexColor(ctx).alpha), 1);
}

void CommonTexture::FloatOutput::getTexFloatBounds(float& min, float& max) {
    AColor low, high(1, 1, 1, 1);
    texture.getTexColorBounds(low, high);
    min = read(low);
    max = read(high);
}

} // namespace KUtils
