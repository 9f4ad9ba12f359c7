/*
 * Prepares a light's colour once a frame and answers for it at shading points. frameBegin samples
 * the animated parameters and converts them from the chosen units, and the evaluating methods read
 * the resulting keys. evalDirectLight gathers the samples of the light's own sampler through
 * gatherLight and passes the parts on to the render channels.
 */
#include "plugins/common/lights/photo_light.h"

namespace KUtils {

void PhotoLight::describe(Parameters& table, int flags) {
    CommonLight::describe(table);
    if (flags & withoutIntensity) return;
    table.add("units", units, unitsDefault,
              "Units for the intensity (0 - default, 1 - lumens, 2 - lm/m/m/sr, 3 - watts, 4 - w/m/m/sr); "
              "all but 0 count times photometric_scale of SettingsUnitsInfo",
              "enum=(0:Default; 1:Lumens; 2:lm/m/m/sr; 3:Watts; 4:w/m/m/sr)"_hint);
    table.add("intensity", intensity, 1, "Light intensity");
    table.add("intensity_tex", intensityTex, noDefault,
              "A float texture that if present will override the intensity parameter");
}

void PhotoLight::frameBegin(KeloRenderer* renderer) {
    CommonLight::frameBegin(renderer);
    colorKeys = sampleParam("color", color, &KeloPluginParameter::getColor);
    shadowColorKeys = sampleParam("shadowColor", shadowColor, &KeloPluginParameter::getColor);
    intensityKeys = sampleParam("intensity", intensity, &KeloPluginParameter::getFloat);
    frameBeginHook(renderer);

    // Set before the first call of toDefaultUnits, which multiplies by them. They stay 1 if the
    // renderer has no units info. A photometric scale of 0.002 with 0.01 metres per unit gives a
    // flux scale of 0.002 / 0.0001 = 20.
    luminousScale = fluxScale = 1;
    if (auto* scales = queryInterface<SequenceDataUnitsInfo>(renderer->getSequenceData())) {
        luminousScale = scales->photometric_scale;
        fluxScale = scales->photometric_scale / (scales->meters_scale * scales->meters_scale);
    }
    const bool scalesColor = !intensityTex; // an intensity texture is read at each shading point
    // Has to use the colour as the user set it, so the colour itself is scaled only at the end.
    intensityMultiplier = toDefaultUnits(intensity, color, 0);
    // Copied for the number of keys; the loop replaces the values.
    unitFactorKeys = intensityKeys;
    for (size_t i = 0; i < colorKeys.size(); i++) {
        // Key times run from 0 to 1, so 5 keys lie at 0, 0.25, 0.5, 0.75 and 1. A light that does
        // not move gets time 0 and no division.
        const double time = colorKeys.moving() ? double(i) / double(colorKeys.size() - 1) : 0;
        const float factor = unitFactorKeys[i] = toDefaultUnits(intensityKeys[i], colorKeys[i], time);
        if (scalesColor) colorKeys[i] *= factor;
    }
    if (scalesColor) color *= intensityMultiplier;
}

// In photometric units the colour only tints: whatever its brightness, the light sends out the given lumens
// or watts.
float PhotoLight::toDefaultUnits(float amount, const Color& tint, double time) {
    // In lm/m/m/sr, an amount of 10 with a tint of intensity 0.5 and a scale of 1 gives the factor
    // 20, and 20 times the tint is 10 again. Watts are first turned into lumens.
    constexpr double lumensPerWatt = 683;
    const bool flux = units == unitsLumens || units == unitsWatts;
    if (!flux && units != unitsLuminance && units != unitsRadiance) return amount;
    const double watts = units == unitsWatts || units == unitsRadiance ? lumensPerWatt : 1;
    const double divisor = tint.intensity() * (flux ? getUnitsNormalizer(time) : 1);
    const double factor = amount * watts * (flux ? fluxScale : luminousScale) / divisor;
    // A black tint divides by zero; the light is then dark instead of infinite.
    return std::isfinite(factor) ? float(factor) : 0;
}

bool PhotoLight::hasShadowColor() const {
    return shadowColorTex ||
           std::ranges::any_of(shadowColorKeys, [](const Color& key) { return key != Color(); });
}

// Empty where no bound is known in advance, as with textures. Otherwise the keys already contain
// the intensity from frameBegin.
std::optional<float> PhotoLight::getPeakColor() const {
    if (colorTex || intensityTex || hasShadowColor() || storeWithIrradianceMap) return {};
    float peak = 0;
    for (const Color& key : colorKeys)
        peak = std::max(peak, (std::abs(key.r) + std::abs(key.g) + std::abs(key.b)) / 3);
    return enabled ? peak * std::max(std::abs(diffuseContribution), std::abs(specularContribution)) : 0;
}

ReflectedLight PhotoLight::gather(KeloContext& ctx, BRDFSampler& brdf, IrradSample* stored, bool mayWait) {
    // The cast requires that newLightSampler of each derived light makes a PhotoLightSampler.
    auto* sampler = static_cast<PhotoLightSampler*>(newLightSampler(ctx));
    if (!sampler) return {};
    const ReflectedLight light =
        gatherLight(ctx, brdf, *sampler, getShadowSubdivs(), channels, stored, mayWait);
    releaseLightSampler(ctx, sampler);
    return light;
}

void PhotoLight::evalDirectLight(Color& out, KeloContext& ctx, BRDFSampler& brdf, IrradSample* stored) {
    ReflectedLight light;
    // Light for an irradiance sample is needed at once, so its rays may not wait. If the light
    // does not answer, the channels are still written, with the empty result.
    if (answers(ctx, stored)) light = gather(ctx, brdf, stored, !stored);
    channels.write(ctx, light);
    out = light.all;
}

Color PhotoLight::evalColor(KeloContext& ctx) {
    Color light;
    if (colorTex || intensityTex) {
        const Temporarily flags(ctx.rayFlags);
        if (bypassTextureCaches) ctx.rayFlags |= rayNoMappingCache | rayNoResultCache;
        light = colorTex ? colorTex->getTexColor(ctx).color : colorKeys.at(ctx.time);
        // Only this branch multiplies by the intensity. Without textures frameBegin has already
        // put it into colorKeys, and doing it here too would count it twice.
        light *= getIntensityAt(ctx);
    } else {
        light = colorKeys.at(ctx.time);
    }
    return light * getLevel(ctx);
}

// The intensity at this point, by which the colours of the light and of its shadows are multiplied.
float PhotoLight::getIntensityAt(KeloContext& ctx) {
    if (!colorTex && !intensityTex) return unitFactorKeys.at(ctx.time);
    // A texture shares out the light of a white lamp: its dark places stay dark in photometric units, too.
    const Color tint = colorTex ? Color::white() : colorKeys.at(ctx.time);
    const float amount = intensityTex ? intensityTex->getTexFloat(ctx) : intensityKeys.at(ctx.time);
    return toDefaultUnits(amount, tint, ctx.time);
}

Color PhotoLight::getLevel(const KeloContext& ctx) const {
    return useGlobalLightLevel ? ctx.renderer->getFrameData()->globalLightLevel : Color::white();
}

// A black shadow skips the intensity and so spares a texture lookup. Other shadow colours grow
// with the light.
Color PhotoLight::evalShadowColor(KeloContext& ctx) {
    const Color plain =
        shadowColorTex ? shadowColorTex->getTexColor(ctx).color : shadowColorKeys.at(ctx.time);
    return plain == Color() ? plain : plain * getIntensityAt(ctx);
}

} // namespace KUtils
