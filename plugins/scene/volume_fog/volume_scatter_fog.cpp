// Fog that sends some of the light which it swallows on towards the ray's origin: shafts of light in the air,
// or the glow of wax.

#include "plugins/scene/volume_fog/volume_fog.h"

#include "sdk/sampling/basis.h"

#include <kelo/fragment.h>
#include <kelo/library.h>
#include <kelo/white_brdf.h>

namespace KUtils {

class VolumeScatterFog : public VolumeFog {
public:
    using VolumeFog::VolumeFog;

    void describe(Parameters& table) {
        VolumeFog::describe(table);
        table.add("subdivs", subdivs, IntDefault(8, mostSubdivs), "Subdivs for the scattering samples");
        table.add("thickness", thickness, 1e18f, "Maximum distance to trace into the objects");
        table.add("light_mult", lightMult, 1, "Multiplier for the sss effect");
        table.add("scatter_coeff", lobeExponent, 0,
                  "Scatter coefficient (0.0 is full scattering; 1.0 is purely directional)");
        table.add(
            "scatter_direction", backwardShare, 1,
            "Scatter direction (0.0 is forward away from the viewer; 1.0 is backward towards the viewer)");
        table.add("scatter_levels", levels, 1, "Maximum number of scattering bounces");
        table.add("environment_fog", asksLights, false,
                  "true if this is environment fog and false if it is inside an object");
    }

    void frameBegin(KeloRenderer* renderer) override {
        VolumeFog::frameBegin(renderer);
        auto* around = queryInterface<SequenceDataEnvironmentVolumes>(renderer->getSequenceData());
        inEnvironmentList = around && std::ranges::count(around->volumes, static_cast<KeloVolume*>(this)) > 0;
    }

    void shadeVolume(KeloContext& ctx) override {
        constexpr uint32_t sequenceID = 89213782;
        if (inEnvironmentList && ctx.rayFlags & rayNoEnvironmentFog) return;
        const Fog fog = getFog(ctx);
        const float length = float((ctx.hitPoint - ctx.rayOrigin).length());
        absorb(ctx, fog, length);
        const float extinction = fog.getExtinction();
        if (ctx.sssDepth >= levels || ctx.isShadowRay() || !(extinction > 0 && std::isfinite(extinction)))
            return;

        KeloContext* child = ctx.newSpawnContext(Color::white(), spawnScattering, -ctx.rayDir);
        const int count = ctx.takesOneSample() ? 0 : subdivs * subdivs;
        if (count > 1) child->oneOfMany = true;
        child->skipID = 0; // the scattered ray starts in the fog, not on the surface behind it
        ScatterSampler sampler(*this, fog, length);
        Color light;
        ctx.renderer->getSequenceData()->samplingService->sample(light, &sampler, ctx, *child, count,
                                                                 sequenceID);
        child->release();
        ctx.result.color = light;
        if (ctx.result.fragment) ctx.result.fragment->setValue(channelAtmosphere, &light);
    }

private:
    // Draws how far light gets before it scatters, by the colour component for which the fog is clearest, and
    // weighs the other two against that.
    class ScatterSampler final : public AdaptiveColorSampler {
    public:
        ScatterSampler(const VolumeScatterFog& volume, const Fog& fog, float length)
            : volume(volume), fog(fog), length(length), extinction(fog.getExtinction()) {}

        void sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float u, float&) override {
            const float survival = BRDFSampler::getDMCParam(child, 2);
            const float distance = -std::log(survival) / extinction;
            if (distance > std::min(length, volume.thickness)) return;
            const Color weight = fog.getTransmittance(getFogLength(ctx, distance, volume.lengthPower)) *
                                 (volume.lightMult / survival);
            const Vector dir = volume.getDirection(ctx.rayDir, u, BRDFSampler::getDMCParam(child, 1));
            const TracePoint point = ctx.rayOrigin + TracePoint(ctx.rayDir) * distance;

            child.weight = weight;
            child.pathWeight = ctx.pathWeight * weight;
            out = weight * (volume.asksLights ? gatherLight(child, point, dir)
                                              : child.traceUnitRay(point, dir, 0, unlimited));
        }

    private:
        static Color gatherLight(KeloContext& child, const TracePoint& point, const Vector& dir) {
            child.rayOrigin = child.spawnOrigin = point;
            IntersectionData speck;
            speck.hitDistance = 0;
            std::copy_n(&point.x, 3, speck.point);
            std::copy_n(&dir.x, 3, speck.smoothNormal);
            std::copy_n(&dir.x, 3, speck.geomNormal);
            child.setRayResult(hitUnoriented, &speck);
            KeloGlobalLightManager* lights = child.renderer->getSequenceData()->globalLightManager;
            if (!lights) return {};
            WhiteBRDF white;
            // samples bring all the light: diffuse rays do not follow the way fog scatters
            white.sharesWithDiffuseRays = false;
            const Color direct = lights->evalLight(child, white);
            return direct + lights->evalDiffuse(child);
        }

        const VolumeScatterFog& volume;
        Fog fog;
        float length, extinction;
    };

    // The direction of a scattered ray, from one of two lobes: onwards along the ray, or back against it.
    Vector getDirection(const Vector& along, float u, float turn) const {
        const bool backward = backwardShare > 0 && u <= backwardShare;
        const float inLobe = backward ? u / backwardShare : (u - backwardShare) / (1 - backwardShare);
        const float cosine = std::min(std::pow(inLobe, 1 / (lobeExponent + 1)), 1.0f);
        const float sine = std::sqrt(1 - cosine * cosine);
        const auto [cosPhi, sinPhi] = getPointOnCircle(turn);
        const auto [x, y] = makeOrthonormalBasis(along);
        const Vector dir = x * (sine * cosPhi) + y * (sine * sinPhi) + along * cosine;
        return backward ? -dir : dir;
    }

    int subdivs, levels;
    float thickness, lightMult, lobeExponent, backwardShare;
    // each scattering point asks the lights; else rays look for light that comes in through the object's
    // surface
    bool asksLights;
    bool inEnvironmentList = false;
};

KeloPluginDesc& volumeScatterFog() {
    static PluginType<VolumeScatterFog> type("VolumeScatterFog", 2007010201, {VolumetricInterface::ID});
    return type;
}

} // namespace KUtils
