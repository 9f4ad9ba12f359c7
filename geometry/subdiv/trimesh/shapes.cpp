/*
 * Builds meshes from sizes and counts. The makers number their vertices by a fixed scheme, list
 * faces by those numbers and end in buildEdges, directly or through removeSmallFaces or
 * triangulate, so that edges and normals match; makeRandomPoints has no faces and stops at the
 * vertices. Round shapes repeat their starting points after the full turn, so the edges along that
 * seam have one face each and count as boundaries.
 */
#include "geometry/subdiv/trimesh/shapes.h"

#include "sdk/sampling/sin_random.h"

#include <cstdlib>

namespace KUtils {

namespace {

// Compared with faceAreas, which hold twice the area. A tiny shape loses real faces too: legs of
// 1e-7 give 1e-14.
constexpr float noArea = 1e-12f;

Vector onCircle(float radius, int k, int n, float z) {
    const float angle = float(k) / float(n) * 2 * pi;
    return {radius * std::cos(angle), radius * std::sin(angle), z};
}

// Joins the points by Delaunay's criterion: lifted to a paraboloid, the underside of their hull is the
// triangles.
void triangulate(TriMesh& mesh) {
    // A point's height is its squared distance from the origin, 5 for (1, 2). The hull reorders
    // the vertices, so no index taken before it holds afterwards.
    for (Vector& p : mesh.vertices()) p.z = p.x * p.x + p.y * p.y;
    makeConvexHull(mesh);
    for (Vector& p : mesh.vertices()) p.z = 0;
    // With z back at 0 only the winding in x and y is left. Faces of the upper side turn the other
    // way and upright ones have no area here, so both go.
    std::erase_if(mesh.faces, [&](const TriMeshFace& face) {
        const auto [a, b, c] = atCorners(mesh.vertices(), face.vertex);
        return !(cross(b - a, c - a).z < 0);
    });
    // Has to follow the flattening, or the normals would be those of the paraboloid.
    mesh.buildEdges();
}

} // namespace

TriMesh makeRandomPoints(int count, float size, const Vector& centre) {
    constexpr int greatest = 0x7fff;
    // rand() may give more than 15 bits. The mask leaves 0 to 32767, so a draw runs from 0 to 1,
    // both included.
    const auto draw = [] { return float(std::rand() & greatest) / greatest; };
    TriMesh mesh;
    for (int i = 0; i < count; i++) {
        const Vector direction = normalize0({draw() - 0.5f, draw() - 0.5f, draw() - 0.5f});
        mesh.vertices().push_back(centre + direction * (draw() * size / 2));
    }
    return mesh;
}

TriMesh makeBox(float halfX, float halfY, float halfZ) {
    return makeBoxFromBounds({{-halfX, -halfY, -halfZ}, {halfX, halfY, halfZ}});
}

TriMesh makeBoxFromBounds(const StaticBox& box) {
    TriMesh mesh;
    // Bit 0 of the number picks x, bit 2 picks y and bit 1 picks z: corner 5 has the greatest x
    // and y and the least z. The faces below rely on this; their -1 stands at the slot of the
    // side's diagonal.
    for (int i = 0; i < 8; i++)
        mesh.vertices().emplace_back((i & 1 ? box.max : box.min)[0], (i & 4 ? box.max : box.min)[1],
                                     (i & 2 ? box.max : box.min)[2]);
    // clang-format off
    mesh.faces = {{{0, 1, 2}, {0, -1, 0}}, {{1, 3, 2}, {0, 0, -1}},
                  {{4, 6, 5}, {0, -1, 0}}, {{5, 6, 7}, {-1, 0, 0}},
                  {{1, 5, 3}, {0, -1, 0}}, {{5, 7, 3}, {0, 0, -1}},
                  {{0, 2, 4}, {0, -1, 0}}, {{4, 2, 6}, {-1, 0, 0}},
                  {{2, 3, 6}, {0, -1, 0}}, {{3, 7, 6}, {0, 0, -1}},
                  {{0, 4, 1}, {0, -1, 0}}, {{1, 4, 5}, {-1, 0, 0}}};
    // clang-format on
    mesh.buildEdges();
    return mesh;
}

TriMesh makeSphere(float radius, int n) {
    TriMesh mesh;
    if (n < 1) return mesh;
    for (int ring = 0; ring <= n; ring++) {
        const float latitude = (2 * float(ring) / float(n) - 1) * (pi / 2);
        const float width = ring % n ? radius * std::cos(latitude) : 0; // the poles are points exactly
        for (int column = 0; column <= n; column++) {
            const int a = mesh.vertexCount();
            mesh.vertices().push_back(onCircle(width, column, n, radius * std::sin(latitude)));
            if (ring == n || column == n) continue;
            // A ring holds n + 1 vertices, so a + n + 1 is the same column one ring up. That
            // vertex is pushed later, before anything reads the faces.
            mesh.faces.push_back({{a, a + n + 2, a + n + 1}});
            mesh.faces.push_back({{a, a + 1, a + n + 2}});
        }
    }
    // A cell at a pole has one triangle with two corners on the pole. Its area is 0 because the
    // pole rings have no width; n = 4 keeps 24 of 32 faces.
    mesh.removeSmallFaces(noArea);
    return mesh;
}

TriMesh makeDisc(float radius, int n) {
    TriMesh mesh;
    if (n < 1) return mesh;
    mesh.vertices().emplace_back();
    for (int k = 0; k <= n; k++) mesh.vertices().push_back(onCircle(radius, k, n, 0));
    for (int k = 0; k < n; k++) mesh.faces.push_back({{0, k + 1, k + 2}});
    mesh.removeSmallFaces(noArea);
    return mesh;
}

TriMesh makeCylinder(float radius, float height, int n, bool capped) {
    TriMesh mesh;
    if (n < 1) return mesh;
    if (capped) mesh.vertices() = {{0, 0, -height / 2}, {0, 0, height / 2}};
    for (int k = 0; k <= n; k++) {
        // Read before the pair is pushed: b is the lower point, b + 1 the upper one, and b + 2 and
        // b + 3 are the next step's pair.
        const int b = mesh.vertexCount();
        mesh.vertices().push_back(onCircle(radius, k, n, -height / 2));
        mesh.vertices().push_back(onCircle(radius, k, n, height / 2));
        if (k == n) break;
        if (capped) mesh.faces.push_back({{0, b + 2, b}});
        mesh.faces.push_back({{b, b + 2, b + 3}});
        mesh.faces.push_back({{b + 3, b + 1, b}});
        if (capped) mesh.faces.push_back({{1, b + 1, b + 3}});
    }
    mesh.removeSmallFaces(noArea);
    return mesh;
}

TriMesh makeGrid(float width, float height, int columns, int rows, float jitter, bool alternate) {
    TriMesh mesh;
    if (columns < 1 || rows < 1) return mesh;
    SinRandom random(1);
    for (int j = 0; j <= rows; j++)
        for (int i = 0; i <= columns; i++) {
            // Border points stay put, so the outline remains a rectangle whatever the jitter.
            const bool inside = i > 0 && i < columns && j > 0 && j < rows;
            const float x = float(i) + (inside ? jitter * float(random.next() - 0.5) : 0);
            const float y = float(j) + (inside ? jitter * float(random.next() - 0.5) : 0);
            mesh.vertices().emplace_back(width * x / float(columns) - width / 2,
                                         height / 2 - height * y / float(rows), 0);
        }
    if (jitter != 0) {
        triangulate(mesh);
        return mesh;
    }
    for (int j = 0; j < rows; j++)
        for (int i = 0; i < columns; i++) {
            // Three columns make rows of four vertices: the cell i = 2, j = 1 has the corners 6,
            // 7, 10 and 11.
            const int c00 = j * (columns + 1) + i, c01 = c00 + 1, c10 = c00 + columns + 1, c11 = c10 + 1;
            const bool turned = alternate && (i + j) % 2;
            mesh.faces.push_back({{c00, c10, turned ? c11 : c01}});
            mesh.faces.push_back({turned ? std::array{c00, c11, c01} : std::array{c01, c10, c11}});
        }
    mesh.buildEdges();
    return mesh;
}

TriMesh makeRectangleMesh(float width, float height, int n, int extraPoints) {
    TriMesh mesh;
    if (n < 2) return mesh;
    std::vector<Vector>& p = mesh.vertices();
    const auto along = [n](float size, int k) { return size * (float(k) / float(n - 1)) - size / 2; };
    for (int k = 0; k < n; k++) p.emplace_back(along(width, k), height / 2, 0);
    // The sides leave out the first and last k, whose corners the two rows already hold; n = 3
    // gives 8 border points.
    for (int k = 1; k < n - 1; k++) p.emplace_back(-width / 2, along(height, k), 0);
    for (int k = 0; k < n; k++) p.emplace_back(-along(width, k), -height / 2, 0);
    for (int k = 1; k < n - 1; k++) p.emplace_back(width / 2, -along(height, k), 0);

    SinRandom random(1);
    const auto inside = [&](float size) { return size * float(0.9 * random.next() - 0.45); };
    // Starting at -4 puts four points inside even when extraPoints is 0.
    for (int k = -4; k < extraPoints; k++) p.push_back({inside(width), inside(height), 0});
    triangulate(mesh);
    return mesh;
}

} // namespace KUtils
