// What smoothed and displaced instances tell without a ray, and to whom they give way.

#include "geometry/meshplugins/tests/displacement/displaced_scene.h"

#include <kelo/engine.h>
#include <kelo/raytree/ndtree.h>

namespace KUtils {
namespace {

// Checks what instances answer through their interfaces, mostly against a ray sent to the same
// place: inverse mapping, geometry samples, original points and small triangles, building inside
// another primitive, and the effect of the engine's kind. The tests set up a DisplacedScene, call
// begin() and then query the node or an instance taken from a hit. invert() returns nothing when
// the mapping has no answer, and checks that shadeData was then left null; spreadSamples() runs a
// sampler through its whole cycle.
std::optional<IntersectionData> invert(DisplacedScene& scene, const Vector& uvw, int channel = 0,
                                       float radius = 0) {
    IntersectionData found;
    if (scene.find<InvertMappingInterface>("node")->invertMapping(&uvw.x, channel, found, radius))
        return found;
    EXPECT_FALSE(found.shadeData);
    return {};
}
// value() throws when nothing was found, which fails the test at once.
Vector pointOf(const std::optional<IntersectionData>& found) {
    return Vector(TracePoint(found.value().point));
}

TEST(InverseMapping, KnowsHowTheMapWasSmoothed) {
    TestMesh unsmoothed = plane();
    unsmoothed.params = R"("smooth_uv": 0, )";
    // The expected x fits a smoothed square that reaches from 1/6 to 5/6. A map smoothed like the
    // vertices gives x = u = 0.25; one left unsmoothed runs evenly from border to border, so u =
    // 0.25 lies at 1/6 + 0.25 * 2/3 = 1/3. The last case shows that the mesh's smooth_uv of 0
    // counts even when preserve_map_borders is 0.
    const struct {
        TestMesh mesh;
        int borders;
        float x;
    } cases[] = {
        {plane(), 0, 0.25f}, {plane(), -1, 0.25f}, {plane(), 2, 1 / 3.0f}, {unsmoothed, 0, 1 / 3.0f}};
    for (const auto& [mesh, borders, x] : cases) {
        DisplacedScene scene(mesh, smoothed,
                             R"("static_subdiv": 1, "preserve_map_borders": )" + std::to_string(borders));
        scene.begin();
        // static_subdiv alone does not make the mapping available; forceStaticInsertion() before
        // the next begin() does.
        EXPECT_FALSE(invert(scene, {0.25f, 0.5f, 0}));
        scene.end();

        scene.find<StaticGeomSourceInterface>("shape")->forceStaticInsertion();
        scene.begin();
        expectNear(pointOf(invert(scene, {0.25f, 0.5f, 0})), {x, 0.5f, 0});
        // Channel 3 is channel 0 moved by 10, so u = 10.25 must lead to the same point.
        expectNear(pointOf(invert(scene, {10.25f, 0.5f, 0}, 3)), {x, 0.5f, 0});
        expectNear(scene.under(x, 0.5f).value().uvw, {0.25f, 0.5f, 0});
        EXPECT_FALSE(invert(scene, {0.25f, 0.5f, 0}, 7));
        EXPECT_FALSE(invert(scene, {1.1f, 0.5f, 0}));
        // The radius admits the nearest border, at x = 5/6. A smoothed map ends there at u = 5/6,
        // about 0.267 from 1.1 and so within 0.3; an unsmoothed one ends at u = 1, 0.1 away.
        EXPECT_NEAR(pointOf(invert(scene, {1.1f, 0.5f, 0}, 0, 0.3f)).x, 5 / 6.0f, 1e-4);
    }
}

// The first face has no area: the others must keep their numbers.
TestMesh planeAfterALine() {
    TestMesh mesh = plane();
    // The new face needs no uvs of its own, because those of plane() are by vertex. The faces with
    // area become 1 and 2.
    mesh.mesh.faces.insert(mesh.mesh.faces.begin(), {{0, 0, 1}});
    return mesh;
}

// The Hits test takes its parameters from kinds[1], so the order matters.
const std::pair<const char*, std::string> kinds[] = {
    {smoothed, textured + R"("displacement_amount": 0.1, "edge_length": 0.02)"},
    {displaced, textured + R"("displacement_amount": 0.1, "edge_length": 0.02)"},
    {displaced, textured + R"("displacement_amount": 0.1, "displace_2d": 1, "resolution": 64)"}};

TEST(InverseMapping, FindsWhatARayFinds) {
    for (const auto& [type, params] : kinds) {
        SCOPED_TRACE(type + params);
        // The matrix swaps x and y, which is a reflection, so normals turned over by mirroring
        // would show.
        DisplacedScene scene(planeAfterALine(), type, params, placedBy("0,1,0, 1,0,0, 0,0,1"));
        scene.find<StaticGeomSourceInterface>("shape")->forceStaticInsertion();
        scene.begin();
        // One uv on each side of the diagonal: 0.31 < 0.62 lies in face 2, and 0.73 > 0.42 in face
        // 1.
        for (const Vector& uv : {Vector(0.31f, 0.62f, 0), Vector(0.73f, 0.42f, 0)}) {
            const IntersectionData found = invert(scene, uv).value();
            const Hit hit = scene.under(float(found.point[0]), float(found.point[1])).value();
            expectNear(hit.uvw, uv);
            expectNear(hit.point, pointOf(found));
            expectNear(hit.normal, normalize0(Vector(found.smoothNormal)), 1e-3f);
            expectNear(hit.geomNormal, normalize0(Vector(found.geomNormal)), 1e-3f);
            EXPECT_EQ(found.faceIndex, uv.x > uv.y ? 1 : 2);

            // The face and barycentric coordinates of the inverse mapping must lead the sampler to
            // the same point as the ray.
            auto* sampler = queryInterface<GeometrySamplerInterface>(found.shadeInstance);
            GeometrySampleInterface* sample = sampler->newGeometrySample();
            sampler->sampleGeometry(found.faceIndex, 0, found.bary, sample);
            expectNear(sample->getSamplePoint(), hit.point);
            sample->freeGeometrySample();
        }
    }
}

struct Sample {
    Vector point, normal, basePoint;
};

std::vector<Sample> spreadSamples(DisplacedScene& scene, float density) {
    struct : GeometrySampleCallback {
        int process(GeometrySampleInterface* s) override {
            // The weights y and z go with the two edges from the origin corner, which gives the
            // point before displacement.
            const Vector w = s->getSampleWeights();
            all.push_back({s->getSamplePoint(), s->getSampleGeomNormal(),
                           s->getSampleOrigin() + s->getSampleEdge1() * w.y + s->getSampleEdge2() * w.z});
            return 1;
        }
        std::vector<Sample> all;
    } collect;
    GeometrySamplerInterface* sampler = nullptr;
    // The sampler comes from the instance that this ray hits, so there must be geometry below
    // (0.4, 0.3).
    scene.trace({0.4f, 0.3f, 5}, {0, 0, -1}, [&](KeloContext& ctx) {
        sampler = queryInterface<GeometrySamplerInterface>(ctx.shadeInstance);
    });
    sampler->initGeometrySampler(density);
    // Samples of an item are generated before they are enumerated, and freed before the next item;
    // the sampler is reset after the last.
    for (int item = 0; item < sampler->getSamplerItemCount(); item++) {
        sampler->generateSamples(item, 0);
        sampler->enumerateSamples(item, 0, &collect);
        sampler->freeItem(item);
    }
    sampler->resetSampler();
    return collect.all;
}

TEST(GeometrySamples, LieOnTheSurfaceByItsArea) {
    // The second node mirrors x. The distance below must stay positive, so normals have to point
    // outwards in both.
    for (const std::string& node : {standing, placedBy("-1,0,0, 0,1,0, 0,0,1")}) {
        DisplacedScene scene(cube(), smoothed, R"("classic_catmark": 1)", node);
        scene.begin();
        const std::vector<Sample> samples = spreadSamples(scene, 3.7f);
        // Classic smoothing draws the cube's corners in from 1 to 0.5, leaving six faces of area
        // 1. Each takes the whole part of 3.7, and 6 * 3 = 18.
        EXPECT_EQ(samples.size(), 18u);
        for (const Sample& sample : samples)
            EXPECT_NEAR(dot(sample.point, normalize0(sample.normal)), 0.5f, 1e-6);
        EXPECT_TRUE(spreadSamples(scene, 0).empty());
    }
    for (const auto& [type, params] : kinds) {
        if (type == smoothed) continue;
        SCOPED_TRACE(params);
        DisplacedScene scene(planeAfterALine(), type, params);
        scene.begin();
        const std::vector<Sample> samples = spreadSamples(scene, 1000);
        EXPECT_NEAR(double(samples.size()), 1030, 15); // the waves add 3 per cent
        for (const auto& [point, normal, basePoint] : samples) {
            ASSERT_NEAR(scene.heightAt(point.x, point.y), point.z, 1e-5);
            expectNear(basePoint, {point.x, point.y, 0});
        }
    }
}

TEST(Hits, TellTheirSmallTriangleAndThePointBelow) {
    for (const char* stored : {"0", "1"}) {
        // The node doubles the mesh and lifts it by 1, so world x = 0.61 is 0.305 in the mesh, y =
        // 0.43 is 0.215, and object z is (z - 1) / 2.
        DisplacedScene scene(plane(), displaced, kinds[1].second + R"(, "static_displacement": )" + stored,
                             placedBy("2,0,0, 0,2,0, 0,0,2", "0,0,1"));
        scene.begin();
        EXPECT_TRUE(scene.trace({0.61f, 0.43f, 5}, {0, 0, -1}, [&](KeloContext& ctx) {
            auto* original = queryInterface<OriginalPointInterface>(ctx.shadeInstance);
            expectNear(original->getOriginalPoint(ctx.hitPoint, ctx), {0.305f, 0.215f, 0});
            // Lies in the plane of the triangle and has no y part, so the original point moves by
            // half of beside.x and keeps its y.
            const Vector beside = cross(ctx.geomNormal, {0, 0.01f, 0});
            expectNear(original->getOriginalPoint(ctx.hitPoint + beside, ctx),
                       {0.305f + beside.x / 2, 0.215f, 0});
            EXPECT_NEAR(queryInterface<ObjectShadeInstance>(ctx.shadeInstance)->getObjectPoint(ctx).z,
                        (ctx.hitPoint.z - 1) / 2, 1e-6);

            std::array<Vector, 3> corners;
            Vector weights;
            // Weighting the corners must give the hit point again, and a side below 0.03 shows
            // that the triangle is a small one and not a face of the mesh.
            ASSERT_TRUE(queryInterface<SurfaceInfoInterface>(ctx.shadeData)
                            ->getSubTriangle(ctx.faceIndex, ctx.bary, ctx.hitPrimitive, 0, &weights.x,
                                             corners.data()));
            expectNear(interpolate(corners, weights), Vector(ctx.hitPoint));
            EXPECT_LT(length(corners[1] - corners[0]), 0.03f);

            KeloContext* back = ctx.newSpawnContext(Color::white(), spawnLight, {0, 0, 1});
            // Starts just under the surface and goes up, so it would cross the triangle at once if
            // that were not excluded.
            back->rayOrigin = ctx.hitPoint - Vector(0, 0, 0.001f);
            EXPECT_FALSE(scene.renderer.findIntersection(*back))
                << "a ray never meets the triangle that it leaves";
            back->release();
        }));
    }
}

TEST(SmoothedMesh, CanStandInsideAnotherPrimitive) {
    DisplacedScene scene(cube(), smoothed, R"("classic_catmark": 1)", R"("visible": false)");
    scene.begin();
    auto* source = scene.find<StaticGeomSourceInterface>("shape");
    const TraceTransform here = TraceTransform::identity();
    const double now = 0;
    KeloStaticGeometry* instance =
        source->createInstance(scene.material, nullptr, 1, nullptr, nullptr, here, 0, nullptr, 1);
    auto* dynamic = queryInterface<DynamicGeometryInterface>(instance);
    NDTree::Tree<StaticBox> still;
    NDTree::Tree<MovingBox> moving;
    still.init(scene.sequence.resourceManager, scene.sequence.rayServer);
    dynamic->prepareDynamicShadeData(&scene.renderer, &here, &now, 1);
    // The cube stands still, so the moving build adds nothing, and the tree for moving boxes needs
    // no init().
    EXPECT_EQ(dynamic->buildMovingDynamicMeshes(&scene.renderer, 0, &moving, nullptr, nullptr), 0);
    EXPECT_EQ(dynamic->buildStaticDynamicMesh(&scene.renderer, 0, &still, nullptr, nullptr), 1);
    const auto distance = [&] {
        const double from[3] = {0.1, 0.2, 0};
        const float up[3] = {0, 0, 1};
        RayQuery ray;
        ray.set(from, up, 0, 10, 0);
        raytree::WalkRay walkRay(ray, 0);
        const bool hit = still.intersectRay(0, ray, walkRay);
        scene.sequence.resourceManager->releaseResource(0, ray.hitResource);
        return hit ? ray.hitDistance : 0;
    };
    // Not the 0.5 of the classic cube in the sample test: addTo() uses settings of its own and not
    // classic_catmark.
    EXPECT_NEAR(distance(), 0.515185, 1e-6);
    // Has no effect, as the surfaces in the list are still ones; the next call removes them, and
    // the ray then finds nothing.
    dynamic->releaseMovingDynamicMeshes(&scene.renderer, 0, &moving);
    dynamic->releaseStaticDynamicMesh(&scene.renderer, 0, &still);
    EXPECT_EQ(distance(), 0);
    dynamic->releaseShadeData(&scene.renderer);
    source->deleteInstance(instance);
}

TEST(Displacement, IsLeftOutUnderAGpuEngine) {
    struct Engine : WithInterfaces<DefaultGlobalLightManager, RTRendererInterface> {
        int getEngineKind() override { return kind; }
        void lockScene(int) override {}
        void unlockScene(int) override {}
        int kind = 0;
    } engine;
    for (const char* type : {smoothed, displaced}) {
        DisplacedScene scene(plane(), type, R"("displacement_shift": 1)");
        scene.sequence.globalLightManager = &engine;
        // One scene runs with both kinds, so displacement left out in the first frame must return
        // in the second.
        for (int kind : {2, 1}) {
            engine.kind = kind;
            scene.begin();
            // The shift of 1 lifts the plane to z = 1 under kind 1, while kind 2 leaves it at 0. A
            // miss would give -100 and match neither.
            EXPECT_EQ(scene.heightAt(0.4f, 0.5f), kind == 2 ? 0 : 1);
            scene.end();
        }
    }
}

} // namespace
} // namespace KUtils
