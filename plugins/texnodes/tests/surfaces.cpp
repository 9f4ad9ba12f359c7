// Nodes that ask the surface or other plug-ins: hair, painted colours, attributes, particles and materials.

#include "plugins/common/materials/material.h"
#include "plugins/texnodes/point_tree.h"
#include "plugins/texnodes/tests/nodes.h"

#include <random>

using namespace KUtils;

namespace {

// A hair surface with fixed answers. Each colour fills a channel of its own, so outputs that were
// swapped would show.
struct Strand : WithInterfaces<KeloShadeData, HairDataInterface, FurDataInterface, StrandIndexInterface> {
    Color getHairColor(KeloContext&) override { return {1, 0, 0}; }
    Color getHairIncandescence(KeloContext&) override { return {0, 1, 0}; }
    Color getHairTransparency(KeloContext&) override { return {0, 0, 1}; }
    float getStrandDistance(KeloContext&) override { return 0.25f; }
    void getStrandIndex(KeloContext&, int& out) override { out = index; }
    int index = 0;
};

TEST(Hair, TellsOfItsStrand) {
    Strand strand;
    // The three separate nodes are named by number, so that the loop below can pair each with the
    // matching output of the sampler.
    Node node("TexHairSampler", "",
              item("TexMayaHairColor", "/0") + "," + item("TexMayaHairIncandescence", "/1") + "," +
                  item("TexMayaHairTransparency", "/2") + ",");
    auto number = [&](const char* output) {
        return node.getOutput<TextureFloatInterface>("/t", output).getTexFloat(node.at({}));
    };
    // There is no strand yet, and the sampler has to answer 0 rather than fail.
    EXPECT_EQ(number("distance_along_strand"), 0);

    node.ctx->shadeData = &strand;
    const char* outputs[] = {"hair_color", "hair_incandescence", "hair_transparency"};
    for (int i = 0; i < 3; i++) {
        const AColor expected(i == 0, i == 1, i == 2, 1);
        EXPECT_EQ(node.colorAt("/" + std::to_string(i), {}), expected);
        EXPECT_EQ(node.getOutput<TextureInterface>("/t", outputs[i]).getTexColor(node.at({})), expected);
    }
    EXPECT_EQ(number("distance_along_strand"), 0.25f);
    // The random number must depend on the strand alone: the same index repeats it and another
    // index changes it.
    const float first = number("random_by_strand");
    EXPECT_EQ(number("random_by_strand"), first);
    strand.index = 1;
    EXPECT_NE(number("random_by_strand"), first);
}

TEST(VertexColors, AreMixedAndFilledIn) {
    // The list of corners breaks off in the second face and has an index of -1, and only the first
    // of the two colours has an alpha. This way one mesh covers whole, partly filled and missing
    // faces.
    Node node("TexMeshVertexColorWithDefault",
              R"("vertex_color": {"plugin": "/paint"}, "default_color": [0,0,1,0])",
              item("TexMeshVertexColor", "/paint",
                   R"("colors": [[1,0,0], [0,1,0]], "alphas": [0], "faces": [0,1,1, 0,-1])") +
                  ",");
    std::ranges::copy(std::array{0.5f, 0.25f, 0.25f}, node.ctx->bary);
    // Face 0 has corners 0, 1, 1: half red and 0.25 + 0.25 green. Its alpha is 0.5 because the
    // second colour, which has none of its own, counts as opaque. In face 1 the two corners
    // without a colour take the default blue, and in face 2 all three do. The default's own alpha
    // of 0 has no effect.
    const AColor expected[] = {{0.5f, 0.5f, 0, 0.5f}, {0.5f, 0, 0.5f, 0.5f}, {0, 0, 1, 1}};
    for (int face = 0; face < 3; face++) {
        node.ctx->faceIndex = face;
        expectNear(node(), expected[face]);
    }
}

// A surface that answers only to the names "dirt" and "tint" and reports a part of its colours as
// missing, so that the tests can see both the names and the defaults arrive.
struct Painted : WithInterfaces<Map, MappedSurface2, ColorSetInterface, KeloSurfaceUserAttributes> {
    int getMapChannelByName(const char* name) override { return std::string(name) == "dirt" ? 7 : -1; }
    double getLastVertexWeight(KeloContext&, int) override { return 0.5; }
    AColor getColorSetColor(KeloContext&, const char* set, float& missing) override {
        missing = 0.25f;
        // Without a name red is 0, which would reveal a node that does not pass its color_set_name
        // on.
        return {set ? 0.5f : 0, 0, 0, 0.75f};
    }
    const char* getUserAttribute(KeloContext&, const char* name) override {
        return std::string(name) == "tint" ? text : nullptr;
    }
    int getUserAttributeSetID(KeloContext&) override { return 0; }
    const char* text = "";
};

TEST(VertexColors, ComeFromNamedChannelsAndSets) {
    Painted surface;
    // Moves the map, so that its coordinates, which the node shows as a colour, differ from zero.
    surface.transform.offs = {0.1f, 0.2f, 0};
    Node node("TexMeshVertexColorChannel", R"("channel_name": "dirt", "default_color": [0,0,1,0])",
              item("TexVertexColorDirect", "/set", R"("color_set_name": "a", "default_color": [0,1,0,1])") +
                  ",");
    node.ctx->shadeData = &surface;
    // Red and green are the map's coordinates. The weight of 0.5 brings in half of the default's
    // blue.
    expectNear(node(), {0.1f, 0.2f, 0.5f, 1});
    EXPECT_EQ(surface.asked, 7);
    // A quarter of the set is missing, so a quarter of the default is added: 0.25 green, and an
    // alpha of 0.75 + 0.25 = 1.
    expectNear(node.colorAt("/set", {}), {0.5f, 0.25f, 0, 1});
}

TEST(UserAttributes, AreReadAsNumbers) {
    Painted surface;
    Node node("TexUserScalar", R"("user_attribute": "tint", "default_value": 9)",
              item("TexUserColor", "/color", R"("user_attribute": "tint")") + ",");
    node.ctx->shadeData = &surface;
    // A single number becomes grey, and an empty place between commas counts as 0. The scalar node
    // averages two or three numbers: (1 + 0.5) / 2 = 0.75 and (3 + 0 + 3) / 3 = 2. Empty text
    // leaves the default, while text that is no number gives 0.
    const std::tuple<const char*, AColor, float> cases[] = {{"", grey(0.5f), 9},
                                                            {"0.2", grey(0.2f), 0.2f},
                                                            {"1, 0.5", {1, 0.5f, 0, 1}, 0.75f},
                                                            {"1,2,3,4,5", {1, 2, 3, 4}, 4},
                                                            {"abc", grey(0), 0},
                                                            {"3,,3", {3, 0, 3, 1}, 2},
                                                            {",5", {0, 5, 0, 1}, 2.5f}};
    for (const auto& [text, color, number] : cases) {
        // The assignment both hands the text to the surface and labels a failure with it.
        SCOPED_TRACE(surface.text = text);
        expectNear(node.colorAt("/color", {}), color);
        EXPECT_EQ(node.number(), number);
    }
}

// A red particle at the origin, and a green one, twice as large and half opaque, at x = 1.
struct TwoParticles : WithInterfaces<KeloPlugin, ParticleDataInterface> {
    using WithInterfaces::WithInterfaces;
    void describe(Parameters& table) { table.add("count", count, 3); }
    static PluginType<TwoParticles>& type() {
        static PluginType<TwoParticles> type("TwoParticles", 9302, {ParticleDataInterface::ID});
        return type;
    }

    // The lists have three entries and the first is not written. The expected colours below
    // contain no share for it.
    template<class T> static void fill(RefList<T>& list, const T& first, const T& second) {
        list.alloc(3);
        list[1] = first;
        list[2] = second;
    }
    // The count is a parameter and need not agree with the lists. The test passes 0 for a system
    // without particles and 9, which is more than the lists hold.
    int getParticleCount(double) override { return count; }
    void getPositions(VectorList& out, double) override { fill(out, Vector(), Vector(1, 0, 0)); }
    void getRadii(FloatList& out, double) override { fill(out, 1.0f, 2.0f); }
    void getAttributes(ParticleAttributes& out, double) override {
        fill(out.color, Color(1, 0, 0), Color(0, 1, 0));
        fill(out.opacity, 1.0f, 0.5f);
        fill(out.age, 0.0f, 1.0f);
    }
    int count;
};

TEST(Particles, ColorOrPullWhatIsNear) {
    const std::string others = item("TwoParticles", "/none", R"("count": 0)") + "," +
                               item("TwoParticles", "/two", R"("count": 9)") + "," +
                               item("Place", "/place", onMap + R"("use_3d_mapping": false)") + ",";
    const std::string base =
        onMap + R"("use_3d_mapping": false, "particle_systems": [{"plugin": "/none"}, {"plugin": "/two"}], )";
    // The green particle is 1 away and has a radius of 2, so its weight is (1 - (1/2)²)² = 0.75².
    // The red one, at distance 0, weighs 1.
    const float w = 0.5625f; // the green one's weight at the origin
    // Method 0 adds the weighted colours. Method 1 weighs them once more and divides by the sum of
    // the weights, hence w * w / (1 + w). At x = 2 the red particle is out of reach and green has
    // w, with half that as alpha. Green also vanishes where its own radius is not used, because it
    // is then too far away, and where the amplitude falls to 0 at its age of 1.
    const struct {
        const char* params;
        AColor expected;
        float x = 0;
    } cases[] = {
        {R"("blend_method": 0)", {1, w, 0, 1}},
        {R"("blend_method": 0, "blend_alpha": true)", {0, w, 0, w / 2}, 2},
        {R"("blend_method": 1)", {1 / (1 + w), w * w / (1 + w), 0, 1}},
        {R"("blend_method": 2, "amplitude": 2)", {2, 2 * w, 0, 1}},
        {R"("blend_method": 0, "radius_mode": 0, "amplitude": 2)", {2, 0, 0, 1}},
        {R"("blend_method": 0, "color_mode": 0, "color": [0,0,1])", {0, 0, 1 + w, 1}},
        {R"("blend_method": 0, "pa_amplitude": true, "amplitude": {"keys": [[0, 1], [1, 0]]})", {1, 0, 0, 1}},
        {R"("blend_method": 0, "source_transform": {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [5,0,0]})",
         {1, w, 0, 1},
         5},
        {R"("blend_method": 0, "shift_mode": true, "map": {"plugin": "/place"})", {w / 2, 0, 0, 1}},
        {R"("blend_method": 2, "shift_mode": true, "shift": 0.5, "map": {"plugin": "/place"})",
         {w / 2, 0, 0, 1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.params);
        Node node("ParticleTex", base + c.params, others, {&TwoParticles::type(), &Place::type()});
        // Called only to move the context to the place under test; the colour is dropped. Place
        // shows x as red, so in the shift cases w / 2 is how far the map was read towards the
        // green particle.
        node.colorAt("/place", {c.x, 0, 0});
        expectNear(node.get<TextureInterface>("/t").getTexColor(*node.ctx), c.expected);
        EXPECT_EQ(node.get<TextureInterface>("/place").getTexColor(*node.ctx).color.r, c.x)
            << "the map is back in its place";
    }
}

TEST(PointTree, FindsWhatAPlainSearchFinds) {
    std::mt19937 engine(1);
    std::normal_distribution<float> draw;
    // Forty equal points are more than a leaf would normally hold, yet no axis can divide them.
    std::vector<Vector> points(40, Vector(0.5f, 0, 0)); // that cannot be parted
    // Stands in the middle of the list, so the tree has to report indices into the list as given,
    // not into its own shorter one. The plain search leaves it out as well, since a comparison
    // with NaN is false.
    points.push_back({NAN, 0, 0});
    for (int i = 0; i < 3000; i++) points.push_back({draw(engine), draw(engine), draw(engine) / 100});
    const iKDTree tree(points);
    for (int i = 0; i < 100; i++) {
        // The first place is the origin, where the forty points lie exactly at the radius. Their
        // squared distance of 0.25 is not below 0.25, so they must not be found.
        const Vector place = i ? Vector(draw(engine), draw(engine), 0) : Vector();
        std::vector<size_t> found, expected;
        tree.query(place, 0.5f, [&](size_t index, float) { found.push_back(index); });
        for (size_t k = 0; k < points.size(); k++)
            if (dot(points[k] - place, points[k] - place) < 0.25f) expected.push_back(k);
        // The tree visits points in the order of its leaves, so the indices are sorted before they
        // are compared.
        std::ranges::sort(found);
        ASSERT_EQ(found, expected);
    }
}

// A base material with a fixed result. Colour, transparency and alpha all differ, so the table
// below shows which of them a node has changed.
struct Veil : KeloMaterial {
    using KeloMaterial::KeloMaterial;
    static PluginType<Veil>& type() {
        static PluginType<Veil> type("Veil", 9303, {MaterialInterface::ID});
        return type;
    }
    BSDFSampler* newBSDF(KeloContext&, int) override { return nullptr; }
    void deleteBSDF(KeloContext&, BSDFSampler*) override {}
    void shade(KeloContext& ctx) override {
        ctx.result.set(Color(0.6f), Color(0.2f), Color(0.8f), Color(0.2f));
    }
};

TEST(Materials, ChangeWhatTheirBaseHasShaded) {
    // A matte in mode 0 blackens only what the camera sees directly: at depth 1 the base stays as
    // it was. Without a mode, the opacity scales the alpha, 0.8 * 0.25 = 0.2, and the alpha's
    // transparency becomes the rest. A fade of 0.5 halves colour and alpha and moves the
    // transparency half way to 1, from 0.2 to 0.6. A fade of 2 acts like 1.
    const struct {
        const char *type, *params;
        std::array<float, 4> expected; // colour, transparency, alpha, its transparency
        int depth = 0;
    } cases[] = {
        {"MayaMtlMatte", R"("mode": 0)", {0, 0.2f, 0, 0.2f}},
        {"MayaMtlMatte", R"("mode": 0)", {0.6f, 0.2f, 0.8f, 0.2f}, 1},
        {"MayaMtlMatte", R"("mode": 1, "matte_opacity": 0.25)", {0.6f, 0.2f, 0.25f, 0}},
        {"MayaMtlMatte", R"("matte_opacity": 0.25)", {0.6f, 0.2f, 0.2f, 0.8f}},
        {"MayaMtlMatte", R"("mode": 3, "alpha_transparency": 0.05)", {0.6f, 0.2f, 1, 0}},
        {"MayaMtlMatte", R"("mode": -1, "alpha_transparency": 0.1)", {0.6f, 0.2f, 1, 1}},
        {"MtlStreakFade", R"("fade": 2)", {0.6f, 0.2f, 0.8f, 0.2f}},
        {"MtlStreakFade", R"("fade": 0.5)", {0.3f, 0.6f, 0.4f, 0.6f}},
        {"MtlStreakFade", R"("fade": 0)", {0, 1, 0, 1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.params);
        Node node(c.type, R"("base_mtl": {"plugin": "/base"}, )" + std::string(c.params),
                  item("Veil", "/base") + ",", {&Veil::type()});
        // Set before shading, because the matte's answer depends on the kind of ray and its depth.
        node.ctx->rayFlags = rayCamera;
        node.ctx->depth = c.depth;
        node.get<MaterialInterface>("/t").shade(*node.ctx);
        const ShadeResult& r = node.ctx->result;
        // The base is grey throughout, so the red channel is enough to stand for each colour.
        EXPECT_THAT((std::array{r.color.r, r.transparency.r, r.alpha.r, r.alphaTransparency.r}),
                    testing::Pointwise(testing::FloatNear(1e-6f), c.expected));
    }
}

} // namespace
