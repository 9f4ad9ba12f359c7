/*
 * Checks the diffuse BRDF plugins by what a ray sees of a floor and by the source text they write
 * for the graphics card. Every test builds its own MaterialScene, fills it before begin(), and
 * only then traces rays, shades by hand inside a trace callback or asks for text.
 */
#include "plugins/materials/tests/material_scene.h"

#include <kelo/gpu_source.h>

using namespace KUtils;

namespace {

const Vector down(0, 0, -1);

TEST(Diffuse, AnswersLightAndEnvironment) {
    const struct {
        std::initializer_list<ParamValue> params;
        // Transparency 0.25 shows the split: the light finds 0.75 of a white surface before a
        // black background, while among white walls the missing 0.25 comes through from behind and
        // the sum is 1 again. Colours and transparencies above 1 count as 1.
        float lit, furnace; // at normal incidence, and among white walls
    } cases[] = {
        {{}, 1, 1},
        {{{"color", Color(0.5f)}}, 0.5f, 0.5f},
        {{{"color", Color(3)}}, 1, 1},
        {{{"transparency", Color(0.25f)}}, 0.75f, 1},
        {{{"transparency", Color(2)}}, 0, 1},
        {{{"roughness", 1.0f}}, 1 - 0.5f / 1.33f, 1},
    };
    for (const auto& c : cases)
        for (const char* type : {"BRDFDiffuse", "BRDFDiffuse_forSSS"})
            for (float side : {1.0f, -1.0f}) {
                SCOPED_TRACE(testing::Message() << &c - cases << " " << type << " " << side);
                MaterialScene scene;
                Floor floor;
                floor.material = scene.makeMaterial(type, c.params);
                scene.add(floor);
                PointLight& light = scene.TestRenderWith::add<PointLight>(pointLight);
                light.position = {0, 0, 2 * side};
                scene.begin();
                // Seen and lit from below, only BRDFDiffuse may answer; the other type must stay
                // black there, whatever its parameters.
                const bool lit = side > 0 || !std::strcmp(type, "BRDFDiffuse");
                expectNear(scene.trace({0, 0, side}, down * side), Color(lit ? c.lit : 0), 1e-4f);
                light.enabled = 0;
                scene.sequence.gi.on = 1;
                scene.setEnvironment(Color::white());
                if (side > 0) expectNear(scene.trace({0, 0, side}, down * side), Color(c.furnace), 1e-4f);
            }
}

TEST(Diffuse, TransparencyComesFromColourTexturesAndEndsOnDiffuseRays) {
    MaterialScene scene;
    // The leaf is never added to the scene; it is shaded by hand at the point where the ray meets
    // the floor.
    Floor floor, leaf;
    floor.material = scene.makeMaterial("BRDFDiffuse", {{"transparency", Color(0.2f)}});
    leaf.material = scene.makeMaterial(
        "BRDFDiffuse", {{"color_tex", AColor(1, 0, 0, 0.25f)}, {"use_color_tex_alpha_as_transparency", 1}});
    scene.add(floor);
    scene.begin();
    scene.trace({0, 0, 1}, down, [&](KeloContext& ctx) {
        leaf.material->shade(ctx);
        expectNear(ctx.result.transparency, Color(0.75f), 0);
        for (RayType rayType : {rayTypeNormal, rayTypeDiffusePath}) {
            ctx.rayType = rayType;
            floor.material->shade(ctx);
            // The normal ray type is zero, so it expects 0.2 and the diffuse path expects 0.
            expectNear(ctx.result.transparency, Color(rayType ? 0 : 0.2f), 0);
        }
    });
}

TEST(Diffuse, DescribesItselfToTheGraphicsCard) {
    MaterialScene scene;
    KeloPlugin& brdf = scene.make("BRDFDiffuse", {{"color", Color(0.25f)}});
    brdf.setName("wall/\"1\" of\nmany\\");
    scene.plugins->setPluginInstanceID(&brdf, 0xFFFFFFF0); // a sign would end the name
    MaterialInterface* material = scene.makeMaterial(brdf);
    scene.begin();
    auto* description = queryInterface<RTMtlInterface>(material->getPlugin());
    OCLData data;
    // A fresh source for each call keeps the texts apart; a return of zero becomes an empty
    // string.
    auto write = [&](const char* function, const char* mode) {
        ShaderSource source;
        const int written = description->writeSource(function, "result", mode, source, data);
        return written ? std::string(source.getText()) : "";
    };
    EXPECT_THAT(write("color", "MaterialDescriptor"),
                testing::StartsWith("double_sided 1\ndiffuse\ncolor 0.250000 0.250000 0.250000\nreference "
                                    "wall/\"1\" of_many\\ color\n"));
    // In a line comment a backslash at the end would join the next line to it, so here it turns
    // into an underscore as well, unlike in the descriptor above.
    const std::string text = write("initBRDF", "OCL");
    EXPECT_THAT(text, testing::HasSubstr("// Initialize BRDF for plugin wall/\"1\" of_many_\n"));
    EXPECT_THAT(text, testing::HasSubstr("float4 diffuseColor__wall___4294967280=(float4)"));
    EXPECT_THAT(text, testing::HasSubstr("int backSide_4294967280=backSide;"));
    EXPECT_THAT(write("evalBRDF", "OCL"), testing::HasSubstr("  result=diffuseColor__wall___4294967280*k"));
    EXPECT_THAT(write("traceForward", "OCL"), testing::Not(testing::HasSubstr("$")));
    EXPECT_EQ(write("something", "OCL"), "");
}

} // namespace
