/*
 * Turns a sphere, given as a centre and radius at one or more motion keys, into triangles in the
 * ray server. One grid on the unit sphere is built for each compile. Its faces first give the
 * normals of the GPU mesh, then go to the server, scaled and moved to the keys, as one static
 * instance or as one moving instance a step. The face number ties this together: it picks the
 * cell, the mesh normal and the ray ID.
 */
#include "plugins/scene/light_sphere/sphere_surface.h"

#include <array>

namespace KUtils {

namespace {

// Limit for a sphere at rest. A moving one has a copy of its triangles for each motion step; all copies
// together are no more than this allows.
constexpr int mostSegments = 1024;

using Triangle = std::array<Vector, 3>;

// A sphere cut by `segments` circles of latitude and of longitude, from south to north. Each cell is two
// triangles. Neighbours have exactly the same corners, so that no ray slips through between them.
class UnitSphere {
public:
    explicit UnitSphere(int segments) : segments(segments) {
        for (int i = 0; i <= segments; i++) {
            const double latitude = std::numbers::pi * (double(i) / segments - 0.5);
            // The cosine of a quarter turn does not come out as exactly zero, so both polar rings
            // get radius 0 by hand and their corners coincide.
            const double radius = i % segments ? std::cos(latitude) : 0;
            for (int j = 0; j < segments; j++) {
                const double longitude = 2 * std::numbers::pi * j / segments;
                corners.emplace_back(TracePoint(radius * std::cos(longitude), radius * std::sin(longitude),
                                                std::sin(latitude)));
            }
        }
    }
    int getFaceCount() const { return 2 * segments * segments; }
    // With 4 segments, face 13 is in cell 6, so i = 1 and j = 2, and being odd it is the cell's
    // second triangle. The corner order makes cross(b - a, c - a) point outwards.
    Triangle getFace(int face) const {
        const int i = face / 2 / segments, j = face / 2 % segments;
        if (face % 2 == 0) return {at(i, j + 1), at(i + 1, j + 1), at(i + 1, j)};
        return {at(i, j + 1), at(i + 1, j), at(i, j)};
    }
    Triangle getFace(int face, const Ball& ball) const {
        Triangle triangle = getFace(face);
        for (Vector& corner : triangle) corner = Vector(ball.centre + corner * ball.radius);
        return triangle;
    }

private:
    // The remainder closes the seam: column `segments` is column 0 again, not a second, slightly
    // different copy.
    const Vector& at(int i, int j) const { return corners[size_t(i * segments + j % segments)]; }

    int segments;
    std::vector<Vector> corners;
};

} // namespace

void SphereMesh::reset(int faceCount) {
    *this = {};
    normals.reserve(size_t(faceCount));
    vertices.reserve(3 * size_t(faceCount));
    faces.reserve(3 * size_t(faceCount));
    faceNormals.reserve(3 * size_t(faceCount));
}

void SphereMesh::addFace(const Vector& normal) {
    // Must be read before the push below, because the number of normals is the face count.
    const int face = getNumFaces();
    normals.push_back(normal);
    vertices.insert(vertices.end(), {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}});
    faces.insert(faces.end(), {0, 1, 2});
    faceNormals.insert(faceNormals.end(), {face, face, face});
}

void SphereSurface::compile(KeloRenderer* renderer, const MotionKeys<Ball>& balls, int segments) {
    const int steps = int(balls.size()) - 1, copies = std::max(1, steps);
    // Triangles grow with the square of the segments, hence the root: 4 steps allow 512 segments,
    // and 4 * 2 * 512 * 512 equals 2 * 1024 * 1024.
    const UnitSphere sphere(std::clamp(segments, 1, int(mostSegments / std::sqrt(copies))));
    const int faceCount = sphere.getFaceCount();
    ProgressCallback* progress = renderer->getSequenceData()->progress;
    const auto forEachFace = [&](auto visit) {
        for (int face = 0; face < faceCount && !(progress && progress->GetAbort()); face++) visit(face);
    };
    // One set of normals serves all steps, since moving or scaling a sphere leaves them as they
    // are.
    mesh.reset(faceCount);
    forEachFace([&](int face) {
        const auto [a, b, c] = sphere.getFace(face);
        mesh.addFace(normalize0(cross(b - a, c - a)));
    });

    RayServerInterface2& server = *renderer->getSequenceData()->rayServer;
    const auto key = uint64_t(light.renderID);
    constexpr TraceTransform inWorld = TraceTransform::identity();
    // Each step has its own block of IDs: with 8 segments there are 128 faces, so step 1 starts at
    // firstFaceID + 128.
    firstFaceID = server.newRayIDs(copies * faceCount);
    server.setDynamicSetMode(1);
    if (!steps) {
        server.beginStaticInstance(&mesh, &inWorld, firstFaceID);
        forEachFace([&](int face) {
            const Triangle triangle = sphere.getFace(face, balls[0]);
            server.addStaticTriangle(this, firstFaceID + face, &triangle[0].x);
        });
        server.endStaticInstance(this, key);
    }
    // Keys are evenly spaced in time: three keys give the steps 0 to 0.5 and 0.5 to 1.
    for (int i = 0; i < steps; i++) {
        const int firstID = firstFaceID + i * faceCount;
        server.beginMovingInstance(&mesh, &mesh, &inWorld, &inWorld, firstID);
        forEachFace([&](int face) {
            const Triangle start = sphere.getFace(face, balls[size_t(i)]);
            const Triangle end = sphere.getFace(face, balls[size_t(i) + 1]);
            server.addMovingTriangle(this, firstID + face, &start[0].x, &end[0].x, float(i) / float(steps),
                                     float(i + 1) / float(steps));
        });
        server.endMovingInstance(this, key);
    }
    server.setDynamicSetMode(0);
}

} // namespace KUtils
