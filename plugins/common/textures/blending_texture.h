#pragma once

// Textures that blend two colours. Derived classes tell how much of the second one shows.

#include "plugins/common/textures/mapped_texture.h"

namespace KUtils {

struct TwoColors {
    void describe(Parameters&);
    AColor blend(KeloContext&, float amount) const; // at 0 and at 1 only one colour is evaluated
    Vector getGradient(KeloContext&, float amount, const Vector& amountGradient) const;
    Range<AColor> bounds() const { return color1.bounds() | color2.bounds(); }
    AlphaKind findAlphaKind() { return alphaKind = mix(color1.alphaKind(), color2.alphaKind()); }

    ColorInput color1{AColor(0, 0, 0, 1)}, color2{AColor(1, 1, 1, 1)};
    AlphaKind alphaKind = AlphaKind::unknown; // of the blend
};

// Blends by a pattern on the uvw map.
class Blending_Texture : public MappedTexture {
public:
    using MappedTexture::MappedTexture;
    void describe(Parameters&, int optional = 0);

protected:
    // forGradient: the call is one of those by which patternGradient finds the slope.
    virtual float pattern(KeloContext&, const UVWPoint&, bool forGradient) = 0;
    virtual Vector patternGradient(KeloContext&, const UVWPoint&);

    AColor blend(KeloContext&, float amount) const;
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override { return evalAtFiltered(ctx, {uvw, {}}); }
    AColor evalAtFiltered(KeloContext& ctx, const UVWPoint& p) override {
        return blend(ctx, pattern(ctx, p, false));
    }
    void getBounds(AColor& min, AColor& max) override { colors.bounds().get(min, max); }
    AlphaKind findAlphaKind() override { return colors.findAlphaKind(); }
    Vector evalUVWGradient(KeloContext&, const UVWPoint&) override;

    TwoColors colors;
};

// Blends by anything else about the shading point.
class Blending_Texture_3d : public CommonTexture {
public:
    using CommonTexture::CommonTexture;
    void describe(Parameters&);

protected:
    // Clears clamp where the amount may leave 0 to 1.
    virtual float amount(KeloContext&, bool& clamp) = 0;
    virtual Vector amountGradient(KeloContext&) { return {}; }

    AColor evalColor(KeloContext& ctx, bool&) override { return colors.blend(ctx, getAmount(ctx)); }
    Vector evalGradient(KeloContext&, bool& valid) override;
    void getColorBounds(AColor& min, AColor& max) override { colors.bounds().get(min, max); }
    AlphaKind findAlphaKind() override { return colors.findAlphaKind(); }

    TwoColors colors;

private:
    float getAmount(KeloContext&);
};

// Noise that fills 0 to 1.
float unitNoise(const PerlinNoise&, const NoiseParams&, const Vector& p);

} // namespace KUtils
