/*
 * Builds scenes in memory and sends single rays through the renderer. Surfaces and boxes are
 * handed to TestScene, whose TestGeometry plug-in passes them to the ray server when the renderer
 * compiles the geometry. A hit then comes back to its Surface, which names itself as shadeable and
 * shade data and makes a layer for the point; deleteBSDF frees that layer. The order of calls
 * matters: fill the scene, call begin(), then trace(). The scene keeps plain pointers, so whoever
 * adds a surface must keep it alive while rays are traced.
 */
#pragma once

// A render without files and hooks: flat surfaces in the core's ray server, lights as plug-ins, and single
// camera samples that are traced as the image loop does it.

#include "core/render/sample_sequence.h"
#include "core/render/tests/test_render.h"

#include <kelo/material.h>
#include <kelo/shade_data.h>

namespace KUtils {

// n must have unit length, but its sign does not matter, since it enters twice. For in = (0, 0,
// -1) and n = (0, 0, 1) the dot product is -1, which gives (0, 0, 1).
inline Vector reflected(const Vector& in, const Vector& n) { return in - n * (2 * dot(in, n)); }

// One layer that answers on the side that the ray came from.
class TestLayer : public BRDFSampler, public BSDFSampler {
public:
    // The side is fixed when the layer is made, so a layer serves one hit and must not be kept for
    // the next.
    explicit TestLayer(KeloContext& ctx) : side(ctx.backSide) {}
    virtual ~TestLayer() = default;
    BRDFSampler* getBRDF(int wanted) override { return wanted == side ? this : nullptr; }

private:
    int side;
};

// Lambert's surface; the transparent part lets the ray pass as it is.
class Matte : public TestLayer {
public:
    // What passes is taken off the albedo: red with a transparency of 0.25 is stored as 0.75 red.
    Matte(KeloContext& ctx, const Color& albedo, const Color& transparency = {})
        : TestLayer(ctx),
          albedo(albedo * transparency.whiteComplement()),
          transparency(transparency),
          gathers(ctx.renderer->getSequenceData()->globalLightManager->isGatheringPoint(ctx)) {}

    Color getDiffuseColor(Color& light) override { return getLightMult(light); }
    // The light goes in as what reaches this layer and comes out as what is left for those below,
    // so the answer is taken before the light is dimmed.
    Color getLightMult(Color& light) override {
        const Color answer = light * albedo;
        light *= transparency;
        return answer;
    }
    Color eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float p,
               int flags) override {
        const float q = 2 * std::max(0.0f, dot(L, ctx.normal));
        // At a gathering point the light counts in part, by the squares of p and q, as rays may
        // find it too. With L along the normal q is 2, so p = 2 gives one half.
        const float share = gathers ? p * p / (p * p + q * q) : 1;
        const Color answer = flags & evalDiffuseLight ? light * albedo * (q / 2 * share) : Color();
        light *= transparency;
        unshadowed *= transparency;
        return answer;
    }
    Color getTransparency(KeloContext&) override { return transparency; }
    void traceForward(KeloContext& ctx, int doDiffuse) override {
        const Color indirect = doDiffuse ? ctx.reflectDiffuse(albedo, transparency) : Color();
        ctx.result.set(indirect, transparency, transparency.whiteComplement(), transparency);
    }

private:
    Color albedo, transparency;
    int gathers;
};

// Sends its one ray through the core's traceForward.
class Mirror : public TestLayer {
public:
    Mirror(KeloContext& ctx, const Color& filter) : TestLayer(ctx), filter(filter) {}

    // Taking the whole light leaves nothing for the layers below.
    Color getDiffuseColor(Color& light) override {
        std::exchange(light, Color());
        return Color();
    }
    Color getLightMult(Color& light) override {
        std::exchange(light, Color());
        return Color();
    }
    Color eval(KeloContext&, const Vector&, Color& light, Color&, float, int) override {
        std::exchange(light, Color());
        return Color();
    }
    void traceForward(KeloContext& ctx, int doDiffuse) override { BRDFSampler::traceForward(ctx, doDiffuse); }
    KeloContext* getNewContext(KeloContext& ctx, int&, int) override {
        return ctx.newSpawnContext(filter, spawnMirror, ctx.normal);
    }
    float setupContext(KeloContext& ctx, KeloContext& child, float, int) override {
        child.setDir(reflected(ctx.rayDir, ctx.normal));
        return 1;
    }
    const RenderChannelsInfo* getRenderChannels() override { return &RenderChannelsInfo::reflectChannels; }

private:
    Color filter;
};

// A parallelogram of two triangles; its normal is u x v.
class Surface : public GeometryGenerator,
                public WithInterfaces<KeloShadeData, DefaultKeloShadeData, BSDFInterface>,
                public BSDFShadeable {
public:
    using MakeLayer = std::function<TestLayer*(KeloContext&)>;

    // For u = (2, 0, 0) and v = (0, 2, 0) the normal is (0, 0, 1); swapping u and v turns the
    // surface over.
    Surface(const Vector& corner, const Vector& u, const Vector& v, MakeLayer makeLayer = {})
        : corner(corner), u(u), v(v), normal(normalize0(cross(u, v))), makeLayer(std::move(makeLayer)) {}

    void setIntersectionData(const RayQuery&, IntersectionData& hit) override {
        hit.shadeable = this;
        hit.shadeData = this;
        // If this is not null, passSurfaces takes the hit for the boundary of a volume.
        hit.volume = inside;
        for (int i = 0; i < 3; i++) {
            hit.geomNormal[i] = normal[i];
            hit.smoothNormal[i] = smoothNormal[i];
        }
    }
    int getRenderID() override { return renderID; }
    int getPrimaryVisibility() override { return visible; }
    BSDFSampler* newBSDF(KeloContext& ctx, int) override { return makeLayer ? makeLayer(ctx) : nullptr; }
    // The cast must match what newBSDF made. A subclass that returns another kind of sampler has
    // to override both.
    void deleteBSDF(KeloContext&, BSDFSampler* sampler) override { delete static_cast<TestLayer*>(sampler); }

    const Vector corner, u, v, normal;
    // May be changed before tracing, to make the shading normal differ from the geometric one.
    Vector smoothNormal = normal;
    int renderID = 0, visible = 1;
    KeloVolume* inside = nullptr;
    MakeLayer makeLayer;
};

struct TestGeometry : WithInterfaces<KeloPlugin, GeomGenInterface> {
    using WithInterfaces::WithInterfaces;
    void compileGeometry(KeloRenderer* renderer) override {
        RayServerInterface& server = *renderer->getSequenceData()->rayServer;
        for (auto* primitive : primitives) server.addStaticPrimitive(primitive, nullptr, server.newRayID());
        for (Surface* s : surfaces) {
            s->renderID = server.newRayID();
            const Vector corners[4] = {s->corner, s->corner + s->u, s->corner + s->u + s->v,
                                       s->corner + s->v};
            for (int half = 0; half < 2; half++) {
                // The halves are corners 0, 1, 2 and 0, 2, 3. Both run the same way round, so both
                // face along u x v.
                const Vector triangle[3] = {corners[0], corners[half + 1], corners[half + 2]};
                server.addStaticTriangle(s, server.newRayID(), &triangle[0].x);
            }
        }
    }
    void clearGeometry(KeloRenderer*) override {}
    int getRenderID(KeloContext&) override { return 0; }
    std::vector<Surface*> surfaces;
    std::vector<DynamicPrimitive<StaticBox>*> primitives;
};

class TestScene : public TestRenderWith<KeloRTPluginRenderer> {
public:
    TestScene() : geometry(add<TestGeometry>(geometryType())) {}

    // One type for all scenes, made at the first call.
    static PluginType<TestGeometry>& geometryType() {
        static PluginType<TestGeometry> type("TestGeometry", 9101, {});
        return type;
    }
    using TestRenderWith::add;
    void add(Surface& surface) { geometry.surfaces.push_back(&surface); }
    void add(DynamicPrimitive<StaticBox>& primitive) { geometry.primitives.push_back(&primitive); }
    void setEnvironment(const Color& color) {
        // Camera, indirect, reflected and refracted rays each have their own source; one colour
        // for all makes the answer independent of the kind of ray.
        auto* map = queryInterface<SequenceDataBgMap>(&sequence);
        map->background.color = map->gi.color = map->reflection.color = map->refraction.color = color;
    }

    // For single samples.
    void begin() {
        frame = std::make_unique<KeloFrameData>();
        // A failed ASSERT_TRUE leaves begin() alone; the test that called it goes on.
        ASSERT_TRUE(renderer.beginSequence(&sequence));
        ASSERT_TRUE(renderer.beginFrame(frame.get()));
    }

    // One camera sample; look at ctx while it is there.
    template<class Look>
    void trace(const Vector& from, const Vector& dir, Look look, uint32_t index = 0, int thread = 0,
               uint32_t seed = 7) {
        KeloContext* ctx = renderer.getThreadData(thread)->newContext();
        ctx->sampleSeed = seed;
        ctx->sampleIndex = index;
        ctx->sampleDimension = samples::firstShading;
        ctx->setRay(0, 0, {TracePoint(from), normalize0(dir)}, spawnCamera, 0, 0, unlimited, nullptr,
                    Color::white());
        ctx->traceCurrentRay();
        // Release puts the context back into the thread's pool, where the next ray takes it, so
        // look may keep copies but no pointers into it.
        look(*ctx);
        ctx->release();
    }
    // The mean over sample numbers 0 to samples - 1 of one seed, so a result can be repeated.
    // Needs at least one sample.
    Color trace(const Vector& from, const Vector& dir, int samples = 1) {
        Color sum;
        for (int i = 0; i < samples; i++)
            trace(
                from, dir, [&](KeloContext& ctx) { sum += ctx.result.color; }, uint32_t(i));
        return sum / float(samples);
    }

private:
    TestGeometry& geometry;
};

// The tolerance is absolute and holds for each component; 0 asks for equal values.
inline void expectNear(const Color& a, const Color& b, float tolerance) {
    for (int i = 0; i < 3; i++) EXPECT_NEAR(a[i], b[i], tolerance) << "component " << i;
}

} // namespace KUtils
