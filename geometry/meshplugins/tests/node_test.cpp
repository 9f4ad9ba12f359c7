/*
 * Checks what an OrlithNode does with the geometry and material it is given. The first test leaves
 * out or mixes up its parts and looks for the message. The second gives it a material that wants
 * displacement: the node must then create a GeomDisplacedMesh around its geometry, hand it the
 * material's settings and render through it. RichMaterial and Displaced play the two partners, and
 * static counters in Displaced tell the test what happened to a plug-in that it never gets a
 * pointer to.
 */
#include "geometry/meshplugins/tests/mesh_scene.h"

#include "plugins/common/material_interfaces.h"

#include <kelo/volume.h>

using namespace KUtils;
using testing::HasSubstr;

namespace {

// A plug-in of the wrong kind counts as none: a material given as geometry brings the same
// complaint as a missing one would. The last node is complete but hidden, so it is not hit and
// must not complain either. The ray would meet the square at (1.5, 0.5) if the node showed it.
TEST(OrlithNode, TellsWhatItLacks) {
    struct Case {
        const char* params;
        const char* message;
    };
    const Case cases[] = {
        {R"("geometry": {"plugin": "formula"}, "material": {"plugin": "formula"})",
         "No geometry source specified for node \"odd\""},
        {R"("geometry": {"plugin": "square"}, "material": {"plugin": "square"})",
         "No material or BSDF specified for node \"odd\""},
        {R"("geometry": {"plugin": "square"})", "No material or BSDF specified for node \"odd\""},
        {R"("geometry": {"plugin": "square"}, "material": {"plugin": "formula"}, "visible": false)", ""},
    };
    for (const Case& test : cases) {
        MeshScene scene(square + R"(,{"type": "OrlithNode", "name": "odd", "params": {)" + test.params +
                        "}}");
        scene.begin();
        EXPECT_FALSE(scene.trace({1.5f, 0.5f, 1}, {0, 0, -1})) << test.params;
        // Both messages of the table contain "specified", so the absence of that one word rules
        // out either of them.
        if (*test.message)
            EXPECT_NE(scene.progress.text.find(test.message), std::string::npos) << scene.progress.text;
        else
            EXPECT_EQ(scene.progress.text.find("specified"), std::string::npos) << scene.progress.text;
    }
}

// A material that asks for displacement and brings a volume.
struct RichMaterial
    : WithInterfaces<FormulaMaterial, OrlDisplacementProviderInterface, OrlVolumeProviderInterface> {
    using WithInterfaces::WithInterfaces;
    int hasDisplacement() override { return 1; }
    void getDisplacementSettings(OrlDisplacementSettings* settings) override {
        // Both values differ from the 0 that Displaced has as its default, so finding them there
        // proves that the node has passed them on.
        settings->mult = 0.5f;
        settings->maxSubdivs = 7;
    }
    int hasVolumes() override { return 1; }
    // The volume is a member and lives as long as the material; the test recognises it by its
    // address.
    PluginBase* getProvidedVolume() override { return &volume; }

    struct Volume : WithInterfaces<PluginBase, VolumetricInterface> {
    } volume;
};

// Stands in for the displaced mesh: passes its mesh on, with what the node has told it.
struct Displaced : WithInterfaces<KeloStaticGeomSource> {
    using WithInterfaces::WithInterfaces;
    void renderBegin(KeloRenderer*) override { begun++; }
    void renderEnd(KeloRenderer*) override { ended++; }
    // The parameters are read at this moment, so the node must have set them before it asks for an
    // instance. The instance itself comes from the wrapped mesh, with all arguments unchanged.
    KeloStaticGeometry* createInstance(MaterialInterface* material, BSDFInterface* bsdf, int renderID,
                                       VolumetricInterface* volume, Table<LightInterface*>* lights,
                                       const TraceTransform& base, int objectID, const char* attributes,
                                       int visible) override {
        amount = paramList.getParam("displacement_amount")->getFloat(0, 0);
        subdivs = paramList.getParam("max_subdivs")->getInt(0, 0);
        return source()->createInstance(material, bsdf, renderID, volume, lights, base, objectID, attributes,
                                        visible);
    }
    // Goes to the mesh that made the instance, as this class keeps none of its own.
    void deleteInstance(KeloStaticGeometry* instance) override { source()->deleteInstance(instance); }
    // Looks up the "mesh" parameter at every call, so there is no pointer to go stale between
    // frames.
    StaticGeomSourceInterface* source() {
        return queryInterface<StaticGeomSourceInterface>(paramList.getParam("mesh")->getObject(0, 0));
    }
    // Static, because the node creates the plug-in by itself. The values outlive a scene, so a
    // test that counts from zero has to reset them.
    static inline int begun, ended, subdivs;
    static inline float amount;
};

// Goes through three scenes: a mesh that can be displaced, a plane that can't, and a mesh without
// the displacing plug-in. The material's volume must reach the hit in all of them.
TEST(OrlithNode, PutsADisplacedMeshAroundItsGeometry) {
    static PluginType<RichMaterial> material("RichMaterial", 9003, {});
    // Displaced reads mesh, displacement_amount and max_subdivs; the other parameters are declared
    // without being read here. Being static, the types outlast the scenes that register them.
    static PluginType<Displaced> displaced("GeomDisplacedMesh", 9004, {}, [](KeloParameterListDesc& params) {
        params.addParamPlugin("mesh", 0);
        for (const char* name : {"displacement_amount", "displacement_shift", "edge_length", "water_level"})
            params.addParamFloat(name, 0);
        for (const char* name : {"use_globals", "view_dep", "max_subdivs", "keep_continuity"})
            params.addParamInt(name, 0);
    });
    const std::string instances =
        square + R"(, {"type": "RichMaterial", "name": "rich"}, {"type": "OrlithNode",
        "name": "node", "params": {"geometry": {"plugin": "square"}, "material": {"plugin": "rich"}}})";
    auto checkVolume = [](MeshScene& scene) {
        EXPECT_TRUE(scene.trace({1.5f, 0.5f, 1}, {0, 0, -1}, [&](KeloContext& ctx) {
            EXPECT_EQ(ctx.volume, &static_cast<RichMaterial*>(scene.find<MaterialInterface>("rich"))->volume);
        }));
    };
    {
        MeshScene scene(instances, {&material, &displaced});
        // Each round is a sequence of its own, as end closes it, so the second shows that the
        // displaced mesh can be made again. Both render frame 0.
        for (int frame = 1; frame <= 2; frame++) {
            scene.begin();
            checkVolume(scene);
            EXPECT_EQ(Displaced::amount, 0.5f);
            EXPECT_EQ(Displaced::subdivs, 7);
            scene.end();
            // Once the sequence is over, nothing may be left in the manager under the instance id
            // -1.
            EXPECT_FALSE(scene.plugins->getPlugin(InstanceID(-1)));
        }
        // One begin and one end for each of the two rounds is the least; more calls do no harm.
        EXPECT_GE(Displaced::begun, 2);
        EXPECT_GE(Displaced::ended, 2);
        EXPECT_EQ(scene.progress.text.find("failed"), std::string::npos);
    }
    {
        // An endless plane has no triangles to displace.
        MeshScene scene(R"({"type": "GeomPlane", "name": "plane"}, {"type": "RichMaterial", "name": "rich"},
            {"type": "OrlithNode", "name": "ground",
             "params": {"geometry": {"plugin": "plane"}, "material": {"plugin": "rich"}}})",
                        {&material, &displaced}, {"GeomPlane"});
        // The scene before has raised the counter. It must stay at 0 here although the type is
        // registered, which shows that the node has turned the plane down by itself.
        Displaced::begun = 0;
        scene.begin();
        checkVolume(scene);
        EXPECT_EQ(Displaced::begun, 0);
        EXPECT_THAT(scene.progress.text, HasSubstr("node \"ground\" is no mesh"));
    }
    // Without such a plug-in the node shows its own geometry.
    MeshScene scene(instances, {&material});
    // Displaced is not among this scene's types, so the node asks for a type that nobody provides.
    scene.begin();
    checkVolume(scene);
    EXPECT_THAT(scene.progress.text, HasSubstr("[OrlithSceneNode - failed to create displaced mesh"));
}

} // namespace
