/*
 * Dims the light along a ray by the fog between its origin and its hit point, and adds a glow in
 * proportion to the resulting alpha. The bias becomes lengthPower once a frame, before any shading
 * uses it. For each ray, getFog supplies the colour and density, then absorb writes transmittance
 * and alpha, which has to happen before shadeVolume multiplies the emission by alpha.
 */
#include "plugins/scene/volume_fog/volume_fog.h"

#include <kelo/fragment.h>
#include <kelo/library.h>

namespace KUtils {

void VolumeFog::describe(Parameters& table) {
    table.add("emission", emission, Color(), "Fog emission color");
    table.add("color", color, Color(0.5f), "Fog color");
    table.add("color_tex", colorTex, noDefault, "Fog color texture map");
    table.add("color_mult", colorMult, 0.1f, "Fog color multiplier");
    table.add("ior", ior, 1, "The IOR for the volume");
    table.add("bias", bias, 0, "Bias for the fogging distance");
}

void VolumeFog::frameBegin(KeloRenderer* renderer) {
    KeloVolumetric::frameBegin(renderer);
    lengthPower = getFogLengthPower(bias);
}

Fog VolumeFog::getFog(KeloContext& ctx) const {
    return {evalTextureOverColor(ctx, colorTex, color, 1), colorMult};
}

void VolumeFog::absorb(KeloContext& ctx, const Fog& fog, float length) const {
    // A fog colour above white amplifies light, which along a ray that leaves the scene would grow without
    // bounds.
    constexpr float most = 1e6f;
    // makeValid comes first because a clamp alone need not remove a NaN.
    ctx.result.setPassing(
        clamp(makeValid(fog.getTransmittance(getFogLength(ctx, length, lengthPower))), 0, most));
    // With more than all light passing, alpha could fall below 0 and turn the glow negative.
    ctx.result.alpha = clamp(ctx.result.alpha, 0, 1);
}

void VolumeFog::shadeVolume(KeloContext& ctx) {
    absorb(ctx, getFog(ctx), float((ctx.hitPoint - ctx.rayOrigin).length()));
    ctx.result.color = emission * ctx.result.alpha;
    if (ctx.result.fragment) ctx.result.fragment->setValue(channelAtmosphere, &ctx.result.color);
}

KeloPluginDesc& volumeFog() {
    static PluginType<VolumeFog> type("VolumeFog", 2005072420, {VolumetricInterface::ID});
    return type;
}

KeloPluginDesc& volumeScatterFog();

} // namespace KUtils

KELO_PLUGIN_LIBRARY("VolumeFog", "Volumetric simple and scattering fog plugins for Kelo",
                    KUtils::volumeScatterFog, KUtils::volumeFog)
