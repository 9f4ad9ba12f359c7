/*
 * Builds a wavy test sheet as scene text, shoots random rays at a scene, records what shading
 * learns at each hit, and compares two such records. Sheet::asPlugin writes the mesh, while a
 * Placement supplies JSON members for the node that places it. look() fills one Seen per ray and
 * expectSameSurface() checks two results entry by entry. That works because each call of look()
 * seeds its generator alike, so entry i stands for the same ray in both results if the ray counts
 * agree.
 */
#pragma once

// Two ways to bring one surface into a scene, compared ray by ray.

#include "geometry/meshplugins/tests/mesh_scene.h"

#include <random>
#include <sstream>

namespace KUtils {

// A wavy square from -1 to 1 with smooth normals, texture coordinates, material ids and velocities.
struct Sheet {
    // The side is the number of cells along each direction and must be at least 1, since the
    // coordinates are divided by it.
    explicit Sheet(int side) {
        for (int j = 0; j <= side; j++)
            for (int i = 0; i <= side; i++) {
                const float u = float(i) / float(side), v = float(j) / float(side);
                vertices.emplace_back(2 * u - 1, 2 * v - 1, 0.3f * std::sin(7 * u) * std::cos(5 * v));
                // The normals do not follow from the height formula, so shading and geometric
                // normals differ and a mix-up of the two can show.
                normals.push_back(normalize0({-std::cos(7 * u), std::sin(5 * v), 2}));
                uvws.emplace_back(u, v * v, 0);
                velocities.emplace_back(0.2f * v, 0, 0.5f * u);
            }
        for (int j = 0; j < side; j++)
            for (int i = 0; i < side; i++) {
                // With side 4, the cell i = 1, j = 2 has p = 11 and above = 16: triangles 11, 12,
                // 17 and 11, 17, 16.
                const int p = j * (side + 1) + i, above = p + side + 1;
                faces.insert(faces.end(), {p, p + 1, above + 1, p, above + 1, above});
                // Triangles that share an edge get different ids, as one has 0 to 2 and the other
                // 3 or 4.
                materialIDs.insert(materialIDs.end(), {i % 3, 3 + j % 2});
            }
    }

    // As the mesh "sheet" of a scene file.
    std::string asPlugin(const std::string& params, bool deforms = false) const {
        // The params are pasted between a comma and a closing brace, so they must hold at least
        // one JSON member. One face list serves positions, normals and uvws, which all have one
        // entry per vertex.
        return R"({"type": "GeomStaticMesh", "name": "sheet", "params": {"vertices": )" + list(vertices) +
               R"(, "faces": )" + list(faces) + R"(, "normals": )" + list(normals) + R"(, "faceNormals": )" +
               list(faces) + R"(, "face_mtlIDs": )" + list(materialIDs) +
               (deforms ? R"(, "velocities": )" + list(velocities) : "") +
               R"(, "map_channels": [{"channel": 1, "vertices": )" + list(uvws) + R"(, "faces": )" +
               list(faces) + "}], " + params + "}}";
    }

    std::vector<Vector> vertices, normals, uvws, velocities;
    std::vector<int> faces, materialIDs;

private:
    template<class T> static std::string list(const std::vector<T>& items) {
        std::ostringstream text;
        // Nine digits are enough to read back the same float.
        text.precision(9);
        for (const T& item : items) {
            // The first item brings the opening bracket, so the vector must not be empty. Vectors
            // are flattened into one row of numbers.
            text << (&item == items.data() ? "[" : ",");
            if constexpr (std::is_same_v<T, Vector>)
                text << item.x << "," << item.y << "," << item.z;
            else
                text << item;
        }
        return text.str() + "]";
    }
};

struct Placement {
    const char *name, *params; // of the node
    bool moves = false;
};
// The mirrored matrices have a negative determinant, -1.3 for the one at rest, which turns the
// winding of the triangles around.
inline const Placement placements[] = {
    {"as it is", R"("visible": true)"},
    {"turned and stretched",
     R"("transform": {"matrix": [0,1.5,0.3, -0.7,0,0, 0.2,0,2], "offset": [0.2,0,-1]})"},
    {"mirrored", R"("transform": {"matrix": [-1,0,0.2, 0,1.3,0, 0,0,1], "offset": [0,0.1,0]})"},
    {"turning", R"("nsamples": 2, "transform": {"keys": [
        [-0.5, {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [0,0,0]}],
        [0.5, {"matrix": [0.8,0,0.6, 0,1,0, -0.6,0,0.8], "offset": [0.5,0,0]}]]})",
     true},
    {"mirrored on a bent way", R"("nsamples": 4, "transform": {"keys": [
        [-0.5, {"matrix": [-1,0,0, 0,1,0, 0,0,1], "offset": [0,0,0]}],
        [0, {"matrix": [-1,0,0, 0,2,0, 0,0,1], "offset": [0.5,0,1]}],
        [0.5, {"matrix": [-0.8,0.6,0, 0.6,0.8,0, 0,0,1], "offset": [0.5,0.5,0]}]]})",
     true}};

// What materials can learn of a hit.
struct Seen {
    double distance = 0; // 0: nothing
    Vector normal, geomNormal, uvw, objectPoint, velocity, edge1;
    int materialID = 0;
    bool hitsItself = false; // a ray that leaves the face backwards
};

inline std::vector<Seen> look(MeshScene& scene, int rays = 1500) {
    std::mt19937 numbers(1);
    std::uniform_real_distribution<float> around(-1, 1), when(0, 1);
    std::vector<Seen> all(static_cast<size_t>(rays));
    for (Seen& seen : all) {
        // Braces evaluate their parts from left to right, which fixes the order in which the
        // numbers are drawn.
        const Vector from{3 * around(numbers), 3 * around(numbers), around(numbers) < 0 ? -5.0f : 5.0f};
        // Targets reach 1.5 but the sheet ends at 1, so misses are compared too.
        const Vector to{1.5f * around(numbers), 1.5f * around(numbers), 0};
        const auto read = [&](KeloContext& ctx) {
            auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance);
            seen.distance = ctx.hitDistance;
            seen.normal = ctx.surfaceNormal;
            seen.geomNormal = ctx.geomNormal;
            seen.edge1 = ctx.edge1;
            seen.uvw = queryInterface<MappedSurface>(ctx.shadeData)->getUVW(ctx, 1);
            seen.objectPoint = object->getObjectPoint(ctx);
            seen.velocity = object->getVelocity(ctx);
            seen.materialID = queryInterface<SurfaceInfoInterface>(ctx.shadeData)->getMaterialID(ctx);

            struct : IntersectCallback {
                bool onHit(RayQuery&, GenericPrimitive*, int) override { return false; }
            } first;
            // The probe starts 1e-4 behind the face and runs 2e-4 along the normal, so it would
            // cross the face halfway. Only skipFaceId keeps that face from being reported.
            const TracePoint behind = ctx.hitPoint - ctx.geomNormal * 1e-4f;
            RayQuery back;
            back.set(&behind.x, &ctx.geomNormal.x, 0, 2e-4, float(ctx.time));
            back.skipFaceId = ctx.hitID;
            seen.hitsItself = scene.sequence.rayServer->intersect(back, 0, &first, 0);
        };
        scene.trace(from, normalize0(to - from), read, when(numbers));
    }
    return all;
}

inline std::vector<Seen> look(const std::string& instances, bool motionBlur) {
    MeshScene scene(instances);
    scene.setup = [=](KeloSequenceData& s) { s.motionBlur.on = motionBlur; };
    scene.begin();
    return look(scene);
}

inline void expectSameSurface(const std::vector<Seen>& all, const std::vector<Seen>& expected) {
    size_t hits = 0;
    // Both results must have the same length. The loop stops once the test has any failure, so one
    // bad ray does not flood the output.
    for (size_t i = 0; i < all.size() && !testing::Test::HasFailure(); i++) {
        SCOPED_TRACE("ray " + std::to_string(i));
        const Seen &a = all[i], &b = expected[i];
        hits += b.distance > 0;
        EXPECT_NEAR(a.distance, b.distance, 2e-4);
        for (auto value : {&Seen::normal, &Seen::geomNormal, &Seen::uvw, &Seen::objectPoint, &Seen::velocity,
                           &Seen::edge1})
            expectNear(a.*value, b.*value, 5e-4f);
        EXPECT_EQ(a.materialID, b.materialID);
        EXPECT_FALSE(a.hitsItself);
    }
    // Two scenes that show nothing would agree on every ray; 1500 rays need at least 376 hits.
    EXPECT_GT(hits, all.size() / 4);
}

} // namespace KUtils
