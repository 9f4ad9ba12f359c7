// Diffuse light from nowhere: it arrives along the normal of every point, and nothing shadows it.

#include "plugins/common/lights/common_light.h"
#include "plugins/common/lights/sampled_light.h"

#include <kelo/library.h>
#include <kelo/material.h>

using namespace KUtils;

namespace {

// Lights each point with one colour from the direction of its own normal. ambientColor decides
// whether the ray is served and what colour it gets, and both paths use it: evalDirectLight passes
// the colour to the BRDF at once, while AmbientSampler offers it as a light sample. The sampler's
// init stores colour and normal for its other methods, so it has to run before them.
class AmbientLight : public KeloLight {
public:
    using KeloLight::KeloLight;

    void describe(Parameters& table) {
        table.add("enabled", enabled, true, "true if the light is enabled");
        table.add("mode", mode, forAllRays, "light mode");
        table.add("gi_min_distance", giMinDistance, 0, "minimal distance for gi rays");
        table.add("color", colorTex, AColor(0.5f, 0.5f, 0.5f, 1), "The ambient color");
        table.add("compensate_exposure", compensateExposure, true, "true to compensate for camera exposure");
    }

    void evalDirectLight(Color& out, KeloContext& ctx, BRDFSampler& brdf, IrradSample* stored) override {
        // Cleared first, so that the early return leaves no light behind.
        out = {};
        if (!enabled || stored) return; // in the irradiance map this light would count twice
        Color light = ambientColor(ctx), unshadowed = light;
        out = brdf.eval(ctx, ctx.normal, light, unshadowed, unlimited, evalDiffuseLight);
    }

    Color ambientColor(KeloContext& ctx) const {
        if (!enabled || !colorTex || !servesRay(ctx)) return {};
        Color light = colorTex->getTexColor(ctx).color;
        CameraExposure* camera = ctx.renderer->getSequenceData()->cameraExposure;
        if (!compensateExposure || !camera) return light;
        const Color exposure = camera->getColor();
        // Divides the exposure out beforehand: 0.5 under an exposure of 0.25 becomes 2, which the
        // exposure brings back to 0.5. A channel without exposure becomes 0 instead of infinite.
        for (int i = 0; i < 3; i++) light[i] = exposure[i] != 0 ? light[i] / exposure[i] : 0;
        return light;
    }

protected:
    bool enabled = true;

private:
    enum Mode : int { forAllRays, notForGI, onlyForGI };

    bool servesRay(const KeloContext& ctx) const {
        if (!(ctx.rayFlags & rayGI)) return mode != onlyForGI;
        // The distance is the length of the ray that hit this point. With a minimum of 10, a hit
        // at 8 gets no light and one at 12 does.
        return mode != notForGI && giMinDistance < (ctx.hitPoint - ctx.rayOrigin).length();
    }

    int mode = forAllRays;
    float giMinDistance = 0;
    TextureInterface* colorTex = nullptr;
    bool compensateExposure = true;
};

class AmbientSampler final : public LightSampler {
public:
    void init(AmbientLight& light, KeloContext& ctx) {
        // Taken from the context of the shaded point, so mode and minimum distance are judged by
        // the ray that arrived there, not by the one spawned for sampling.
        color = light.ambientColor(ctx);
        normal = ctx.normal;
    }
    KeloContext* beginSampling(KeloContext& ctx, BRDFSampler*, uint32_t&, int& flags) override {
        // Nothing can shadow this light, so the request for shadow rays is cleared.
        flags = (flags & ~evalShadowRays) | evalDiffuseLight;
        return ctx.newSpawnContext(Color::white(), spawnLight, normal);
    }
    float sampleLight(KeloContext& ctx, KeloContext& ray, float) override {
        ray.rayOrigin = ctx.hitPoint;
        ray.setDir(normal);
        ray.mint = 0;
        ray.maxt = unlimited;
        return 1;
    }
    void shadeSample(KeloContext& ray, LightSample& out) override {
        out = {};
        out.shadowed = out.unshadowed = color;
        out.flags = evalDiffuseLight;
        // This is the shaded point itself, which sampleLight has put into the ray.
        out.point = Vector(ray.rayOrigin);
        out.direction = normal;
    }

private:
    Color color;
    Vector normal;
};

using LightAmbientMax = SampledLight<AmbientLight, AmbientSampler>;

} // namespace

KeloPluginDesc& lightAmbientMax() {
    static PluginType<LightAmbientMax> type("LightAmbientMax", 2010050801, {LightInterface::ID});
    return type;
}
