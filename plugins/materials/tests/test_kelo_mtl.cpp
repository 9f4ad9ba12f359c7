#include "material_scene.h"

using namespace KUtils;

namespace {

const Vector down(0, 0, -1);
const Color white = Color::white(), black;

struct Floor : MaterialSurface {
    Floor() : MaterialSurface({-10, -10, 0}, {20, 0, 0}, {0, 20, 0}) {}
};

TEST(KeloMtl, FresnelTakesFromTheDiffuseLayer) {
    MaterialScene scene;
    PointLight& light = scene.TestRenderWith::add<PointLight>(pointLight);
    light.position = {std::sqrt(3.0f), 0, 1}; // 60 degrees off, so that its colour is 1
    Floor opaque, half;
    opaque.material = scene.makeMaterial("BRDFKeloMtl", {{"reflect", white}, {"fresnel", 1}});
    half.material =
        scene.makeMaterial("BRDFKeloMtl", {{"reflect", white}, {"fresnel", 1}, {"opacity", 0.5f}});
    scene.add(opaque);
    scene.begin();
    for (int frame = 0; frame < 2; frame++, scene.restart()) {
        expectNear(scene.trace({0, 0, 1}, down), Color(0.23669f), 1e-5f);
        scene.trace({0, 0, 1}, down, [&](KeloContext& ctx) {
            ctx.result.clear();
            half.material->shade(ctx);
            expectNear(ctx.result.color, Color(0.12167f), 1e-5f);
            expectNear(ctx.result.transparency, Color(0.5f), 0);
        });
    }
}

// Nothing grows brighter among white walls, and only what is said to be lost is lost.
TEST(KeloMtl, KeepsTheLightOfAWhiteRoom) {
    const struct {
        const char* what;
        std::initializer_list<ParamValue> params;
        float expected, tolerance;
    } cases[] = {
        {"matt", {{"diffuse", white}}, 1, 1e-4f},
        {"grey", {}, 0.5f, 1e-4f},
        {"rough", {{"diffuse", white}, {"roughness", 0.8f}}, 1, 1e-4f},
        {"mirror", {{"diffuse", white}, {"reflect", Color(0.6f)}}, 1, 1e-4f},
        {"lacquer", {{"diffuse", white}, {"reflect", white}, {"fresnel", 1}}, 1, 1e-4f},
        {"metal", {{"diffuse", black}, {"reflect", white}, {"reflect_glossiness", 0.7f}}, 1, 1e-4f},
        {"cutout", {{"diffuse", white}, {"opacity", 0.3f}}, 1, 1e-4f},
        {"glass", {{"refract", white}, {"reflect", white}, {"fresnel", 1}}, 1, 1e-4f},
        {"monochrome", {{"diffuse", white}, {"reflect", Color(1, 0, 0)}, {"option_energy_mode", 1}}, 1, 0.67f},
    };
    for (int type = 0; type < 4; type++)
        for (const auto& c : cases)
            for (const Vector& dir : {down, Vector(0.96f, 0, -0.28f)}) {
                SCOPED_TRACE(testing::Message() << c.what << ", model " << type << ", along " << dir.x);
                MaterialScene scene;
                Floor floor;
                KeloPlugin& brdf = scene.make("BRDFKeloMtl", c.params);
                scene.set(brdf, {"brdf_type", type});
                PluginBase* reference = &brdf;
                floor.material = queryInterface<MaterialInterface>(&scene.make("MtlSingleBRDF", {{"brdf", reference}}));
                scene.add(floor);
                scene.sequence.gi.on = 1;
                scene.setEnvironment(white);
                scene.begin();
                expectNear(scene.trace(-dir, dir, 4), Color(c.expected), c.tolerance);
            }
}

} // namespace
