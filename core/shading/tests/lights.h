/*
 * Two lights for tests, each paired with a sampler that sends shadow rays to it, and a surface
 * that shows the area light to other rays. evalDirectLight makes a sampler, has its inherited
 * eval() gather the light and deletes it again. beginSampling spawns the shadow ray, sampleLight
 * aims it, and shadeSample reads the segment that the last aim() left, so they depend on this
 * order. An AreaLight gets its shape when a LitSurface is built on it, which must happen before it
 * is sampled.
 */
#pragma once

// A point and a parallelogram that shine.

#include "core/shading/tests/test_scene.h"

namespace KUtils {

// What all lights here share: the core's own way through a sampler.
template<class Sampler> class TestLight : public WithInterfaces<KeloPlugin, LightInterface> {
public:
    using WithInterfaces::WithInterfaces;
    void evalDirectLight(Color& out, KeloContext& ctx, BRDFSampler& brdf, IrradSample* stored) override {
        // Answers either the calls that bring an IrradSample or those that bring none: with
        // storedOnly at 0 a call with one gets black, with storedOnly at 1 a call without one
        // does.
        LightSampler* sampler = (stored != nullptr) == (storedOnly != 0) ? newLightSampler(ctx) : nullptr;
        out = sampler ? sampler->eval(ctx, brdf) : Color();
        releaseLightSampler(ctx, sampler);
    }
    LightSampler* newLightSampler(KeloContext&) override {
        return enabled ? new Sampler(static_cast<typename Sampler::Light&>(*this)) : nullptr;
    }
    void releaseLightSampler(KeloContext&, LightSampler* sampler) override {
        // The cast leads back to the type that newLightSampler made. A disabled light passes null,
        // which delete accepts.
        delete static_cast<Sampler*>(sampler);
    }

    int enabled = 1;
    int storedOnly = 0; // answers with the indirect light alone
};

template<class Light> class TestSampler : public LightSampler {
public:
    explicit TestSampler(Light& light) : light(light) {}
    virtual ~TestSampler() = default;
    KeloContext* beginSampling(KeloContext& ctx, BRDFSampler*, uint32_t&, int& flags) override {
        flags = evalDiffuseLight | evalSpecularLight | evalShadowRays;
        KeloContext* ray = ctx.newSpawnContext(Color::white(), spawnLight, ctx.normal);
        // LitSurface tells by this pointer whose shadow ray it meets.
        ray->rayLight = &light;
        return ray;
    }
    // Along the whole segment to the point.
    float aim(KeloContext& ctx, KeloContext& ray, const Vector& to) {
        segment = Vector(TracePoint(to) - ctx.hitPoint);
        ray.rayOrigin = ctx.hitPoint;
        ray.setDir(normalize0(segment));
        // Not normalised: t is 0 at the hit and 1 at the light, so nothing behind the light can
        // cast a shadow.
        ray.traceVector = segment;
        ray.mint = 0;
        ray.maxt = 1;
        return dot(segment, ctx.geomNormal) > 0;
    }

protected:
    Light& light;
    Vector segment;
};

class PointSampler;
class PointLight : public TestLight<PointSampler> {
public:
    using TestLight::TestLight;
    Vector position{0, 0, 2};
    float intensity = 4;
};
class PointSampler : public TestSampler<PointLight> {
public:
    using Light = PointLight;
    using TestSampler::TestSampler;
    float sampleLight(KeloContext& ctx, KeloContext& ray, float) override {
        return aim(ctx, ray, light.position);
    }
    void shadeSample(KeloContext& ray, LightSample& out) override {
        out.unshadowed = Color(light.intensity / float(segment.lengthSqr()));
        out.shadowed = out.unshadowed * ray.result.alpha.whiteComplement();
        out.flags = evalDiffuseLight | evalSpecularLight;
        out.direction = ray.rayDir;
    }
};

class AreaSampler;
class AreaLight : public TestLight<AreaSampler> {
public:
    using TestLight::TestLight;
    float getPdf(const Vector& toLight) const { // relative to the uniform hemisphere
        const float cosine = std::abs(dot(normalize0(toLight), surface->normal));
        // Points spread evenly over the area have the density distance² / (cosine * area) per
        // solid angle, here divided by the hemisphere's 1 / (2 pi). A light of 1 x 1 seen face-on
        // gives 6.28 at distance 1 and 25.1 at distance 2.
        return 6.2831853f * float(toLight.lengthSqr()) / (cosine * cross(surface->u, surface->v).length());
    }
    Surface* surface = nullptr;
    Color radiance{1, 2, 4};
};
class AreaSampler : public TestSampler<AreaLight> {
public:
    using Light = AreaLight;
    using TestSampler::TestSampler;
    int getNumSamples(KeloContext& ctx, int) override { return ctx.takesOneSample() ? 1 : 64; }
    float sampleLight(KeloContext& ctx, KeloContext& ray, float u) override {
        const Surface& s = *light.surface;
        // Dimension 0 is u itself. Asking for it again would put all points on the diagonal.
        return aim(ctx, ray, s.corner + s.u * u + s.v * getDMCParam(ray, 1));
    }
    void shadeSample(KeloContext& ray, LightSample& out) override {
        out.probLight = light.getPdf(segment);
        // 2 is the 2 pi in getPdf over the pi of diffuse reflection. The cosine at the lit point
        // is not included.
        out.unshadowed = light.radiance * (2 / out.probLight);
        out.shadowed = out.unshadowed * ray.result.alpha.whiteComplement();
        out.flags = evalDiffuseLight | evalSpecularLight;
        out.direction = ray.rayDir;
    }
};

// The light as rays see it: counted for what its own samples leave over.
class LitSurface : public Surface {
public:
    LitSurface(const Vector& corner, const Vector& u, const Vector& v, AreaLight& light)
        : Surface(corner, u, v), light(light) {
        // The light keeps this address, so the surface must stay where it is as long as the light
        // is used.
        light.surface = this;
    }
    void shade(KeloContext& ctx) override {
        if (ctx.rayFlags & rayShadow)
            return ctx.rayLight == &light ? ctx.result.clear() : ctx.result.setTransparent();
        // A disabled light sends no samples, so p = 0 gives the ray the full radiance.
        const float p = light.enabled ? light.getPdf(Vector(ctx.hitPoint - ctx.rayOrigin)) : 0,
                    q = ctx.rayProbability;
        ctx.result.setOpaqueBlack();
        // For p = 3 and q = 1 the ray counts 1 / (9 + 1) = 0.1. Squares of large probabilities
        // would overflow a float.
        ctx.result.color = light.radiance * float(double(q) * q / (double(p) * p + double(q) * q));
    }

private:
    AreaLight& light;
};

inline PluginType<PointLight> pointLight("TestPointLight", 1001, {LightInterface::ID});
inline PluginType<AreaLight> areaLight("TestAreaLight", 1002, {LightInterface::ID});

} // namespace KUtils
