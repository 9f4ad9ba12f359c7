/*
 * Builds small test scenes from text and questions them by rays. TestMesh writes its geometry as
 * the parameters of a mesh plug-in, DisplacedScene joins that with a texture, a geometry and a
 * node, and the texture calls a C++ function for its colours, which a test can exchange through
 * the scene's member texture. Once a test has called begin(), hit(), under() and heightAt() trace
 * and shade one ray, while countMisses() sends many rays to the ray server without shading.
 */
#pragma once

// Scenes of one node, whose geometry "shape" smooths or displaces the mesh "base" by a texture that is a
// formula.

#include "geometry/meshplugins/tests/mesh_scene.h"
#include "geometry/subdiv/trimesh/shapes.h"

#include <atomic>
#include <random>
#include <sstream>

namespace KUtils {

// What a texture can learn of a point.
struct Spot {
    Vector uv, point;
    float filterWidth;
};

struct FormulaTexture : WithInterfaces<KeloPlugin, TextureInterface, RestPositionInterface> {
    using WithInterfaces::WithInterfaces;

    // The interface is offered only while rest has points, so a scene without them behaves as if
    // the texture knew nothing of rest positions.
    PluginInterface* newInterface(InterfaceID id) override {
        return id == RestPositionInterface::ID && rest.empty() ? nullptr : WithInterfaces::newInterface(id);
    }
    AColor getTexColor(KeloContext& ctx) override {
        // Maps an offset from refPoint to uvw, which is why the hit point goes in relative to
        // refPoint below.
        const Transform map = queryInterface<MappedSurface>(ctx.shadeData)->getUVWTransform(ctx, 0);
        // Adding the scene offset gives the formula world coordinates, wherever the renderer has
        // moved its origin.
        const TracePoint inWorld = ctx.hitPoint + ctx.renderer->getFrameData()->getSceneOffset();
        // The counter is atomic so that lookups from several threads at once are all counted.
        reads++;
        // The filter width is the length of dPdx carried into uvw by the linear part alone. On
        // plane() of size 1, uv equals xy, so a dPdx 0.01 long gives 0.01.
        return AColor(
            formula({map * Vector(ctx.hitPoint - ctx.refPoint), Vector(inWorld), length(map.m * ctx.dPdx)}),
            1);
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        // Leaves both bounds as the caller set them. Unbounded textures report a range so wide
        // that it tells nothing about the formula.
        if (bounded) return;
        min = AColor(Color(-1e18f), 1);
        max = AColor(Color(1e18f), 1);
    }
    void getRestPositions(KeloContext&, const Vector*& points, int& count) override {
        points = rest.data();
        count = int(rest.size());
    }

    std::function<Color(const Spot&)> formula;
    std::vector<Vector> rest;
    bool bounded = true; // between 0 and 1
    std::atomic<int> reads = 0;
};

inline Color waves(const Spot& at) {
    constexpr float turn = 6.2831853f;
    // Two periods in u and one in v, staying between 0 and 1 as bounded promises: uv (0.125, 0)
    // gives 0.5 + 0.25 + 0.25 = 1, and (0.375, 0.5) gives 0.
    return Color(0.5f + 0.25f * std::sin(2 * turn * at.uv.x) + 0.25f * std::cos(turn * at.uv.y));
}

// With two uvw sets of one layout: channel 3 is channel 0 moved by 10 in u.
struct TestMesh {
    TriMesh mesh;
    std::vector<Vector> uvs; // by vertex, or by corner of each face
    std::string params;      // each with a comma behind it

    std::string asPlugin() const {
        // One int holds ten faces, and the added one makes room for a remainder: 12 faces need 2
        // ints.
        std::vector<int> faces, corners, visibility(mesh.faces.size() / 10 + 1);
        for (int f = 0; f < mesh.faceCount(); f++)
            for (int k = 0; k < 3; k++) {
                faces.push_back(mesh.faces[f].vertex[k]);
                corners.push_back(3 * f + k);
                // Edge k of face f is bit 3 * (f % 10) + k of int f / 10, set when the edge is
                // visible. The two faces of plane() set bits 0, 1, 4 and 5, which makes 51.
                visibility[f / 10] |= (mesh.faces[f].edgeValue[k] >= 0) << (3 * (f % 10) + k);
            }
        const auto channel = [&](int number, const Vector& offset) {
            // As many uvs as vertices means uvs by vertex, so the mesh's own faces index them, as
            // with the 4 and 4 of plane(). Otherwise corner k of face f takes uv 3 * f + k.
            return R"({"channel": )" + std::to_string(number) + R"(, "vertices": )" +
                   list(numbers(uvs, offset)) + R"(, "faces": )" +
                   list(uvs.size() == mesh.vertices().size() ? faces : corners) + "}";
        };
        const std::string channels =
            uvs.empty() ? "" : R"("map_channels": [)" + channel(0, {}) + "," + channel(3, {10, 0, 0}) + "], ";
        return R"({"type": "GeomStaticMesh", "name": "base", "params": {)" + params + channels +
               R"("vertices": )" + list(numbers(mesh.vertices(), {})) + R"(, "faces": )" + list(faces) +
               R"(, "edge_visibility": )" + list(visibility) + "}}";
    }

private:
    static std::vector<float> numbers(const std::vector<Vector>& vectors, const Vector& offset) {
        std::vector<float> all;
        for (const Vector& v : vectors)
            all.insert(all.end(), {v.x + offset.x, v.y + offset.y, v.z + offset.z});
        return all;
    }
    template<class T> static std::string list(const std::vector<T>& items) {
        std::ostringstream text;
        // Nine significant digits are enough to read a float back exactly.
        text.precision(9);
        for (const T& item : items) text << (&item == items.data() ? "" : ",") << item;
        return "[" + text.str() + "]";
    }
};

// A quad from the origin in the xy plane, with uvs from 0 to 1.
inline TestMesh plane(float size = 1) {
    TestMesh square{{}, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, ""};
    for (const Vector& uv : square.uvs) square.mesh.vertices().push_back(uv * size);
    // The diagonal from 0 to 2 is the third edge of the first face and the first edge of the
    // second. Its -1 hides it in both, so the pair counts as a quad.
    square.mesh.faces = {{{0, 1, 2}, {1, 1, -1}}, {{0, 2, 3}, {-1, 1, 1}}};
    return square;
}

// From -1 to 1. Every triangle is an island of the map.
inline TestMesh cube() {
    TestMesh box{makeBox(1, 1, 1), {}, ""};
    for (int f = 0; f < 12; f++) {
        // Each start differs from the last by (0.07, 0.03), which leaves no two of the 12
        // triangles with a common uv corner, though they overlap on the map.
        const Vector start(0.07f * float(f), 0.03f * float(f), 0);
        box.uvs.insert(box.uvs.end(), {start, start + Vector(0.7f, 0, 0), start + Vector(0, 0.6f, 0)});
    }
    return box;
}

// As exporters write meshes whose texture has seams.
inline TestMesh withVerticesForEachFace(TestMesh mesh) {
    // Moves the old lists out and leaves the mesh's own empty, to be filled again corner by
    // corner.
    const std::vector<Vector> places = std::exchange(mesh.mesh.vertices(), {}),
                              uvs = std::exchange(mesh.uvs, {});
    for (TriMeshFace& face : mesh.mesh.faces)
        for (int& vertex : face.vertex) {
            // Uvs by corner are taken in order, the number already stored being the index of the
            // next. The mesh must have uvs.
            mesh.uvs.push_back(uvs[uvs.size() == places.size() ? vertex : mesh.uvs.size()]);
            mesh.mesh.vertices().push_back(places[vertex]);
            // Overwritten last, since the two lines above still need the old index.
            vertex = mesh.mesh.vertexCount() - 1;
        }
    return mesh;
}

// Has no uvs, so asPlugin() leaves map_channels out.
inline TestMesh octahedron() {
    TestMesh solid;
    solid.mesh.vertices() = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-1, 0, 0}, {0, -1, 0}, {0, 0, -1}};
    makeConvexHull(solid.mesh);
    return solid;
}

constexpr const char *smoothed = "GeomStaticSmoothedMesh", *displaced = "GeomDisplacedMesh";
inline const std::string textured = R"("displacement_tex_color": {"plugin": "texture"}, )";
inline const std::string standing = R"("visible": true)";

inline std::string placedBy(const std::string& matrix, const std::string& offset = "0,0,0") {
    return R"("transform": {"matrix": [)" + matrix + R"(], "offset": [)" + offset + "]}";
}

struct Hit {
    Vector point, normal, geomNormal, uvw;
    int face;
};

// The camera stands at (0, 0, 10); a pixel at the origin is 0.01 wide.
class DisplacedScene : public MeshScene {
public:
    // params: they may tell use_globals and view_dep, which are off otherwise
    DisplacedScene(const TestMesh& mesh, const std::string& type, const std::string& params,
                   const std::string& nodeParams = standing)
        : DisplacedScene(mesh.asPlugin() + R"(, {"type": ")" + type +
                         R"(", "name": "shape", "params": {"mesh": {"plugin": "base"}, )" +
                         offUnlessIn(params, "use_globals") + offUnlessIn(params, "view_dep") + params +
                         "}}, " + node("shape", nodeParams)) {}

    explicit DisplacedScene(const std::string& instances, PluginDesc* material = &textureType())
        : MeshScene(R"({"type": "FormulaTexture", "name": "texture"}, )" + instances,
                    {&textureType(), material},
                    {"GeomStaticSmoothedMesh", "GeomStaticDisplacedMesh", "Settings"}),
          texture(*static_cast<FormulaTexture*>(find<TextureInterface>("texture"))) {
        texture.formula = waves;
        // The view is 2 * 10 * 0.5 = 10 wide at the origin, and 1000 pixels share it, which gives
        // the 0.01 stated above.
        width = 1000;
        height = 1;
        setupFrame = [](KeloFrameData& view) {
            view.camToWorld.offs = {0, 0, 10};
            view.worldToCam = inverse(view.camToWorld);
            view.fov = 2 * std::atan(0.5f);
        };
    }

    std::optional<Hit> hit(const Vector& from, const Vector& along, double time = 0) {
        std::optional<Hit> found;
        trace(
            from, along,
            [&](KeloContext& ctx) {
                // Values are copied out while the context is valid. A ray that misses leaves found
                // empty.
                found = {Vector(ctx.hitPoint), ctx.surfaceNormal, ctx.geomNormal,
                         queryInterface<MappedSurface>(ctx.shadeData)->getUVW(ctx, 0), ctx.faceIndex};
            },
            time);
        return found;
    }
    // The ray starts at z = 5 and goes down, so a surface must lie below that height to be found.
    std::optional<Hit> under(float x, float y, double time = 0) { return hit({x, y, 5}, {0, 0, -1}, time); }
    float heightAt(float x, float y, double time = 0) {
        const std::optional<Hit> found = under(x, y, time);
        // A miss becomes -100, far from the heights that tests expect, so a comparison fails
        // instead of passing by chance.
        return found ? found->point.z : none;
    }
    static constexpr float none = -100;

    int count(const std::string& message) const {
        int times = 0;
        for (size_t at = 0; (at = progress.text.find(message, at)) != std::string::npos; at++) times++;
        return times;
    }

    FormulaTexture& texture;

private:
    static PluginDesc& textureType() {
        static PluginType<FormulaTexture> type("FormulaTexture", 9010, {TextureInterface::ID});
        return type;
    }
    // Looks for the name anywhere in the text. If it is absent, the result is a setting of 0 with
    // a comma behind it, ready to stand before params.
    static std::string offUnlessIn(const std::string& params, const std::string& name) {
        return params.find(name) == std::string::npos ? '"' + name + "\": 0, " : "";
    }
};

// Asks the ray server alone, which is much faster than shading. How many of the rays that way(i) gives miss.
template<class Way> int countMisses(DisplacedScene& scene, int rays, const Way& way, int thread = 0) {
    struct : IntersectCallback {
        bool onHit(RayQuery&, GenericPrimitive*, int) override { return false; }
    } first;
    int misses = 0;
    for (int i = 0; i < rays; i++) {
        const auto [from, along] = way(i);
        RayQuery ray;
        // The last argument runs through 16 values from 0 to 0.9375 and then starts again.
        ray.set(&from.x, &along.x, 0, unlimited, float(i % 16) / 16);
        misses += !scene.sequence.rayServer->intersect(ray, thread, &first, 0);
    }
    return misses;
}

} // namespace KUtils
