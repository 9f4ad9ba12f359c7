// A plain number or colour with a texture laid over it, as the slots of a material have them.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/texmax/formulas.h"
#include "plugins/texmax/optional_input.h"

#include <kelo/library.h>

using namespace KUtils;

int writeCombineFloatForGpu(GpuText&);
int writeCombineColorForGpu(GpuText&);
int writeCombineLightColorForGpu(GpuText&);

namespace {

const char* const blendsBetween = "The texture multiplier (blends between the value and the texture)";

// The bounds of plain and texture together. More alpha hides more of the plain colour, so the
// extremes can lie at a dark colour with a high alpha or a bright one with a low alpha, and those
// corners are tried too. With a white plain colour, a share of 1 and a texture from 0 to 1 in
// colour and alpha, the given ends both yield 1, while the crossed ones yield 0 and 2.
template<class Combine> Range<AColor> getCombinedBounds(const Range<AColor>& given, Combine combine) {
    const AColor darkAndCovering(given.min.color, given.max.alpha),
        brightAndClear(given.max.color, given.min.alpha);
    return mapEnds(given, combine) | mapEnds(Range<AColor>{darkAndCovering, brightAndClear}, combine);
}

// Mixes a number with the intensity of a texture. Without a texture, or with a share of 0, the
// number is the result and the texture isn't evaluated.
class TexCombineFloat : public WithGpuText<KeloTextureFloat, writeCombineFloatForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("value", plain, 0, "The scalar value");
        table.add("texture", input.texture, AColor(0, 0, 0, 1), "The texture");
        table.add("texture_multiplier", share, 1, blendsBetween);
        table.add(
            "texture_clamp", clamps, false,
            "true if the texture should be clamped to 1 from above (it is always clamped to 0 from below)");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloTextureFloat::frameBegin(renderer);
        dropDefault(*this, "texture", input);
    }

    float getTexFloat(KeloContext& ctx) override {
        return isTextured() ? combine(input(ctx).color.intensity()) : plain;
    }
    void getTexFloatBounds(float& min, float& max) override {
        // The answer when there is no texture. A share of 0 needs no test here, as combine then
        // maps both ends to plain.
        min = max = plain;
        if (input)
            mapEnds(getChannelRange(input.bounds()), [this](float x) { return combine(x); }).get(min, max);
    }
    Vector getTexGradient(KeloContext& ctx) override {
        // plain is constant, so only the texture's part contributes, scaled by its share.
        return isTextured() ? input.gradient(ctx) * share : Vector();
    }

private:
    bool isTextured() const { return input && share != 0; }
    // With plain 0.2, a share of 0.5 and a texture of 1.4, the result is 0.1 + 0.7 = 0.8, or 0.1 +
    // 0.5 = 0.6 with the clamp. The share itself isn't limited; above 1 it gives plain a negative
    // weight.
    float combine(float x) const {
        return (1 - share) * plain + share * (clamps ? saturated(x) : std::max(0.0f, x));
    }

    float plain, share;
    ColorInput input;
    bool clamps;
};

// Lays a texture over a colour by its alpha and its share, then inverts and multiplies the result.
// The value, the bounds and the GPU text each follow these steps.
class TexCombineColor : public WithGpuText<KeloTexture, writeCombineColorForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("color", plain, Color(0, 0, 0), "The color value");
        table.add("texture", input.texture, AColor(1, 1, 1, 1), "The texture");
        table.add("texture_multiplier", share, 1, blendsBetween);
        table.add("result_invert", inverts, false, "true to invert the result");
        table.add("result_multiplier", multiplier, 1,
                  "A multiplier for the resulit (after inversion, if result_invert is true)");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloTexture::frameBegin(renderer);
        dropDefault(*this, "texture", input);
    }

    AColor getTexColor(KeloContext& ctx) override {
        // combine adds the texture's colour without weighting it by alpha, so it must be given the
        // multiplied one.
        return isTextured() ? combine(input.multiplied(ctx)) : getUntextured();
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        min = max = getUntextured();
        if (isTextured())
            getCombinedBounds(input.multipliedBounds(), [this](const AColor& c) {
                return combine(c);
            }).get(min, max);
    }
    Vector getTexGradient(KeloContext& ctx) override {
        // Inversion turns the slope round, hence the negative share; the multiplier then scales it
        // as it does the colour.
        return isTextured() ? input.gradient(ctx) * ((inverts ? -share : share) * multiplier) : Vector();
    }

private:
    bool isTextured() const { return input && share != 0; }

    // Alpha is limited to 0..1 only as the cover of the plain colour. For plain 1, a texture of
    // 0.25 with an alpha of 0.5 and a share of 1, c is 0.5 + 0.25 = 0.75; inverted and then
    // multiplied by 2 it gives 0.5. Multiplying before inverting would give -0.5.
    AColor combine(const AColor& over) const {
        const Color c = plain * (1 - share * saturated(over.alpha)) + over.color * share;
        return AColor((inverts ? c.whiteComplement() : c) * multiplier);
    }
    // A textured colour always has an alpha of 1. This one's alpha is inverted and multiplied like the
    // colour.
    AColor getUntextured() const {
        return (inverts ? AColor(plain.whiteComplement(), 0) : AColor(plain)) * multiplier;
    }

    Color plain;
    ColorInput input;
    float share, multiplier;
    bool inverts;
};

// A simpler relation of TexCombineColor: alpha alone decides how much of the texture shows, with
// no share and no inversion.
class TexCombineColorLightMtl : public WithGpuText<KeloTexture, writeCombineLightColorForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("color", plain, Color(0, 0, 0), "The color value");
        table.add("texture", input.texture, AColor(1, 1, 1, 1), "The texture");
        table.add("result_multiplier", multiplier, 1, "A multiplier for the final result");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloTexture::frameBegin(renderer);
        dropDefault(*this, "texture", input);
    }

    // Needs no test for a missing texture, since a transparent input lets combine return the plain
    // colour times the multiplier.
    AColor getTexColor(KeloContext& ctx) override { return combine(input(ctx)); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        getCombinedBounds(input.bounds(), [this](const AColor& c) { return combine(c); }).get(min, max);
    }
    Vector getTexGradient(KeloContext& ctx) override { return input.gradient(ctx) * multiplier; }

private:
    // Here the mix does the weighting by alpha, so the colour goes in unmultiplied. Plain 0.2
    // under 0.6 with an alpha of 0.25 gives 0.3 before the multiplier.
    AColor combine(const AColor& over) const {
        return AColor(mix(plain, over.color, over.alpha) * multiplier);
    }

    Color plain;
    ColorInput input; // transparent while no texture is given, so that the plain colour shows
    float multiplier;
};

} // namespace

// Registered as a float texture, unlike the two below, which are colour textures.
KeloPluginDesc& texCombineFloat() {
    static PluginType<TexCombineFloat> type("TexCombineFloat", 2008113001, {TextureFloatInterface::ID});
    return type;
}

KeloPluginDesc& texCombineColor() {
    static PluginType<TexCombineColor> type("TexCombineColor", 2009031702, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texCombineColorLightMtl() {
    static PluginType<TexCombineColorLightMtl> type("TexCombineColorLightMtl", 2009052002,
                                                    {TextureInterface::ID});
    return type;
}
