#include "material_scene.h"

using namespace KUtils;

namespace {

const Vector down(0, 0, -1);

struct Floor : MaterialSurface {
    Floor() : MaterialSurface({-10, -10, 0}, {20, 0, 0}, {0, 20, 0}) {}
};

TEST(Diffuse, AnswersLightAndEnvironment) {
    const struct {
        std::initializer_list<ParamValue> params;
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
                const bool lit = side > 0 || !std::strcmp(type, "BRDFDiffuse");
                expectNear(scene.trace({0, 0, side}, down * side), Color(lit ? c.lit : 0), 1e-4f);
                light.enabled = 0;
                scene.sequence.gi.on = 1;
                scene.setEnvironment(Color::white());
                if (side > 0) expectNear(scene.trace({0, 0, side}, down * side), Color(c.furnace), 1e-4f);
            }
}

} // namespace
