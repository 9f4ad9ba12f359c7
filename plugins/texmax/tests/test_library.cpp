// The library as a whole, what looks at surfaces and objects, and the texts for the GPU.

#include "plugins/texmax/object_box.h"
#include "plugins/texmax/tests/texmax_scene.h"

#include <kelo/material.h>

#include <gmock/gmock.h>

using namespace KUtils;
using testing::HasSubstr;

namespace {

// Loads the plugin library into a test renderer and checks what it shows to its host: the list of
// types, a type that another library brings too, textures that depend on the surface or on the
// object's box, and the descriptors and OpenCL code written for the GPU. Most tests build a scene
// from parameter text, set fields of its context by hand and then query a plugin through one of
// its interfaces. The context keeps what was set from one query to the next, so the order of
// statements matters. The box cache is reached through the renderer, so materials share it until
// one of them ends the render.
TEST(TexMax, EnumeratesItsTypes) {
    SceneRender render({}, "");
    PluginLibDesc* library =
        render.plugins->loadLibrary(KELO_STAGE "/keloplugins/kelo_TexMax.so", nullptr, nullptr);
    ASSERT_TRUE(library);
    EXPECT_STREQ(library->getName(), "MaxTex");
    using Types = std::vector<std::pair<std::string, PluginID>>;
    // Collects name and ID in the order in which the library reports them, since the comparison
    // below depends on that order too.
    struct : EnumPluginDescCallback {
        int process(PluginDesc* desc) override {
            types.emplace_back(desc->getName(), desc->getPluginID());
            return 1;
        }
        Types types;
    } found;
    library->enumPluginDescs(&found);
    const Types expected = {{"TexCompMax", 2009040156},
                            {"TexMaxGamma", 2012112601},
                            {"TexColorToFloat", 2009042401},
                            {"TexFloatToColor", 2009041701},
                            {"TexRGBMultiplyMax", 2009032302},
                            {"TexRGBTintMax", 2009032301},
                            {"TexCombineColorLightMtl", 2009052002},
                            {"TexCombineColor", 2009031702},
                            {"TexCombineFloat", 2008113001},
                            {"TexBezierCurve", 2008040290},
                            {"TexNormalMapFlip", 2009021701},
                            {"TexOutput", 2007110401},
                            {"UVWGenObjectBBox", 2007110302},
                            {"MtlObjBBox", 2007110301},
                            {"TexGradient", 2007110202},
                            {"TexFalloff", 2007110201},
                            {"TexNoiseMax", 2007110104},
                            {"TexMaskMax", 2009031701},
                            {"TexMix", 2008210701},
                            {"TexMarbleMax", 2008190601},
                            {"TexSwirl", 2008140801},
                            {"TexTiles", 200809051},
                            {"TexSpeckle", 2007110103},
                            {"TexSmoke", 2007110102},
                            {"TexStucco", 2007110101},
                            {"TexSplat", 2007103001},
                            {"TexLayeredMax", 2008072702},
                            {"TexOstrelDistortion", 201112141},
                            {"TexOstrelNoise", 201112061},
                            {"TexOstrelTile", 201112011},
                            {"TexOstrelWood", 201110011},
                            {"TexOstrelGrad", 201108241},
                            {"TexGradRamp", 200806241},
                            {"ColorCorrect", 200905201},
                            {"ColorTextureToMono", 2009072801},
                            {"ColorCorrection", 200808011},
                            {"LightAmbientMax", 2010050801},
                            {"LightDirectMax", 2009032103},
                            {"LightSpotMax", 2009032102},
                            {"LightOmniMax", 2009032101}};
    // Vectors are equal only with the same length and order, so adding, dropping or moving a type
    // in the library means changing the list above in the same place.
    EXPECT_EQ(found.types, expected);
}

// Both libraries bring a type named TexFalloff. The scene loads one of them and the other is added
// by hand, in both orders. The second library must still load, and only report the clash in the
// progress text.
TEST(TexMax, LeavesTheFalloffToWhoeverCameFirst) {
    for (const bool first : {true, false}) {
        SceneRender render({first ? "TexMax" : "TexFalloff"}, "");
        const std::string second =
            KELO_STAGE "/keloplugins/kelo_" + std::string(first ? "TexFalloff.so" : "TexMax.so");
        EXPECT_TRUE(render.plugins->loadLibrary(second.c_str(), nullptr, &render.progress));
        EXPECT_THAT(render.progress.text, HasSubstr("Duplicate plugin IDs: TexFalloff and TexFalloff"));
        Plugin* falloff = render.plugins->newPlugin("TexFalloff", nullptr, 0);
        // The parameter angle_start tells the two apart, as the TexFalloff of TexMax lacks it. A
        // negative index is therefore expected just when TexMax was loaded first, which shows that
        // the later library does not replace the type.
        EXPECT_EQ(getKeloPlugin(falloff)->getDesc()->paramListDesc->findParam("angle_start") < 0, first);
        render.plugins->deletePlugin(falloff);
    }
}

TEST(TexMax, HasAFalloffOfItsOwn) {
    // The ray runs along -z, so the cosine is the size of the normal's z. Type 1 gives 1 - 0.8 =
    // 0.2. Type 2 is a Fresnel term: seen head-on, even from behind, it is 0.053254 = (0.6 /
    // 2.6)^2, which fits an index of 1.6, and at a grazing angle it is 1. An index of 1 reflects
    // nothing even there. With an index of 0.5 the sine 0.8 / 0.5 = 1.6 exceeds 1, which is total
    // reflection, hence 1.
    const struct {
        const char* params;
        Vector normal;
        float expected;
    } cases[] = {{"type: 1", {0.6f, 0, 0.8f}, 0.2f},
                 {"type: 2", {0, 0, -1}, 0.053254f},
                 {"type: 2", {1, 0, 0}, 1},
                 {"type: 2, fresnel_ior: 1", {1, 0, 0}, 0},
                 {"type: 2, fresnel_ior: 0.5", {0.8f, 0, 0.6f}, 1},
                 {"type: 5", {1, 0, 0}, 0}};
    for (const auto& c : cases) {
        TexMaxScene scene("TexFalloff", c.params);
        scene.ctx->rayDir = {0, 0, -1};
        scene.ctx->normal = c.normal;
        EXPECT_NEAR(scene.valueAt({}).color.r, c.expected, 1e-5f) << c.params;
    }
}

struct Boxed : WithInterfaces<KeloShadeData, SurfaceInfoInterface> {
    int getMaterialID(KeloContext&) override { return 0; }
    // The box is 4 wide, 4 high and has no depth, so mapping its z to the unit cube must cope with
    // a size of 0.
    StaticBox getBounds(KeloContext&) override { return {{-2, 0, 5}, {2, 4, 5}}; }
};

TEST(ObjectBox, IsMappedToTheUnitCube) {
    TexMaxScene scene(
        "TexGradRamp",
        "uvwgen: @mirrored, gradient_type: 4, positions: [0, 1], colors: [[0, 0, 0, 1], [1, 1, 1, 1]]",
        another("UVWGenObjectBBox", "/box", "") +
            another("UVWGenObjectBBox", "/mirrored",
                    "wrap_u: 2, uvw_transform: {matrix: [3, 0, 0, 0, 1, 0, 0, 0, 1], offset: [0, 0, 0]}"));
    Boxed box;
    scene.ctx->shadeData = &box;
    for (double x : {1.0, 5.0 / 3}) {
        scene.ctx->hitPoint = scene.ctx->refPoint = {x, 1, 5};
        expectNear(scene.valueAt({}), grey(0.25f));
    }

    scene.ctx->hitPoint = {0, 2, 5}; // as a texture may move it
    bool valid = false;
    // refPoint still holds {5/3, 1, 5} from the loop, which would give 0.9167 and 0.25. Getting
    // 0.5 and 0.5 shows that hitPoint is mapped: (0 + 2) / 4 and (2 - 0) / 4. The third coordinate
    // is 0 because the box is flat.
    expectNear(scene.get<UVWGenInterface>("/box").getUVW(scene.at({}), valid), {0.5f, 0.5f, 0});
    EXPECT_TRUE(valid);
}

// A material without a base must leave the cache empty, so it is tried first; once the boxed
// material has run, the same context would find an entry.
TEST(ObjectBox, IsToldByItsMaterial) {
    TextureScene scene(
        {"TexMax", "BRDFDiffuse", "MtlSingleBRDF"},
        item("MtlObjBBox", "/empty") + another("BRDFDiffuse", "/brdf", "") +
            another("MtlSingleBRDF", "/base", "brdf: @brdf") +
            another("MtlObjBBox", "/boxed", "base_mtl: @base, bbox_min: [1, 2, 3], bbox_max: [4, 5, 6]"));
    auto* cache = queryInterface<MtlObjBBoxCache>(&scene.render.renderer);
    ASSERT_TRUE(cache);
    KeloContext& ctx = scene.at({});
    ctx.slotIndex = 45;

    // With no base material there is nothing to sample: newBSDF returns null, and shade still has
    // to fill in a result, which is fully opaque.
    EXPECT_FALSE(scene.get<BSDFInterface>("/empty").newBSDF(ctx, 0));
    scene.get<MaterialInterface>("/empty").shade(ctx);
    EXPECT_EQ(ctx.result.alpha, Color::white());
    EXPECT_FALSE(cache->find(ctx));

    auto& boxed = scene.get<BSDFInterface>("/boxed");
    BSDFSampler* sampler = boxed.newBSDF(ctx, 0);
    ASSERT_TRUE(sampler);
    // The sampler goes back to the material that made it, with the same context. The cached box
    // outlives it, as the lookups that follow show.
    boxed.deleteBSDF(ctx, sampler);
    ASSERT_TRUE(cache->find(ctx));
    EXPECT_EQ(cache->find(ctx)->max, Vector(4, 5, 6));

    // One material ending the render takes the cache away from the renderer, although the other
    // one filled it. The pointer fetched at the start must not be used after this.
    scene.render.find("/empty")->renderEnd(&scene.render.renderer);
    EXPECT_FALSE(queryInterface<MtlObjBBoxCache>(&scene.render.renderer));
}

// Writes a uvw_transform line of exactly 12 numbers, filled up with zeros, so numbers({1}) is
// 1.000000 followed by eleven times 0.000000.
std::string numbers(std::vector<float> leading) {
    leading.resize(12);
    std::string line = "uvw_transform";
    // The loop variable has to be a reference, because the first number is recognised by its
    // address and gets a space instead of a comma in front.
    for (const float& x : leading) line += (&x == &leading[0] ? " " : ",") + std::to_string(x);
    return line + "\n";
}

TEST(TexMaxForGpu, WritesDescriptors) {
    // Inputs for the cases: a plain colour, an inverted mask without a texture of its own, and a
    // texture that writes no descriptor at all.
    const std::string others = another("ColorCorrection", "/in", "source_color: [0.25, 0.5, 1, 1]") +
                               another("TexMaskMax", "/mask", "mask: @in, invert_mask: true") +
                               another("TexRGBTintMax", "/mute", "");
    const std::string in = "color 0.25 0.5 1\n",
                      masked = "subtex\nbitmap -973\nalpha_from_intensity 1\nsubtex\nbitmap -998\n";
    // The texts are compared letter by letter, so number formats count as well: ColorCorrect
    // writes "gamma 2", TexMaxGamma the reciprocal "gamma 0.500000". An input that writes nothing
    // silences TexOutput, but as a mask it is replaced by black. TexCombineColorLightMtl keeps its
    // multiplier as a bitmap_mult of 2 behind a texture, and multiplies it into a plain colour, so
    // that red 1 becomes 2.
    const struct {
        const char *type, *params;
        std::string text;
    } cases[] = {
        {"TexOutput", "texmap: @mask, invert: true",
         "color 1.000000 1.000000 1.000000 1.000000\nsubtex\n" + in + "subtex\nbitmap -999\n" + numbers({1}) +
             masked + "subtex\nbitmap -1000\ninvert_color\ninvert_alpha\n"},
        {"TexOutput", "texmap: @mute", ""},
        {"TexMaskMax", "", "color 1.000000 1.000000 1.000000 1.000000\n"},
        {"TexMaskMax", "texture: @in, mask: @mute",
         in + "subtex\ncolor 0.000000 0.000000 0.000000 0.000000\n" + masked},
        {"TexMix", "color1: @in, mix_amount: 0.5, use_curve: 1",
         in + "subtex\ncolor 1.0 1.0 1.0\nsubtex\ncolor 0.500000 0.500000 0.500000\nsubtex\nbitmap -984\n" +
             numbers({0.3f, 0.7f}) + "invert_alpha\n"},
        {"ColorCorrection", "texture_map: @in, hue_tint: [0, 1, 0, 1], lightness_mode: 1, adv_use_blue: true",
         "color 0 0 0\n" + in + "subtex\nbitmap -985\n" +
             numbers({0, 0, 0, 120, 0, 1, 1, 1, 1, 0, 9, 0x3210}) + "subtex\n" +
             numbers({1, 1, 1, 1, 1, 1, 1, 1, 1})},
        {"ColorCorrect", "source_color: [0.5, 1, 0, 1], texture_map: @in, preprocess: true, pre_gamma: 2",
         "color 0.5 1 0\n" + in + "gamma 2\n"},
        {"TexMaxGamma", "input: @in, gamma: 2, color_space: 1",
         in + "gamma 0.500000\ncolor_space 1\ncolor_mult 1.000000\n"},
        {"TexFloatToColor", "input: 0.5", "float 0.500000\n"},
        {"TexNormalMapFlip", "texmap: @in", in},
        {"TexCombineFloat", "texture: @in, value: 2",
         in + "subtex\nbitmap -973\nfloat 2.000000\nbitmap_mult 1.000000\nblendColor\n"},
        {"TexCombineColor", "texture: @in, result_invert: true, result_multiplier: 2",
         in + "subtex\nbitmap -1000\ncolor_value 0.000000 0.000000 0.000000\nbitmap_mult "
              "1.000000\nblendColor\n"
              "subtex\nbitmap -1000\ninvert_color 1\nsubtex\ncolor 2.000000 2.000000 "
              "2.000000\nsubtex\nbitmap -998\n"},
        {"TexCombineColorLightMtl", "texture: @in, result_multiplier: 2",
         in + "subtex\ncolor 0.000000 0.000000 0.000000 1.000000\nbitmap_mult 2.000000\nbitmap "
              "-978\ncompatibility_with 1\n"},
        {"TexCombineColorLightMtl", "color: [1, 0, 0], result_multiplier: 2",
         "color 2.000000 0.000000 0.000000 1.000000\n"},
        {"TexGradient", "", ""}};
    for (const auto& c : cases) {
        TexMaxScene scene(c.type, c.params, others);
        // A fresh source for each case, so that no text is left over from the one before.
        ShaderSource source;
        OCLData data;
        const int answer =
            scene.get<RTTexInterface>("/t").writeSource("color", "", "MaterialDescriptor", source, data);
        // getText may return null when nothing was written, which counts as an empty text here.
        EXPECT_EQ(source.getText() ? source.getText() : "", c.text) << c.type << " " << c.params;
        // The answer must be 1 if a text was written and 0 if not, so that a caller can tell a
        // missing descriptor from a written one.
        EXPECT_EQ(answer, !c.text.empty()) << c.type << " " << c.params;
    }
}

TEST(TexMaxForGpu, SharesNoiseTablesAndFunctions) {
    TexMaxScene scene("TexGradient",
                      "uvwgen: @uvw, color1: @noise, color3: @combined, noise_amount: 1, noise_size: 4",
                      another("TexNoiseMax", "/noise", "uvwgen: @uvw, type: 2, low: -0.5") +
                          another("TexCombineColor", "/combined", "texture: @noise, texture_multiplier: -1"));
    ShaderSource source;
    OCLData data;
    // Takes offset 0, so that the tables start at 1 and a wrong assumption of 0 would show.
    data.addFloat(0);
    // The noise is reached twice in each round, directly and through the combined colour, and
    // there are two rounds. Functions and tables must still be added once.
    for (int i = 0; i < 2; i++)
        EXPECT_TRUE(scene.get<RTTexInterface>("/t").writeSource("color", "result", "OCL", source, data));

    EXPECT_EQ(source.getNumFunctions(), 4);
    // One float from above, then 256 and 768 for the tables. The second table thus starts at 1 +
    // 256 = 257, and the generated call checked below passes the offsets 1 and 257.
    EXPECT_EQ(data.getNumFloats(), 1 + 256 + 768);
    EXPECT_EQ(data.getFloats()[data.getFloatArrayOffset("noise_perm")], 160);
    EXPECT_STREQ(data.getIncludeFile(0), "noise.cl");
    const std::string functions = source.getFunctionsSource().c_str();
    EXPECT_THAT(functions, HasSubstr("float noiseSize = 5.000000;"));
    EXPECT_THAT(functions, HasSubstr("phase, mtlData, 1, 257))/f;"));
    // The negative low and texture_multiplier are there for this: a number such as -0.5 written
    // right behind a minus sign would give "--", which OpenCL C reads as a decrement.
    EXPECT_THAT(functions + source.getText(), testing::Not(testing::ContainsRegex("\\$|--")));
}

} // namespace
