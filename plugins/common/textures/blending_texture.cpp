/*
 * Blends two colour inputs by an amount that derived classes supply, and works out the slope of
 * the result for bump mapping. Both texture classes hand the amount to the same TwoColors; they
 * differ in whether it comes from a uvw pattern or from the shading point.
 */
#include "plugins/common/textures/blending_texture.h"

namespace KUtils {

void TwoColors::describe(Parameters& table) {
    table.add("color1", color1.texture, color1.fallback, "First color");
    table.add("color2", color2.texture, color2.fallback, "Second color");
}

AColor TwoColors::blend(KeloContext& ctx, float amount) const {
    if (std::abs(amount) < 1e-6f) return color1.as(alphaKind, ctx);
    if (std::abs(amount - 1) < 1e-6f) return color2.as(alphaKind, ctx);
    // An amount outside 0 to 1 extrapolates: 1.5 weighs the colours by -0.5 and 1.5.
    return mixInputs(ctx, alphaKind, {{color1, 1 - amount}, {color2, amount}});
}

Vector TwoColors::getGradient(KeloContext& ctx, float amount, const Vector& amountGradient) const {
    // The product rule: the slopes of the colours, blended, plus the slope of the amount times the
    // difference in brightness. Where the amount is flat, the second part is left out and neither
    // colour is evaluated for it.
    const Vector ofColors = mix(color1.gradient(ctx), color2.gradient(ctx), amount);
    if (!(amountGradient.lengthSqr() > 1e-12f)) return ofColors;
    return ofColors + amountGradient * (color2(ctx).color.intensity() - color1(ctx).color.intensity());
}

void Blending_Texture::describe(Parameters& table, int optional) {
    MappedTexture::describe(table, optional);
    colors.describe(table);
}

AColor Blending_Texture::blend(KeloContext& ctx, float amount) const {
    return colors.blend(ctx, saturated(amount));
}

Vector Blending_Texture::patternGradient(KeloContext& ctx, const UVWPoint& p) {
    return measureSlopes(p, [&](const UVWPoint& at) { return pattern(ctx, at, true); });
}

Vector Blending_Texture::evalUVWGradient(KeloContext& ctx, const UVWPoint& p) {
    return colors.getGradient(ctx, pattern(ctx, p, false), patternGradient(ctx, p));
}

void Blending_Texture_3d::describe(Parameters& table) {
    CommonTexture::describe(table);
    colors.describe(table);
}

float Blending_Texture_3d::getAmount(KeloContext& ctx) {
    // Stays true unless amount clears it, so derived classes that ignore it are held to 0 to 1.
    bool clamp = true;
    const float found = amount(ctx, clamp);
    return clamp ? saturated(found) : found;
}

Vector Blending_Texture_3d::evalGradient(KeloContext& ctx, bool& valid) {
    valid = true;
    return colors.getGradient(ctx, getAmount(ctx), amountGradient(ctx));
}

float unitNoise(const PerlinNoise& noise, const NoiseParams& params, const Vector& p) {
    // The factor spreads the noise and the clamp cuts off what passes 1: noise of 0.3 gives
    // 0.7475, and 0.7 gives 1.
    return (1 + std::clamp(1.65f * noise.noise(params, p.x, p.y, p.z), -1.0f, 1.0f)) / 2;
}

} // namespace KUtils
