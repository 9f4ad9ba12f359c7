// Stacks of layers, render channels, sample numbers and what textures ask of a context.

#include "core/shading/tests/lights.h"
#include "core/shading/tests/test_scene.h"
#include "imageio/region/region_data.h"

using namespace KUtils;

namespace {

const Vector down(0, 0, -1), up(0, 0, 1);
const Color white = Color::white();

// Answers on one side only, whatever the ray.
struct OneSided : Matte {
    using Matte::Matte;
    // A layer on the back of a stack also answers as side 0, so which side it shows on is left to
    // the stack.
    BRDFSampler* getBRDF(int wanted) override { return wanted == 0 ? this : nullptr; }
};

struct StackLayer {
    // own is the transparency of the layer's material, transparency that of its place in the
    // stack. Light gets through by either: 0.5 in the stack and 0.25 of its own let 0.5 + 0.5 *
    // 0.25 = 0.625 pass.
    Color albedo, own, transparency;
    int side;
};

// A surface of layers; the stack is rebuilt for every hit, as materials do it.
class LayeredSurface : public Surface {
public:
    LayeredSurface(const Vector& corner, const Vector& u, const Vector& v) : Surface(corner, u, v) {}
    // The stack is a member, so a surface can serve one hit at a time: deleteBSDF must come before
    // the next newBSDF.
    BSDFSampler* newBSDF(KeloContext& ctx, int) override {
        stack.setNumBSDFs(ctx, int(layers.size()), 0);
        for (size_t i = 0; i < layers.size(); i++)
            stack.setBSDF(int(i), new OneSided(ctx, layers[i].albedo, layers[i].own), layers[i].transparency,
                          layers[i].side);
        return &stack;
    }
    void deleteBSDF(KeloContext&, BSDFSampler*) override {
        // Frees the layers but not the stack, which belongs to the surface.
        for (int i = 0; i < stack.getNumBSDFs(); i++) delete static_cast<OneSided*>(stack.getBSDF(i));
    }
    std::vector<StackLayer> layers;

private:
    LayeredBSDF stack;
};

// Checks one table of stacks in two ways: by a traced ray, and by calling the stack's methods
// directly. In the fourth case red answers with 0.5 * 0.75 = 0.375 and lets 0.625 through to
// green. The fifth and sixth must agree, since a half transparent material and a half transparent
// place in the stack weigh the same.
TEST(Surfaces, LayersShareTheLight) {
    const Color red(1, 0, 0), green(0, 1, 0), black;
    const struct {
        std::vector<StackLayer> layers;
        // The camera is above in both runs. With the sky below, it sees what the back layers send
        // through the front ones: in the last case green, dimmed to 0.25.
        Color above, below; // under a white sky on this side of the surface alone
        float transparency;
    } cases[] = {
        {{}, black, black, 1},
        {{{red, black, black, 0}, {green, black, black, 0}}, red, black, 0},
        {{{red, Color(0.25f), black, 0}, {green, black, black, 0}}, {0.75f, 0.25f, 0}, black, 0},
        {{{red, Color(0.25f), Color(0.5f), 0}, {green, black, black, 0}}, {0.375f, 0.625f, 0}, black, 0},
        {{{red, Color(0.5f), black, 0}, {green, Color(0.5f), black, 0}}, {0.5f, 0.25f, 0}, black, 0.25f},
        {{{red, black, Color(0.5f), 0}, {green, Color(0.5f), black, 0}}, {0.5f, 0.25f, 0}, black, 0.25f},
        // front and back of one sheet, with light that comes through
        {{{red, black, Color(0.25f), 0}, {green, black, black, 1}}, {0.75f, 0, 0}, {0, 0.25f, 0}, 0},
    };
    // The sky is a surface far above or below that shines.
    struct Sky : Surface {
        using Surface::Surface;
        // Ends the ray with plain white and full alpha, without asking for a BSDF.
        void shade(KeloContext& ctx) override { ctx.result.set(white, Color(), white, Color()); }
    };
    for (const auto& c : cases)
        for (int side = 0; side < 2; side++) {
            SCOPED_TRACE(&c - cases);
            TestScene scene;
            scene.sequence.gi.on = 1;
            const float height = side ? -1 : 1;
            LayeredSurface sheet({-1, -1, 0}, {2, 0, 0}, {0, 2, 0});
            sheet.layers = c.layers;
            // At a distance of 1 it reaches 100000 to each side, so it fills the half space but
            // for far less than the tolerance, and a white surface would return white.
            Sky sky({-1e5f, -1e5f, height}, {2e5f, 0, 0}, {0, 2e5f, 0});
            scene.add(sheet);
            scene.add(sky);
            scene.begin();
            // If the ray went on, the empty stack would show the sky below, where the table has
            // black.
            scene.sequence.options.mtl_transpMaxLevels = 0; // the sheet alone
            scene.trace({0, 0, 0.5f}, down, [&](KeloContext& ctx) {
                expectNear(ctx.result.color, side ? c.below : c.above, 1e-4f);
                expectNear(ctx.result.transparency, Color(c.transparency), 1e-6f);
                expectNear(ctx.result.alpha, Color(1 - c.transparency), 1e-6f);
                // The trace has freed its layers by now, so the stack can be built anew for the
                // direct calls.
                BSDFSampler* stack = sheet.newBSDF(ctx, 0);
                expectNear(stack->getBSDFTransparency(ctx), Color(c.transparency), 1e-6f);
                // Null where the stack has nothing to answer on this side; the checks inside are
                // then left out.
                if (BRDFSampler* brdf = stack->getBRDF(side)) {
                    // Two copies of white, because both calls use up the light they are given.
                    Color light = white, mult = white;
                    expectNear(brdf->getDiffuseColor(light), side ? c.below : c.above, 1e-6f);
                    expectNear(brdf->getLightMult(mult), side ? c.below : c.above, 1e-6f);
                    expectNear(light, Color(c.transparency), 1e-6f);
                    light = white;
                    Color unshadowed = white;
                    // Turns the normal to the side that is asked. The light then comes along it
                    // with a cosine of 1, and eval must give the same colour as getDiffuseColor.
                    // The normal is turned back below, before the context is used further.
                    if (side) ctx.flipNormal();
                    expectNear(brdf->eval(ctx, ctx.normal, light, unshadowed, unlimited, evalDiffuseLight),
                               side ? c.below : c.above, 1e-6f);
                    if (side) ctx.flipNormal();
                    expectNear(unshadowed, Color(c.transparency), 1e-6f);
                    float weight = 0, sum = 0;
                    // Taken one by one under fresh white light, the parts know nothing of each
                    // other. Their weights must make up for what the layers above take, so that
                    // the sum is the power of the whole stack.
                    for (int i = 0; i < brdf->getNumSubBRDFs(); i++) {
                        Color part = white;
                        Color answer = brdf->getSubBRDF(i, weight)->getDiffuseColor(part);
                        sum += weight * answer.power();
                    }
                    EXPECT_NEAR(sum, (side ? c.below : c.above).power(), 1e-6f);
                }
                sheet.deleteBSDF(ctx, stack);
            });
        }
}

// A mirror under a half transparent pane: the channels must hold what the camera sees of the
// mirror, dimmed by the pane, and the background must stay apart from the colour.
TEST(Surfaces, ChannelsSeeThroughWhatIsBefore) {
    TestScene scene;
    scene.setEnvironment({0.5f, 1, 2});
    Surface floor({-1, -1, 0}, {2, 0, 0}, {0, 2, 0}, [](KeloContext& ctx) {
        return new Mirror(ctx, {1, 0.5f, 1});
    });
    Surface pane({-9, -9, 1}, {18, 0, 0}, {0, 18, 0},
                 [](KeloContext& ctx) { return new Matte(ctx, {}, Color(0.5f)); });
    scene.add(floor);
    scene.add(pane);
    scene.begin();

    ColorElementChannelCallback reflection, filter;
    reflection.alias = channelReflection;
    filter.alias = channelReflectionFilter;
    Table<RegionChannelCallback*> channels;
    channels.append(&reflection);
    channels.append(&filter);
    KLRegionData region;
    const int area[4] = {0, 0, 1, 1};
    region.setRegion(area);
    region.setChannels(channels);
    // The buffers are allocated after the region has its size and channels.
    region.allocBuffers();
    FragmentList list(&region);
    auto look = [&](const Vector& from, const Vector& dir, auto check) {
        Fragment* fragment = list.findOrAdd(FragmentList::total);
        // Both looks use the same fragment, so the values of the first must be cleared.
        fragment->reset(presetTransparent);
        KeloContext* ctx = scene.renderer.getThreadData(0)->newContext();
        ctx->fragmentList = &list;
        // traceRay takes a fragment over from a parent only, and a camera ray has none, so it is
        // set here.
        ctx->result.fragment = fragment;
        ctx->setRay(0, 0, {TracePoint(from), dir}, spawnCamera, 0, 0, unlimited, nullptr, white);
        ctx->traceCurrentRay();
        // The result is replaced as a whole during shading; the fragment must still be the same
        // one afterwards.
        EXPECT_EQ(ctx->result.fragment, fragment);
        Color background;
        fragment->getValue(channelBackgroundColor, &background);
        check(ctx->result.color, background, *fragment);
        ctx->release();
    };
    // the pane's half of what the mirror sees, which is the sky through the pane again
    const Color mirrored(0.125f, 0.125f, 0.5f);
    // The sky (0.5, 1, 2) is halved by the pane twice and filtered by (1, 0.5, 1) once, which
    // makes (0.125, 0.125, 0.5).
    look({0, 0, 2}, down, [&](const Color& color, const Color& background, Fragment& fragment) {
        expectNear(color, mirrored, 1e-6f);
        // It was the reflected ray that met the sky, not the camera's own, so nothing counts as
        // background.
        expectNear(background, {}, 0);
        expectNear(*static_cast<Color*>(fragment.getValuePtr(channelReflection)), mirrored, 1e-6f);
        // The filter counts the pane once, on the way down: 0.5 * (1, 0.5, 1).
        expectNear(*static_cast<Color*>(fragment.getValuePtr(channelReflectionFilter)), {0.5f, 0.25f, 0.5f},
                   1e-6f);
    });
    // At x = 5 the ray passes the pane but misses the floor. Half of the sky goes to the
    // background channel, and the colour stays black.
    look({5, 0, 2}, down, [&](const Color& color, const Color& background, Fragment&) {
        expectNear(color, {}, 0);
        expectNear(background, {0.25f, 0.5f, 1}, 1e-6f);
    });
}

// Counts the samples that the service takes and looks at how their numbers are spread. The later
// runs depend on the settings changed before them, so their order matters.
TEST(Surfaces, SamplesAreSpreadAndEndWhenTheyAgree) {
    struct Counter : AdaptiveColorSampler {
        void sampleColor(Color& out, KeloContext&, KeloContext& child, float u, float&) override {
            const float v = BRDFSampler::getDMCParam(child, 1);
            EXPECT_EQ(v, LightSampler::getDMCParam(child, 1));
            points.push_back({u, v});
            child.weight *= 0.5f; // every sample starts as the first one
            // If the weight were carried over from sample to sample, the second would read 0.25.
            EXPECT_EQ(child.weight, Color(0.5f));
            // With noise the samples differ and their mean is 0.5; without it they all agree on 1.
            out = Color(noise ? u : 1);
        }
        void multResult(float k) override { scale = k; }
        std::vector<std::pair<float, float>> points;
        float scale = 0;
        bool noise = false;
    };
    TestScene scene;
    PointLight& lamp = scene.add<PointLight>(pointLight);
    scene.begin();
    KeloContext& ctx = *scene.renderer.getThreadData(0)->newContext();
    auto run = [&](int n, int flags, bool noise, LightInterface* light = nullptr) {
        Counter counter;
        counter.noise = noise;
        KeloContext* child = ctx.newSpawnContext(white, flags, up);
        child->rayLight = light;
        Color mean;
        scene.sequence.samplingService->sample(mean, &counter, ctx, *child, n, 5);
        child->release();
        EXPECT_NEAR(mean.r, noise ? 0.5f : 1, 0.02f);
        // The service hands over the factor for the samples really taken, not for those asked for.
        EXPECT_FLOAT_EQ(counter.scale, 1 / float(counter.points.size()));
        return counter.points;
    };
    // Diffuse rays take all 64 samples even where they agree.
    for (const auto& points : {run(64, spawnDiffuse, true), run(64, spawnDiffuse, false)}) {
        ASSERT_EQ(points.size(), 64u);
        std::vector<int> cells(64), columns(64);
        for (auto [u, v] : points) {
            // u = 0.3 and v = 0.9 fall into cell 2 * 8 + 7 = 23 and column 19. One hit in each
            // shows that the points are even in the square and in u alone. Both numbers must stay
            // below 1, or the index would leave the table.
            cells[size_t(int(u * 8) * 8 + int(v * 8))]++;
            columns[size_t(u * 64)]++;
        }
        EXPECT_EQ(cells, std::vector<int>(64, 1));
        EXPECT_EQ(columns, std::vector<int>(64, 1));
    }
    // Asking for no samples still gives one.
    EXPECT_EQ(run(0, spawnMirror, false).size(), 1u);
    EXPECT_EQ(run(64, spawnLight, true).size(), 64u);
    EXPECT_EQ(run(64, spawnLight, false).size(), 10u); // what the adaptive amount leaves certain
    scene.renderer.getFrameData()->dark_mult = scene.renderer.getFrameData()->bright_mult = 0.001f;
    // Lets the colour mapper take up the new exposure.
    scene.sequence.colorMapper->frameBegin(&scene.renderer);
    EXPECT_EQ(run(64, spawnLight, true, &lamp).size(), 10u); // the exposure hides the noise
    EXPECT_EQ(run(64, spawnLight, true).size(), 64u);        // but not that of occlusion
    // The factor applies to subdivisions, whose square is the number of samples: 64 * 0.5 * 0.5 =
    // 16.
    scene.sequence.dmcSampler.subdivs_mult = 0.5f;
    EXPECT_EQ(run(64, spawnDiffuse, false).size(), 16u);
    ctx.release();
}

// The first part looks at the points within one pixel, the second at one sample number across many
// pixels.
TEST(Surfaces, LatticePointsKeepTheirDistanceAndFavourNoPlace) {
    for (const uint32_t count : {16u, 64u, 256u}) {
        float nearest = 1;
        for (uint32_t i = count; i < 2 * count; i++) // a later block is as good as the first
            for (uint32_t k = count; k < i; k++) {
                // Both points need the same seed, as the distance is promised within one sequence
                // only.
                const auto [x, y] = samples::latticePoint(i, samples::hash(count));
                const auto [u, v] = samples::latticePoint(k, samples::hash(count));
                nearest = std::min(nearest, std::hypot(x - u, y - v));
            }
        // For 64 points the bound is 0.65 / 8 = 0.081; a square grid would have 0.125.
        EXPECT_GT(nearest, 0.65f / std::sqrt(float(count))) << count;
    }
    // 16384 pixels over 16 cells make 1024 hits in each.
    constexpr int pixels = 128, cells = 4, expected = pixels * pixels / (cells * cells);
    for (const uint32_t index : {0u, 1u, 6u}) {
        std::vector<int> hits(cells * cells);
        for (int i = 0; i < pixels * pixels; i++) {
            const auto [u, v] = samples::latticePoint(index, samples::pixelSeed(i % pixels, i / pixels));
            hits[size_t(int(u * cells) * cells + int(v * cells))]++;
        }
        // Four times the square root of 1024 allows 128 hits more or less.
        for (const int n : hits) EXPECT_NEAR(n, expected, 4 * std::sqrt(expected)) << index;
    }
}

// Rises along x.
struct Ramp : TextureInterface {
    PluginBase* getPlugin() override { return nullptr; }
    AColor getTexColor(KeloContext& ctx) override {
        // Kept so that a test can see with which flags the texture was asked.
        flags = ctx.rayFlags;
        return AColor(Color(0.5f * float(ctx.hitPoint.x)), alpha);
    }
    void getTexColorBounds(AColor&, AColor&) override {}
    float alpha = 1;
    uint32_t flags = 0;
};

// The height grows with x, so the normal must lean towards -x, whichever way the image axes run.
TEST(Surfaces, BumpsLeanAwayFromTheSlope) {
    KeloContext ctx;
    Ramp ramp;
    const RayDerivs pixel{{}, {}, {0.01f, 0, 0}, {0, -0.01f, 0}}; // y grows down the image
    ctx.setRay(0, 0, {{0, 0, 2}, down}, spawnCamera, 0, 0, unlimited, &pixel, white);
    IntersectionData hit;
    // From z = 2 straight down, this puts the hit at the origin.
    hit.hitDistance = 2;
    hit.geomNormal[2] = hit.smoothNormal[2] = 1;
    ctx.setRayResult(hitSurface, &hit);
    for (int mirrored = 0; mirrored < 2; mirrored++) {
        const Vector b = getAutoBump(ctx, &ramp, bumpFacingNormal, 0.5f), bumped = up + cross(up, b);
        EXPECT_NEAR(bumped.x, -0.5f, 1e-4f);
        EXPECT_NEAR(bumped.y, 0, 1e-4f);
        // Whatever points the bump looks up, it must put the context's hit point back.
        EXPECT_EQ(ctx.hitPoint, ctx.refPoint);
        // The second round has the y axis mirrored, which changes the handedness of the two
        // derivatives but must not turn the bump round.
        ctx.dPdy = -ctx.dPdy;
    }
    // Without a second derivative there is no area to measure a slope on, and the answer is no
    // bump, as it is without a texture.
    ctx.dPdy = {};
    EXPECT_EQ(getAutoBump(ctx, &ramp, bumpFacingNormal, 0.5f), Vector());
    EXPECT_EQ(getAutoBump(ctx, static_cast<TextureInterface*>(nullptr), bumpFacingNormal, 1), Vector());

    const Vector to(0.6f, 0, 0.8f);
    for (const Vector& from : {up, -up}) {
        const Vector bumped = from + cross(from, getBumpVector(from, to));
        // The bump vector must lead from one normal to the other. A cross product of length 0 says
        // that the two lie on one line, whatever their lengths.
        EXPECT_NEAR(cross(normalize0(bumped), to).length(), 0, 1e-6f);
    }
}

TEST(Surfaces, EnvironmentsAreChosenByTheRay) {
    struct Sources : OrlSequenceDataEnvironment {
        PluginBase* getPlugin() override { return nullptr; }
    } sources;
    // Four different values, so that the result tells which source was used.
    sources.background.color = Color(1);
    sources.gi.color = Color(2);
    sources.reflection.color = Color(3);
    sources.refraction.color = Color(4);
    Ramp ramp, overriding;
    // Indirect light comes first: at giDepth 1 neither a reflection nor an override changes the
    // choice. The overriding texture gives 0.5 * 0.4 = 0.2 at the hit point set below.
    const struct {
        int giDepth;
        uint32_t flags;
        bool overridden;
        float expected;
    } cases[] = {
        {0, rayCamera, false, 1},     {1, rayReflection, false, 2},   {0, rayReflection, false, 3},
        {0, rayRefraction, false, 4}, {0, rayRefraction, true, 0.2f}, {1, 0, true, 2},
    };
    KeloContext ctx;
    ctx.hitPoint.x = 0.4;
    for (const auto& c : cases) {
        ctx.giDepth = c.giDepth;
        ctx.rayFlags = c.flags;
        ctx.environmentTex = c.overridden ? &overriding : nullptr;
        EXPECT_FLOAT_EQ(sources.computeEnvironment(ctx).r, c.expected);
        // The flags may change while a texture is asked, but must be back afterwards.
        EXPECT_EQ(ctx.rayFlags, c.flags);
    }
    ctx.giDepth = 0;
    ctx.environmentTex = nullptr;
    ctx.rayFlags = rayCamera;
    sources.background = {white, &ramp, 2};
    // The texture gives 0.2, the colour fills in what its alpha leaves, and the sum is doubled:
    // (0.2 + 0.5) * 2 = 1.4. An alpha beyond 0 to 1 is clamped, so 1.5 gives 0.2 * 2 = 0.4 and -1
    // gives 1.2 * 2 = 2.4.
    for (auto [alpha, expected] : {std::pair(0.5f, 1.4f), {1.5f, 0.4f}, {-1.0f, 2.4f}}) {
        ramp.alpha = alpha;
        EXPECT_FLOAT_EQ(sources.computeEnvironment(ctx).r, expected);
    }
    EXPECT_EQ(ramp.flags, uint32_t(rayCamera | rayEnvironmentTexture));

    ctx.setEnvironmentOverride(&ramp, 1, 1);
    // With a 0 in place of the 1, this call must leave the first texture where it is.
    ctx.setEnvironmentOverride(&overriding, 0, 1);
    EXPECT_EQ(ctx.environmentTex, &ramp);
}

} // namespace
