/*
 * Tests checker and bitmap textures, from single colour lookups through generated shader text to
 * rendered pixels. A test writes its scene as a list of plugin items, lets TextureScene build it,
 * and then asks a plugin by name for a colour, a gradient or source text. TestImage takes the
 * place of a real image: it puts the coordinates it receives into the colour and remembers the
 * footprint and tile mode, so a test can see what the bitmap texture passed on. Description
 * performs one request for text and keeps both the text and the return value.
 */
#include "plugins/textures/tests/texture_scene.h"

#include "sdk/params/def_params.h"

#include <set>

using namespace KUtils;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Ends in a comma, so another item has to follow it in the scene text.
const std::string uvwgen = item("UVWGenChannel", "/uvw") + ",";
// Has no comma at the end; parameters appended to it therefore begin with one.
const std::string mapped = R"("uvwgen": {"plugin": "/uvw"})";

TEST(Checker, AveragesOverThePixel) {
    TextureScene scene(uvwgen + item("TexChecker", "/plain", mapped) + "," +
                       item("TexChecker", "/flat", mapped + R"(, "contrast": 0)") + "," +
                       item("TexChecker", "/hard", mapped + R"(, "contrast": 2, "black_color": [0,1,0,1])") +
                       "," + item("TexChecker", "/inverted", mapped + R"(, "invert": true)"));
    // White lies where u and v are in the same half of their tiles, and the footprint is the full
    // width of a box centred on the point. For u 0.45 and width 0.2 the box runs from 0.35 to
    // 0.55, so 0.75 of it is left of 0.5; for v 0.48 and width 0.1 it is 0.7. White is then 0.75 *
    // 0.7 + 0.25 * 0.3 = 0.6. A box of one whole period gives 0.5 wherever it lies, and a width of
    // zero is a plain point lookup.
    struct Case {
        Vector uvw, footprint;
        float white;
    } cases[] = {
        {{0.25f, 0.25f, 0}, {}, 1},
        {{0.75f, 0.25f, 0}, {}, 0},
        {{-0.25f, 0.25f, 0}, {}, 0},
        {{-0.25f, -0.25f, 0}, {}, 1},
        {{0.45f, 0.48f, 0}, {0.2f, 0.1f, 0}, 0.6f},
        {{-0.05f, 0.3f, 0}, {0.2f, 0.1f, 0}, 0.25f},
        {{17.3f, -4.1f, 0}, {1, 1, 0}, 0.5f},
        {{0.49f, 0.25f, 0}, {0, 0.1f, 0}, 1},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.uvw.x);
        expectNear(scene.colorAt("/plain", c.uvw, c.footprint), AColor(1, 1, 1, 1) * c.white, 1e-4f);
    }
    // Contrast scales the distance from the mean of the two colours, so 0 leaves just the mean, in
    // alpha too.
    expectNear(scene.colorAt("/flat", {0.25f, 0.25f, 0}), {0.5f, 0.5f, 0.5f, 0.5f});
    // The mean of white and [0,1,0,1] is (0.5, 1, 0.5, 1). Doubling the distance takes red to 0.5
    // + 2 * 0.5 = 1.5 without clamping, while green and alpha, equal in both colours, stay at 1.
    expectNear(scene.colorAt("/hard", {0.25f, 0.25f, 0}), {1.5f, 1, 1.5f, 1});

    // at the border to the right: down along u
    KeloContext& ctx = scene.at({0.45f, 0.25f, 0}, {0.1f, 0.1f, 0});
    // The box from 0.4 to 0.5 touches the border where white turns black. A fall towards larger u
    // gives a positive x here, and swapping the colours with invert must flip the sign of the
    // whole vector.
    const Vector bump = scene.get<TextureInterface>("/plain").getTexGradient(ctx);
    EXPECT_GT(bump.x, 1);
    EXPECT_NEAR(bump.y, 0, 1e-4f);
    expectNear(scene.get<TextureInterface>("/inverted").getTexGradient(ctx), -bump);
}

// Gives back what it is asked.
struct TestImage : WithInterfaces<KeloPlugin, BitmapInterface, BitmapInterface2> {
    using WithInterfaces::WithInterfaces;
    // A static local, so the type is built once and outlives the scenes of both tests that
    // register it.
    static PluginType<TestImage>& type() {
        static PluginType<TestImage> type("TestImage", 9302, {BitmapInterface::ID});
        return type;
    }
    // The texture has to use the calls that also take the uv of the hit; reaching one of these two
    // older ones fails the test.
    void getColor(AColor&, const float*, int) override { FAIL(); }
    void getFilteredColor(AColor&, const float*, const float*, int) override { FAIL(); }
    void getColorBounds(AColor& min, AColor& max) override {
        min = {};
        max = {1, 1, 1, 1};
    }
    int needsSecondUV() override { return 1; }
    // Notes the footprint and leaves the colour to getColorAt, so filtered and unfiltered lookups
    // answer alike.
    void getFilteredColorAt(AColor& out, const float* uv, const float* duv, const float* hitUV, int asked,
                            KeloContext& ctx, int& known) override {
        footprint = {duv[0], duv[1], 0};
        getColorAt(out, uv, hitUV, asked, ctx, known);
    }
    void getColorAt(AColor& out, const float* uv, const float* hitUV, int asked, KeloContext&,
                    int& known) override {
        // Red and green hold the uv of the lookup and blue the u of the hit itself, which makes a
        // mix-up of the two visible in the colour.
        out = {uv[0], uv[1], hitUV[0], 1};
        tile = asked;
        known = valid;
    }
    Vector footprint;
    // tile starts at -1 so that a lookup that never came differs from a real mode; valid is what
    // the image reports back through known.
    int tile = -1, valid = 1;
};

TEST(Bitmap, AsksItsImage) {
    const std::string bitmap = mapped + R"(, "bitmap": {"plugin": "/image"})";
    TextureScene scene(uvwgen + item("TestImage", "/image") + "," + item("TexBitmap", "/texture", bitmap) +
                           "," + item("TexBitmap", "/empty", mapped + R"(, "tile": 3)"),
                       {&TestImage::type()});
    // A bitmap texture without an image is reported while the scene is set up, and lookups in it
    // give zero in all four channels instead of failing.
    EXPECT_THAT(scene.render.progress.text, HasSubstr("[TexBitmap] No bitmap buffer specified.\n"));
    auto& image = static_cast<TestImage&>(*scene.render.find("/image"));
    expectNear(scene.colorAt("/empty", {0.5f, 0.5f, 0}), {});

    expectNear(scene.colorAt("/texture", {0.3f, 0.4f, 0}), {0.3f, 0.4f, 0.3f, 1});
    EXPECT_EQ(image.tile, 1);
    // The lookup moves by the offset, 0.3 + 0.5 = 0.8, while the uv of the hit stays at 0.3. The
    // check after it makes sure that the texture leaves the hit point of the context as it found
    // it.
    scene.ctx->hitPoint = {0.5, 0, 0}; // somebody looks around the hit
    expectNear(scene.colorAt("/texture", {0.3f, 0.4f, 0}), {0.8f, 0.4f, 0.3f, 1});
    EXPECT_EQ(scene.ctx->hitPoint, TracePoint(0.5, 0, 0));
    // When the image reports that it has nothing at this place, the texture gives its grey for
    // points outside the map, not the colour written to out.
    image.valid = 0;
    expectNear(scene.colorAt("/texture", {0.3f, 0.4f, 0}), {0.5f, 0.5f, 0.5f, 1});
}

TEST(Bitmap, ScalesTheFootprintOfDiffuseRays) {
    TextureScene scene(uvwgen + item("TestImage", "/image") + "," +
                           item("TexBitmap", "/texture", mapped + R"(, "bitmap": {"plugin": "/image"})"),
                       {&TestImage::type()});
    auto& image = static_cast<TestImage&>(*scene.render.find("/image"));
    // A reference into the sequence data, so assigning to it in the loop changes the setting of
    // the running scene.
    auto& multiplier =
        queryInterface<SequenceDataGITexFiltering>(&scene.render.sequence)->gi_texFilteringMultiplier;
    // With no ray flags the multiplier is ignored, which is why 0 still expects a factor of 1. GI
    // and glossy rays are scaled by it, down to an empty footprint for 0.
    struct Case {
        uint32_t flags;
        float multiplier, expected;
    } cases[] = {{0, 0, 1}, {rayGI, 1, 1}, {rayGI, 0, 0}, {rayGlossy, 3, 3}};
    for (const Case& c : cases) {
        multiplier = c.multiplier;
        // Run again after each change of the multiplier and before the lookup, so that the texture
        // can take up the new setting at the start of a frame.
        scene.render.find("/texture")->frameBegin(&scene.render.renderer);
        scene.ctx->rayFlags = c.flags;
        scene.colorAt("/texture", {}, {0.5f, 0.25f, 0});
        expectNear(image.footprint, Vector(0.5f, 0.25f, 0) * c.expected);
    }
}

// Keeps source and data next to the result, as writeSource fills them by reference. The
// constructor takes the mode before the variable, the reverse of writeSource.
struct Description {
    Description(TextureScene& scene, const char* name, const char* output, const char* mode,
                const char* variable = "") {
        written = scene.get<RTTexInterface>(name).writeSource(output, variable, mode, source, data);
        // getText may give null when nothing was written; text then stays empty and can still be
        // compared.
        if (source.getText()) text = source.getText();
    }
    ShaderSource source;
    OCLData data;
    std::string text;
    int written;
};

TEST(GPUTexture, DescribesMaterials) {
    const std::string map =
        "uvw_transform 1.000000,0.000000,0.000000,0.000000,1.000000,0.000000,0.000000,0.000000,"
        "1.000000,0.000000,0.000000,0.000000\nwrap 0,2,0\ncrop 1,0,0\nmap_channel 4\n";
    TextureScene scene(
        item("UVWGenChannel", "/uvw", R"("uvw_channel": 4, "crop_u": 1, "wrap_v": 2)") + "," +
            item("TexChecker", "/checker", mapped) + "," +
            item(
                "TexChecker", "/both",
                mapped +
                    R"(, "white_color": {"plugin": "/checker"}, "black_color": [0.5,0,0,1], "invert": 1, "invert_alpha": 0, "alpha_mult": {"plugin": "/checker", "output": "out_alpha"})") +
            "," + item("BitmapBuffer", "/buffer", R"("file": "/no/such/image.png", "color_space": 2)") + "," +
            item("TexBitmap", "/bitmap", mapped + R"(, "bitmap": {"plugin": "/buffer"})") + "," +
            item("TexBitmap", "/empty", mapped) + "," + item("Place", "/place", mapped),
        {&Place::type()});
    // Shared by the cases below, because a checker plugged into another texture appears there with
    // its complete text, in the slot where a plain colour would stand.
    const std::string checker =
        "color 1.0 1.0 1.0\nsubtex\ncolor 0.0 0.0 0.0 0.0\nsubtex\nbitmap -993\n" + map + "invert_alpha\n";
    // The return value and the text are independent: a checker writes a full description and still
    // returns 0, while the bitmap without an image writes nothing and returns 1. Mode names are
    // case sensitive, as the lower-case request shows. In "/both" the white slot and alpha_mult
    // each hold the nested checker, and invert adds the closing invert_color.
    struct Case {
        const char *name, *output, *mode;
        std::string text;
        int written;
    } cases[] = {
        {"/uvw", "color", "MaterialDescriptor", map, 1},
        {"/checker", "color", "MaterialDescriptor", checker, 0},
        {"/checker", "float", "MaterialDescriptor", "", 0},
        {"/checker", "", "ParamList", "white_color\nblack_color\nuvwgen\n", 1},
        {"/both", "color", "MaterialDescriptor",
         checker + "subtex\ncolor 0.500000 0.000000 0.000000\nsubtex\nbitmap -993\n" + map + "subtex\n" +
             checker + "subtex\nbitmap -974\nsubtex\nbitmap -982\ninvert_color\n",
         0},
        {"/bitmap", "color", "MaterialDescriptor", map + "bitmap 0\ninvert_alpha\n", 1},
        {"/bitmap", "", "ParamList", "uvwgen\n", 1},
        {"/bitmap", "", "ParamList_SubtexPairs", "out_intensity 1\n", 1},
        {"/bitmap", "color", "materialdescriptor", "", 0},
        {"/empty", "color", "MaterialDescriptor", "", 1},
        {"/place", "color", "MaterialDescriptor", map + "bitmap 0\ninvert_alpha\n", 1},
        {"/place", "out_alpha", "MaterialDescriptor", "", 0},
        {"/place", "", "ParamList", "", 0},
    };
    for (const Case& c : cases) {
        const Description found(scene, c.name, c.output, c.mode);
        EXPECT_EQ(found.text, c.text) << c.name << " " << c.output << " " << c.mode;
        EXPECT_EQ(found.written, c.written) << c.name << " " << c.output << " " << c.mode;
    }

    // An output such as out_alpha belongs to a plugin of its own, which has to be asked for the
    // texture interface separately from the checker.
    auto* alpha = queryInterface<RTTexInterface>(static_cast<KeloPlugin*>(scene.render.find("/checker"))
                                                     ->paramList.getOutput("out_alpha")
                                                     ->getPlugin());
    ASSERT_TRUE(alpha);
    ShaderSource source;
    OCLData data;
    alpha->writeSource("color", "", "MaterialDescriptor", source, data);
    // The output repeats the text of its owner and adds one more layer, the same piece that
    // "/both" contains for its alpha_mult.
    EXPECT_EQ(source.getText(), checker + "subtex\nbitmap -974\n");
}

TEST(GPUTexture, BakesPatterns) {
    TextureScene scene(uvwgen + item("Place", "/place", mapped), {&Place::type()});
    // Handing the table to OCLData lets the baked image be inspected after the call.
    OCLBitmapTable images;
    OCLData data(&images);
    ShaderSource source;
    scene.get<RTTexInterface>("/place").writeSource("color", "", "MaterialDescriptor", source, data);
    ASSERT_EQ(images.count(), 1);
    const OCLBitmap& image = images[0];
    // Has to hold before the pixels are read, since the indices below are computed with rows of
    // 512.
    ASSERT_EQ(image.bufferWidth, 512);
    EXPECT_EQ(image.buffer[0], 0xFF00FF00);               // u 0, v 1
    EXPECT_EQ(image.buffer[511 * 512 + 511], 0xFFFF0000); // u 1, v 0
    // Pixels are packed as alpha, red, green, blue from the high byte down, and row 0 is the top
    // of the map. A quarter across and half way down, red is 0x40 = 64, about 255 / 4, and green
    // is 0x7F = 127, about 255 / 2.
    EXPECT_EQ(image.buffer[256 * 512 + 128], 0xFF407F00);
}

TEST(GPUTexture, DecodesImagesAsTheRenderDoes) {
    // With color_space 0 the gamma parameter has no effect: 1.8 is given and 1 comes out. The last
    // gamma is 1 / 2.2. The file does not exist, yet an entry for the image is still made.
    struct Case {
        const char* params;
        float gamma;
        int flags;
    } cases[] = {{"", 1, 1},
                 {R"(, "gamma": 1.8)", 1.8f, 1},
                 {R"(, "gamma": 1.8, "color_space": 0)", 1, 0},
                 {R"(, "color_space": 2, "maya_compatible": 1)", 0.45454544f, 6}};
    for (const Case& c : cases) {
        TextureScene scene(
            item("BitmapBuffer", "/buffer", std::string(R"("file": "/no/such/image.png")") + c.params) + "," +
            item("TexBitmap", "/bitmap", R"("bitmap": {"plugin": "/buffer"})"));
        OCLBitmapTable images;
        OCLData data(&images);
        ShaderSource source;
        scene.get<RTTexInterface>("/bitmap").writeSource("color", "", "MaterialDescriptor", source, data);
        ASSERT_EQ(images.count(), 1);
        EXPECT_FLOAT_EQ(images[0].gamma, c.gamma) << c.params;
        EXPECT_EQ(images[0].colorTransform, c.flags) << c.params;
    }
}

// Whatever is asked, the text around it still compiles.
TEST(GPUTexture, WritesWholeStatements) {
    TextureScene scene(
        uvwgen + item("BitmapBuffer", "/buffer", R"("file": "/no/such/image.png")") + "," +
        item("TexBitmap", "/bitmap", mapped + R"(, "bitmap": {"plugin": "/buffer"})") + "," +
        item("TexChecker", "/plain", mapped) + "," +
        item("TexChecker", "/checker",
             mapped + R"(, "white_color": {"plugin": "/bitmap"}, "black_color": {"plugin": "/bitmap"})"));
    // An empty assigned means that the request must be refused. hitAndMatrixUVW needs two variable
    // names separated by a comma, so "uv" and "uv," are both turned down. A checker of two plain
    // colours offers no bumpVector, one with textures in its slots does.
    struct Case {
        const char *name, *output, *variable, *assigned;
    } cases[] = {
        {"/uvw", "hitUVW", "uv", "uv = matPostMultVec43( &ttm"},
        {"/uvw", "hitAndMatrixUVW", "uv,m", "&ttm, &m )"},
        {"/uvw", "hitAndMatrixUVW", "uv", ""},
        {"/uvw", "hitAndMatrixUVW", "uv,", ""},
        {"/uvw", "uvwMat", "m", "&ttm_local, &m )"},
        {"/uvw", "uvwTransform", "t", "t = ttm_local;"},
        {"/uvw", "other", "t", ""},
        {"/bitmap", "color", "c", "c = read_imagef( "},
        {"/bitmap", "bumpVector", "b", "b = bumpVec"},
        {"/plain", "bumpVector", "b", ""},
        {"/checker", "color", "c", "c = whiteCol*f"},
        {"/checker", "colorForBump", "c", "c = whiteCol*f"},
        {"/checker", "bumpVector", "b", "b = matPostMultVec43MtxOnly"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(std::string(c.name) + " " + c.output);
        const Description found(scene, c.name, c.output, "OCL", c.variable);
        EXPECT_EQ(found.written, *c.assigned != 0);
        EXPECT_EQ(found.text.empty(), !*c.assigned);
        // An empty string is found in any text, so for refused requests the two checks above do
        // the work.
        EXPECT_THAT(found.text, HasSubstr(c.assigned));
        for (const char* pair : {"{}", "()", "[]"})
            EXPECT_EQ(std::ranges::count(found.text, pair[0]), std::ranges::count(found.text, pair[1]))
                << pair;
        // A dollar sign left in the text would be a placeholder that was not replaced.
        EXPECT_EQ(found.text.find('$'), std::string::npos);
    }
}

// From the camera through node, mesh, mapping channel and texture to the pixels.
TEST(Textures, LieOnMeshes) {
    // The camera is 100 above the mesh with a field of view of 90 degrees, so it sees 100 to each
    // side of x 50, from -50 to 150. The mesh maps 100 units to one tile, which makes that u -0.5
    // to 1.5, and the same for v. The material only glows with the checker, so no light is needed.
    SceneRenderWith<KeloRTPluginRenderer> render(
        {"UVWGenChannel", "TexChecker", "RenderView", "OrlithNode", "GeomStaticMesh", "MtlSingleBRDF",
         "BRDFKeloMtl"},
        uvwgen + item("TexChecker", "/checker", mapped) + "," +
            item("BRDFKeloMtl", "/brdf",
                 R"("diffuse": [0,0,0,1], "self_illumination": {"plugin": "/checker"})") +
            "," + item("MtlSingleBRDF", "/mtl", R"("brdf": {"plugin": "/brdf"})") + "," +
            item("GeomStaticMesh", "/mesh", R"("vertices": [-200,-200,0, 200,-200,0, 200,200,0, -200,200,0],
                 "faces": [0,1,2, 0,2,3], "map_channels": [{"channel": 1, "faces": [0,1,2, 0,2,3],
                 "vertices": [-2,-2,0, 2,-2,0, 2,2,0, -2,2,0]}])") +
            "," +
            item("OrlithNode", "/node",
                 R"("geometry": {"plugin": "/mesh"}, "material": {"plugin": "/mtl"})") +
            "," + item("CameraDefault", "/camera") + "," +
            item("RenderView", "/view", R"("fov": 1.5707964, "transform":
                 {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [50,50,100]})"));
    render.setup = [](KeloSequenceData& s) {
        s.imageSampler.type = 0;
        s.imageSampler.fixed_subdivs = 1;
    };
    // One character per pixel; a question mark stands for a pixel that mixes both colours and
    // makes the comparison fail.
    std::string rows;
    for (const Color& color : render.renderColors())
        rows += color.intensity() > 0.999f ? 'W' : color.intensity() < 0.001f ? '.' : '?';
    // Eight pixels span two tiles, so a square is two pixels wide and no pixel crosses a border.
    // The top rows lie at v 1 to 1.5, a white half, so they turn white where u is in its lower
    // half too: after the two pixels from -0.5 to 0.
    const std::string odd = "..WW..WW", even = "WW..WW..";
    EXPECT_EQ(rows, odd + odd + even + even + odd + odd + even + even) << render.progress.text;
}

} // namespace
