// Changes of a displaced scene that rays must not notice.

#include "displaced_scene.h"

namespace KUtils {
namespace {

// A hill whose faces are far larger than what its texture shows beside the camera.
struct Hill {
    Hill() : mesh{makeGrid(3, 3, 6, 6, 0, false), {}, ""} {
        // Copied before the vertices are bent and scaled, so the uvs keep the flat grid's small
        // range while the positions grow 300 times.
        mesh.uvs = mesh.mesh.vertices();
        // The grid point (1, 1, 0) ends up at (300, 300, -60).
        for (Vector& p : mesh.mesh.vertices()) p = Vector(p.x, p.y, -0.1f * (p.x * p.x + p.y * p.y)) * 300;
    }

    TestMesh mesh;
    // others is put right behind node in the scene's text, so it has to bring its own leading
    // comma.
    std::string node = standing, others;
    bool shutterOpens = false;
    TracePoint sceneOffset;
};

// Renames the first "node" in the text, so that both nodes can stand in one scene. Its matrix also
// mirrors x.
std::string secondNode(const std::string& offset) {
    std::string second = node("shape", placedBy("-1,0,0, 0,1,0, 0,0,1", offset));
    return second.replace(second.find("node"), 4, "second");
}

const struct {
    const char* name;
    void (*make)(Hill&);
} changes[] = {
    {"the shutter opens, but nothing moves", [](Hill& hill) { hill.shutterOpens = true; }},
    {"the hill sets out when the shutter opens",
     [](Hill& hill) {
         // The first key has no offset, so at the opening the hill still stands where the unmoved
         // one does.
         hill.shutterOpens = true;
         hill.node = R"("transform": {"keys": [[-0.5, {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [0,0,0]}],
                                               [0.5, {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [2,0,1]}]]})";
     }},
    {"each face has vertices of its own", [](Hill& hill) { hill.mesh = withVerticesForEachFace(hill.mesh); }},
    {"a vertex without a face lies out of reach",
     [](Hill& hill) {
         hill.mesh.mesh.vertices().emplace_back(1e19f, 0, 0);
         // Keeps one uv for each vertex.
         hill.mesh.uvs.emplace_back();
     }},
    {"places are counted from elsewhere",
     [](Hill& hill) {
         hill.sceneOffset = {16, -32, 8};
     }},
    {"another node shares the mesh", [](Hill& hill) { hill.others = ", " + secondNode("0,0,-500"); }}};

// Sends the same 200 rays at whatever hill it gets, so entry i of two results can be compared. A
// miss becomes a default Hit.
std::vector<Hit> look(const Hill& hill, const std::string& type, const std::string& params) {
    DisplacedScene scene(hill.mesh.asPlugin() + R"(, {"type": ")" + type +
                         R"(", "name": "shape", "params": {"mesh": {"plugin": "base"}, )" + params + "}}, " +
                         node("shape", hill.node) + hill.others);
    scene.texture.formula = [](const Spot& at) {
        return Color(0.5f + 0.5f * std::sin(1.5f * at.point.x) * std::cos(at.point.y));
    };
    scene.setup = [&](KeloSequenceData& s) { s.motionBlur.on = hill.shutterOpens; };
    // usual is captured before the assignment replaces it, so the default setup still runs first.
    scene.setupFrame = [&, usual = scene.setupFrame](KeloFrameData& view) {
        usual(view);
        std::copy_n(&hill.sceneOffset.x, 3, view.sceneOffset);
        // The camera moves with the origin, and its inverse has to be taken after that.
        view.camToWorld.offs -= hill.sceneOffset;
        view.worldToCam = inverse(view.camToWorld);
    };
    scene.begin();
    std::vector<Hit> hits;
    for (int i = 0; i < 200; i++) {
        const Vector from(3 * std::sin(float(i)), 3 * std::cos(1.7f * float(i)), 5);
        // The ray goes in shifted by the offset and the hit point is shifted back, so results for
        // different offsets compare directly.
        hits.push_back(scene.hit(from - Vector(hill.sceneOffset), {0.1f, 0, -1}).value_or(Hit()));
        hits.back().point += Vector(hill.sceneOffset);
    }
    return hits;
}

TEST(Displacement, SurvivesWhatNobodyMaySee) {
    const std::string common = textured + R"("keep_continuity": 1, "use_globals": 0, "edge_length": 8)";
    const std::pair<const char*, std::string> kinds[] = {{smoothed, common + R"(, "max_subdivs": 64)"},
                                                         {displaced, common},
                                                         {displaced, common + R"(, "displace_2d": 1)"}};
    for (const auto& [type, params] : kinds) {
        const std::vector<Hit> expected = look(Hill(), type, params);
        for (const auto& [name, change] : changes) {
            SCOPED_TRACE(type + params + name);
            Hill changed;
            change(changed);
            const std::vector<Hit> found = look(changed, type, params);
            for (size_t i = 0; i < found.size() && !HasFailure(); i++) {
                // Two misses would otherwise agree with each other and pass.
                ASSERT_NE(expected[i].normal, Vector());
                expectNear(found[i].point, expected[i].point, 2e-3f);
                expectNear(found[i].normal, expected[i].normal, 2e-2f);
            }
        }
    }
}

TEST(HeightField, IsReadOnceForAllNodes) {
    const std::string field = plane().asPlugin() +
                              R"(, {"type": "GeomDisplacedMesh", "name": "shape", "params":
        {"mesh": {"plugin": "base"}, "displace_2d": 1, "resolution": 33, )" +
                              textured + R"("use_globals": 0}}, )" + node("shape", standing);
    DisplacedScene scene(field + ", " + secondNode("0,0,-1"));
    for (int frame = 1; frame < 3; frame++) {
        scene.begin(frame);
        // Resolution 33 means 32 * 32 reads: 1024 after the first frame, 2048 after the second. A
        // read for each node would give 2048 at once.
        EXPECT_EQ(scene.texture.reads, frame * 32 * 32);
    }
}

} // namespace
} // namespace KUtils
