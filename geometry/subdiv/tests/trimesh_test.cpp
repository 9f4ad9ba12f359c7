/*
 * Meshes built in code are compared with counts, areas, volumes and positions known from geometry.
 * A few helpers reduce a mesh to one number, and another checks that faces and edges agree on how
 * they join. The tests of files work in a folder of their own and also hand the readers bytes made
 * up here, whole or damaged. A reader that refuses its input has to leave an empty mesh, whereas
 * loadMesh keeps the old one if it cannot open the file.
 */
#include "geometry/subdiv/trimesh/mesh_files.h"
#include "geometry/subdiv/trimesh/refinement.h"
#include "geometry/subdiv/trimesh/shapes.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <numbers>
#include <random>
#include <set>

namespace KUtils {
namespace {

// Adds up the signed tetrahedra between the origin and each face. On a closed mesh the parts
// outside cancel, wherever the origin lies. An open mesh gives only what its faces span: the tube
// of radius 1 and height 2 has 4 pi / 3, not 2 pi.
double volumeOf(const TriMesh& mesh) {
    double sum = 0;
    for (const TriMeshFace& face : mesh.faces) {
        const auto [a, b, c] = atCorners(mesh.vertices(), face.vertex);
        sum += mixed(a, b, c) / 6.0;
    }
    return sum;
}

double areaOf(const TriMesh& mesh) {
    double sum = 0;
    // The array holds twice the area of each face.
    for (float twice : mesh.shapes[TriMesh::original].faceAreas) sum += twice / 2;
    return sum;
}

int borderCount(const TriMesh& mesh) {
    return int(std::ranges::count_if(mesh.edges, &TriMeshEdge::isBoundary));
}

// Every slot of every face and the edge that it names know each other.
void expectLinked(const TriMesh& mesh) {
    for (int f = 0; f < mesh.faceCount(); f++)
        for (int k = 0; k < 3; k++) {
            const TriMeshFace& face = mesh.faces[f];
            const TriMeshEdge& edge = mesh.edges[face.edge[k]];
            // If the first use is not this face's, the second has to be, or the comparison below
            // fails.
            const TriMeshEdge::Use& use = edge.first.face == f ? edge.first : edge.second;
            // Slot k runs from corner k to the next one, so the previous corner lies opposite:
            // corner 2 for slot 0.
            ASSERT_EQ(std::tuple(use.face, use.slot, use.opposite),
                      std::tuple(f, k, face.vertex[previousCorner(k)]));
            // The ends are compared without order, since two faces of like winding run along their
            // shared edge in opposite directions.
            ASSERT_EQ(std::minmax(edge.from, edge.to),
                      std::minmax(face.vertex[k], face.vertex[nextCorner(k)]));
        }
}

TEST(TriMesh, ShapesHaveTheirSizes) {
    constexpr double pi = std::numbers::pi;
    // The box takes half sizes: 1, 2, 3 give the area 8 * (2 + 3 + 6) = 88 and the volume 8 * 6 =
    // 48. The rectangle follows Euler's formula: 16 border edges and 24 inner points make 16 + 2 *
    // 24 - 2 = 62 faces.
    const struct {
        const char* name;
        TriMesh mesh;
        int faces, borders;
        double area, volume;
    } cases[] = {
        {"box", makeBox(1, 2, 3), 12, 0, 88, 48},
        {"sphere", makeSphere(100, 64), 2 * 64 * 63, 2 * (62 + 2 * 64), 4e4 * pi, 4e6 / 3 * pi},
        {"disc", makeDisc(2, 64), 64, 66, 4 * pi, 0},
        {"tube", makeCylinder(1, 2, 64, false), 128, 130, 4 * pi, 4 * pi / 3},
        {"can", makeCylinder(1, 2, 64, true), 256, 6, 6 * pi, 2 * pi},
        {"grid", makeGrid(3, 2, 3, 4, 0, true), 24, 14, 6, 0},
        {"jittered grid", makeGrid(3, 2, 9, 8, 0.8f, false), 144, 34, 6, 0},
        {"tiny jittered grid", makeGrid(0.03f, 0.02f, 9, 8, 0.8f, false), 144, 34, 6e-4, 0},
        {"rectangle", makeRectangleMesh(4, 3, 5, 20), 16 + 2 * 24 - 2, 16, 12, 0},
    };
    for (const auto& [name, mesh, faces, borders, area, volume] : cases) {
        SCOPED_TRACE(name);
        EXPECT_EQ(mesh.faceCount(), faces);
        EXPECT_EQ(borderCount(mesh), borders);
        // Half a percent leaves room for round shapes made of flat faces; a 64-sided polygon
        // inside a circle lacks about 0.16 percent of its area.
        EXPECT_NEAR(areaOf(mesh), area, area * 0.005);
        // For a flat shape the tolerance is zero, so its volume must come out as exactly 0.
        EXPECT_NEAR(volumeOf(mesh), volume, volume * 0.005);
        expectLinked(mesh);
    }
}

TEST(TriMesh, JitteredGridsAreDelaunay) {
    const TriMesh mesh = makeGrid(3, 2, 9, 8, 0.9f, false);
    const auto angleAt = [&](int vertex, const TriMeshEdge& edge) {
        const std::vector<Vector>& p = mesh.vertices();
        return std::acos(dot(normalize0(p[edge.from] - p[vertex]), normalize0(p[edge.to] - p[vertex])));
    };
    for (const TriMeshEdge& edge : mesh.edges) {
        if (edge.isBoundary()) continue;
        // An edge is Delaunay when the two angles that face it add up to at most pi. The bound is
        // a little higher, for rounding and for four points on one circle.
        EXPECT_LT(angleAt(edge.first.opposite, edge) + angleAt(edge.second.opposite, edge), 3.1417f);
    }
}

TEST(TriMesh, AHullIsClosedAndHoldsAllPoints) {
    TriMesh mesh = makeRandomPoints(300, 4, {1, 2, 3});
    for (const Vector& p : mesh.vertices()) EXPECT_LE(length(p - Vector(1, 2, 3)), 2.001f);
    makeConvexHull(mesh);
    EXPECT_EQ(borderCount(mesh), 0);
    for (int f = 0; f < mesh.faceCount(); f++) {
        const Vector &normal = mesh.shapes[0].faceNormals[f],
                     &corner = mesh.vertices()[mesh.faces[f].vertex[0]];
        // Points may lie in a face's plane but not in front of it, so this also fails if a normal
        // points inwards.
        for (const Vector& p : mesh.vertices()) ASSERT_LT(dot(normal, p - corner), 1e-5f);
    }
    const double volume = volumeOf(mesh);
    // Euler's formula below counts only vertices that faces use, so the points inside the hull
    // have to go first.
    mesh.compactVertices();
    EXPECT_EQ(mesh.vertexCount() - mesh.edgeCount() + mesh.faceCount(), 2);
    EXPECT_EQ(volumeOf(mesh), volume);
}

TEST(TriMesh, StripsHoldEveryFaceOnceWithItsWinding) {
    TriMesh mesh = makeGrid(3, 2, 7, 6, 0.8f, false);
    // The box is not connected to the grid, so one strip cannot run through the whole mesh.
    mesh.append(makeBox(1, 1, 1));
    mesh.buildStrips();
    // Brings the smallest index to the front without changing the winding: 5 2 7 becomes 2 7 5,
    // but its mirror image 7 2 5 becomes 2 5 7.
    const auto turned = [](std::array<int, 3> face) {
        std::ranges::rotate(face, std::ranges::min_element(face));
        return face;
    };
    // Multisets keep duplicates, so a face that is drawn twice makes them differ.
    std::multiset<std::array<int, 3>> wanted, found;
    for (const TriMeshFace& face : mesh.faces) wanted.insert(turned(face.vertex));
    std::vector<int> strip;
    for (int c : mesh.strips) {
        strip.push_back(c);
        if (c == TriMesh::stripEnd) strip.clear();
        if (strip.size() < 3) continue;
        const int a = strip.end()[-3], b = strip.end()[-2];
        // Every second triangle of a strip is wound the other way, hence the swap at even lengths.
        // A strip may open with a doubled vertex to shift this: 4 4 7 9 has no face at its third
        // entry and the face 7 4 9 at its fourth.
        if (a != b) found.insert(turned(strip.size() % 2 ? std::array{a, b, c} : std::array{b, a, c}));
    }
    EXPECT_EQ(found, wanted);
    // A strip for each single face would take four entries, three corners and the end mark.
    EXPECT_LT(mesh.strips.size(), 2 * mesh.faces.size());
}

TEST(TriMesh, DrawsTheChosenSet) {
    struct Drawer : MeshDrawer {
        void drawLine(const Vector& a, const Vector& b, int) override { box.add(a); }
        void drawLineWithNormals(const Vector& a, const Vector&, const Vector& n, const Vector&,
                                 int) override {
            outward += dot(a - Vector(5, 0, 0), n) > 0;
        }
        void drawTriangle(const std::array<Vector, 3>&, const std::array<Vector, 3>& n, int tag) override {
            // The tag tells the two calls apart: a flat face adds 1, while one from drawFaces
            // would add 100 if its first two normals were equal.
            flat += (n[0] == n[1]) * tag;
        }
        StaticBox box;
        int outward = 0, flat = 0;
    } drawer;
    TriMesh mesh = makeBox(1, 1, 1);
    const auto draw = [&] {
        mesh.drawEdges(drawer, 0, TriMesh::transformed);
        mesh.drawEdgesWithNormals(drawer, 0, TriMesh::transformed);
        mesh.drawFaces(drawer, 100, TriMesh::transformed);
        mesh.drawFlatFaces(drawer, 1, TriMesh::transformed);
    };
    draw();
    // The transformed set draws nothing until transform has filled it.
    EXPECT_TRUE(drawer.box.isEmpty());
    mesh.transform({Matrix::identity(), {5, 0, 0}});
    draw();
    // Moved by 5, the box begins at x = 4. It has 18 edges, counting the diagonals of its 6 sides,
    // and 12 faces.
    EXPECT_EQ(std::tuple(drawer.box.min[0], drawer.outward, drawer.flat), std::tuple(4, 18, 12));
    // The bounds are still those of the original set.
    EXPECT_EQ(mesh.getBounds().max[0], 1);
}

// A box whose sides are quads between visible edges.
TriMesh quadBox() {
    TriMesh box = makeBox(1, 1, 1);
    // A value of 0 becomes 1, which is visible, and the diagonal's -1 stays -1.
    for (TriMeshFace& face : box.faces) face.edgeValue = face.edgeValue * 2 + Vector(1, 1, 1);
    // Edges take their visibility from the values of the faces, so they must be built again.
    box.buildEdges();
    return box;
}

TEST(TriMesh, SplitsKeepTheShape) {
    TriMesh fans = quadBox();
    fans.splitHiddenDiagonals();
    const TriMesh quarters = splitFourWay(quadBox());
    // Fans put 4 faces on each of 6 sides; quartering makes 12 * 4 = 48 faces with 48 * 3 / 2 = 72
    // edges.
    EXPECT_EQ(std::tuple(fans.faceCount(), quarters.faceCount(), quarters.edgeCount()),
              std::tuple(24, 48, 72));
    for (const TriMesh& mesh : {fans, quarters}) {
        expectLinked(mesh);
        EXPECT_EQ(borderCount(mesh), 0);
        EXPECT_NEAR(volumeOf(mesh), 8, 1e-5);
    }
    // The 6 diagonals fall into 12 halves, and each of the 12 old faces gains one hidden edge
    // beside its diagonal.
    EXPECT_EQ(std::ranges::count(quarters.edges, false, &TriMeshEdge::visible), 24);

    TriMesh lone;
    ASSERT_TRUE(readText(lone, "3 (0 0 0) (2 0 0) (0 2 0) 1 (0 1 2) (-1 -1 -1)", 1));
    EXPECT_EQ(refineOnce(lone).vertices()[3], Vector(1, 0, 0)) << "a hidden border is a border";
    lone.splitHiddenDiagonals();
    EXPECT_EQ(lone.faceCount(), 1);
}

TEST(TriMesh, RefinementFollowsLoop) {
    TriMesh octahedron;
    octahedron.vertices() = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-1, 0, 0}, {0, -1, 0}, {0, 0, -1}};
    makeConvexHull(octahedron);
    for (TriMeshFace& face : octahedron.faces) face.edgeValue = {1, 1, 1};
    octahedron.buildEdges();

    const TriMesh once = refineOnce(octahedron);
    // Loop's weight for valence 4 is 5/8 - (3/8)^2 = 0.484375. The four neighbours cancel out, so
    // only the vertex's own share is left.
    EXPECT_NEAR(once.vertices()[0].length(), 1 - 0.484375, 1e-6);
    // The first new vertex is 3/8 of both ends of its edge; the two far corners are opposite
    // points and cancel out.
    EXPECT_NEAR(once.vertices()[6].length(), 0.375 * std::sqrt(2), 1e-6);
    TriMesh relaxed = splitFourWay(octahedron), limit = refineMesh(octahedron, 3);
    relaxVertices(relaxed);
    EXPECT_NEAR(length(relaxed.vertices()[0] - once.vertices()[0]), 0, 1e-6);
    projectToLimit(limit);
    // Refinement does not move the limit surface, so this is the limit of the unrefined corner
    // too, whatever the number of steps.
    EXPECT_NEAR(limit.vertices()[0].length(), 0.436364, 1e-6);

    const std::vector<Vector> quads = refineOnce(quadBox()).vertices();
    EXPECT_THAT(quads, testing::Contains(Vector(0, 0, 1)));
    // The ends average to (1, 0, 1), and the middles of the far sides, (1, 0, -1) and (-1, 0, 1),
    // cancel out: 3/4 of the first is left.
    EXPECT_THAT(quads, testing::Contains(Vector(0.75f, 0, 0.75f)));
}

class MeshFiles : public testing::Test {
protected:
    ~MeshFiles() override { std::filesystem::remove_all(folder); }
    std::string path(const char* name) const { return folder / name; }
    const std::filesystem::path folder = [] {
        // mkdtemp writes the folder's name over the X's, so it needs a buffer that can be changed.
        std::string name = testing::TempDir() + "meshXXXXXX";
        return std::string(mkdtemp(name.data()));
    }();
};

// Joins the numbers as they lie in memory. Their types set the sizes, so a 16-bit field needs a
// uint16_t and not a plain literal.
template<class... Numbers> std::string bytesOf(Numbers... numbers) {
    return (std::string(reinterpret_cast<const char*>(&numbers), sizeof numbers) + ...);
}
std::string chunk(uint16_t id, const std::string& data) {
    // The length counts the header too, 2 bytes of id and 4 of length: "1234" makes a chunk of
    // length 10.
    return bytesOf(id, uint32_t(data.size() + 6)) + data;
}
// One triangle at height z. lastVertex is its third corner, so 3 names a vertex that is not there.
std::string object3DS(const std::string& name, float z, uint16_t lastVertex) {
    using Short = uint16_t;
    const std::string vertices = chunk(0x4110, bytesOf(Short(3), 0.f, 0.f, z, 1.f, 0.f, z, 0.f, 1.f, z));
    const std::string faces =
        chunk(0x4120, bytesOf(Short(1), Short(0), Short(1), lastVertex, Short(7)) + chunk(0x4130, "red"));
    return chunk(0x4000,
                 name + '\0' + chunk(0x4100, vertices + faces + chunk(0x4140, bytesOf(Short(1), 0.f, 0.f))));
}
std::string file3DS(const std::string& objects) {
    return chunk(0x4D4D, chunk(2, "1234") + chunk(0x3D3D, objects));
}

TEST_F(MeshFiles, AreWrittenAndRead) {
    const TriMesh box = makeBox(1, 2, 3);
    EXPECT_THAT(writeText(box, 2), testing::StartsWith("8\n(-2 -4 -6)\n(2 -4 -6)\n(-2 -4 6)\n"));
    EXPECT_THAT(writeText(box, 2), testing::HasSubstr("\n12\n(0 1 2) (0 -1 0)\n"));
    EXPECT_EQ(saveText(box, path("box.txt").c_str(), 2), 0);
    EXPECT_NE(saveText(box, path("no/box.txt").c_str(), 2), 0);

    TriMesh mesh;
    ASSERT_TRUE(loadMesh(mesh, path("box.txt").c_str(), 0.5f));
    EXPECT_EQ(mesh.vertices(), box.vertices());
    // The content is good text, so only the extension can make the load fail, in capitals as well.
    std::filesystem::copy(path("box.txt"), path("box.PLY"));
    EXPECT_FALSE(loadMesh(mesh, path("box.PLY").c_str(), 1));
    EXPECT_FALSE(loadMesh(mesh, path("missing").c_str(), 1));
    EXPECT_EQ(std::pair(mesh.faceCount(), mesh.edgeCount()), std::pair(12, 18));

    // The second name has the greatest length that fits, 19 characters and a zero. Its height of 5
    // shows which object was kept, and that the scale of 2 is not applied.
    std::ofstream(path("two.3DS")) << file3DS(object3DS("first", 1, 2) +
                                              object3DS("nineteen_characters", 5, 2));
    ASSERT_TRUE(loadMesh(mesh, path("two.3DS").c_str(), 2));
    EXPECT_EQ(writeText(mesh, 1), "3\n(0 0 5)\n(1 0 5)\n(0 1 5)\n1\n(0 1 2) (1 1 1)\n");

    // Covers hexadecimal and octal integers, a plus sign, an exponent, a bare fraction and
    // brackets without space between them.
    ASSERT_TRUE(readText(mesh, "0x3(0 0 0)\n(+1e1\t0 0)( 0 -.5 0 )01(0 1 02)(1 1 1)", 1));
    EXPECT_EQ(mesh.vertices()[1] + mesh.vertices()[2], Vector(10, -0.5f, 0));
}

TEST_F(MeshFiles, ThatAreDamagedGiveAnEmptyMesh) {
    TriMesh mesh;
    for (const char* text : {"", "rubbish", "-1 0", "2000000000 (0 0 0)", "1 (0 0 0) 1 (0 0 1) (1 1 1)",
                             "1 (0 0 0) 1 (0 0 -1) (1 1 1)", "1 (0 0 0) 1 (0 0 0) (1 1", "1 (0 0 --1) 0"}) {
        // The mesh starts out full, so that the failed read has to empty it.
        mesh = makeBox(1, 1, 1);
        EXPECT_FALSE(readText(mesh, text, 1)) << text;
        EXPECT_EQ(mesh.vertexCount() + mesh.faceCount() + mesh.edgeCount(), 0);
    }
    const std::string good = file3DS(object3DS("a", 0, 2));
    // In turn: a length shorter than the header, a missing last byte, a face with an unknown
    // vertex, and a list shorter than its count.
    for (const std::string& bytes : {bytesOf(uint16_t(1), uint32_t(0)), good.substr(0, good.size() - 1),
                                     file3DS(object3DS("a", 0, 3)), chunk(0x4110, bytesOf(uint16_t(9), 1.f))})
        EXPECT_FALSE(read3DS(mesh, bytes));

    // The fixed seed repeats the same damage in each run.
    std::mt19937 random(1);
    for (int i = 0; i < 5000; i++) {
        std::string bytes = good, text = writeText(makeBox(1, 1, 1), 1);
        bytes[random() % bytes.size()] = char(random());
        // These characters occur in numbers and brackets, so many damaged texts get past the first
        // checks.
        text[random() % text.size()] = "0189-x( "[random() % 8];
        // Some damage leaves the input readable, so only a refusal says what the mesh must hold.
        if (!read3DS(mesh, bytes)) {
            ASSERT_EQ(mesh.faceCount(), 0);
        }
        if (!readText(mesh, text, 1)) {
            ASSERT_EQ(mesh.faceCount(), 0);
        }
    }
}

} // namespace
} // namespace KUtils
