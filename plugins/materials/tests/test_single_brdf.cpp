#include "plugins/common/materials/material.h"
#include "plugins/materials/tests/material_scene.h"

using namespace KUtils;

namespace {

const Vector down(0, 0, -1);

// Shines in any colour, also in what is none.
struct GlowLayer : TestLayer {
    GlowLayer(KeloContext& ctx, const Color& color, const Color& passing)
        : TestLayer(ctx), color(color), passing(passing) {}
    Color getDiffuseColor(Color&) override { return {}; }
    Color getLightMult(Color&) override { return {}; }
    Color eval(KeloContext&, const Vector&, Color&, Color&, float, int) override { return {}; }
    Color getTransparency(KeloContext&) override { return passing; }
    void traceForward(KeloContext& ctx, int) override {
        const Color own = passing.whiteComplement();
        ctx.result.set(color * own, passing, own, passing);
    }
    Color color, passing;
};
struct Glow : KeloBSDF {
    using KeloBSDF::KeloBSDF;
    BSDFSampler* newBSDF(KeloContext& ctx, int askedFlags) override {
        flags = askedFlags;
        return shows ? new GlowLayer(ctx, color, passing) : nullptr;
    }
    void deleteBSDF(KeloContext&, BSDFSampler* sampler) override { delete static_cast<GlowLayer*>(sampler); }
    Color color = Color::white(), passing;
    int flags = -1;
    bool shows = true;
};
PluginType<Glow> glowType("Glow", 9401, {BSDFInterface::ID});

int countWarnings(const std::string& text) {
    int n = 0;
    for (size_t at = 0; (at = text.find("invalid color", at)) != std::string::npos; at++) n++;
    return n;
}

TEST(SingleBRDF, KeepsInvalidColoursOutOfTheImage) {
    const float nan = std::nanf("");
    for (int allowNegative : {0, 1}) {
        MaterialScene scene;
        Glow& glow = scene.TestRenderWith::add<Glow>(glowType);
        PluginBase* brdf = &glow;
        Floor floor;
        floor.material = queryInterface<MaterialInterface>(
            &scene.make("MtlSingleBRDF", {{"brdf", brdf}, {"allow_negative_colors", allowNegative}}));
        scene.add(floor);
        scene.begin();
        for (int frame = 1; frame <= 2; frame++, scene.restart()) {
            glow.color = {1, 2, 3};
            expectNear(scene.trace({0, 0, 1}, down), glow.color, 0);
            EXPECT_EQ(countWarnings(scene.progress.text), frame - 1);
            glow.color = {1, nan, -2};
            for (int i = 0; i < 3; i++)
                expectNear(scene.trace({0, 0, 1}, down), {1, 0, allowNegative ? -2.0f : 0}, 0);
            EXPECT_EQ(countWarnings(scene.progress.text), frame);
        }
    }
}

TEST(SingleBRDF, LetsRaysPass) {
    MaterialScene scene;
    Glow& glow = scene.TestRenderWith::add<Glow>(glowType);
    PluginBase* brdf = &glow;
    Floor floor, empty;
    floor.material = queryInterface<MaterialInterface>(
        &scene.make("MtlSingleBRDF", {{"brdf", brdf}, {"filter", Color(0.5f)}, {"double_sided", 0}}));
    empty.material = queryInterface<MaterialInterface>(&scene.make("MtlSingleBRDF", {}));
    scene.add(floor);
    scene.begin();
    EXPECT_THAT(scene.progress.text, testing::HasSubstr("[MtlSingleBRDF] No BSDF parameter specified"));
    scene.trace({0, 0, 1}, down, [&](KeloContext& ctx) {
        auto shade = [&](MaterialInterface* material, uint32_t flags) {
            ctx.rayFlags = flags;
            material->shade(ctx);
            EXPECT_EQ(ctx.rayFlags, flags);
            EXPECT_EQ(ctx.pathWeight, Color::white());
            return ctx.result;
        };
        EXPECT_EQ(shade(empty.material, rayCamera).alpha, Color::white()); // opaque black
        glow.passing = {0.5f, 0.25f, 0};
        const Color half(0.25f, 0.375f, 0.5f); // of what it shows
        EXPECT_EQ(shade(floor.material, rayCamera).color, half);
        EXPECT_EQ(glow.flags, 1);
        EXPECT_EQ(shade(floor.material, rayShadow).alpha, half * 2);
        EXPECT_EQ(ctx.result.color, Color());

        // Diffuse rays either pass or do not.
        Color light, behind;
        constexpr int n = 2000;
        for (int i = 0; i < n; i++) {
            const ShadeResult result = shade(floor.material, rayGI);
            EXPECT_TRUE(result.transparency == Color() || result.color == Color());
            light += result.color / n;
            behind += result.transparency / n;
        }
        expectNear(light, half, 0.02f);
        expectNear(behind, glow.passing, 0.08f);

        glow.shows = false;
        EXPECT_EQ(shade(floor.material, rayCamera).transparency, Color::white());
    });
}

} // namespace
