/*
 * Takes meshes built in memory through KeloMeshFile and checks what comes out: the bytes of a
 * saved file, the records read back from one, or single voxels. The fixture gives its tests a
 * folder, settings and an empty file object of their own. In the saved files the preview stands
 * behind the meshes, as the last voxel. The last test does without files and checks the stored
 * form of one KeloMeshData.
 */
#include "scenedata/export/kelo_mesh_file.h"

#include "scenedata/klmesh/tests/mesh_files.h"
#include "scenedata/values/tests/bytes.h"
#include "sdk/text/wide_text.h"

#include <gmock/gmock.h>
#include <zlib.h>

using namespace KUtils;
using namespace OrlKeloCore;
using testing::ElementsAre;

namespace {

// The unit square as two triangles that share the edge from vertex 0 to 2. Map channel 1 repeats
// its vertices and faces, so the texture indices run from 0 to 3.
std::shared_ptr<KeloMeshData> square(int firstID = 3, int secondID = 5) {
    auto data = std::make_shared<KeloMeshData>();
    data->setup(true, false, true, false);
    for (const Vector& p : {Vector(0, 0, 0), Vector(1, 0, 0), Vector(1, 1, 0), Vector(0, 1, 0)})
        data->addVertex(p);
    data->addFace(0, 1, 2);
    data->addFace(0, 2, 3);
    data->addFaceMtlID(firstID);
    data->addFaceMtlID(secondID);
    const auto uv = std::make_shared<GeomMapChannel>(1);
    uv->tverts->table() = data->vertices->table();
    uv->faces->table() = data->faces->table();
    data->map_channels->add(uv);
    return data;
}

// A zigzag in which y alternates between 0 and 1. Every triangle has base 2 and height 1, so all
// have the same area and none is degenerate.
std::shared_ptr<KeloMeshData> strip(int faces) {
    auto data = std::make_shared<KeloMeshData>();
    data->setup(false, false, false, false);
    for (int i = 0; i < faces + 2; i++) data->addVertex({float(i), float(i % 2), 0});
    for (int i = 0; i < faces; i++) data->addFace(i, i + 1, i + 2);
    return data;
}

struct ProxyExport : testing::Test {
    TestFolder folder;
    const std::string path = folder / "proxy.klmesh";
    MeshExportSettings settings{narrowToWide(path)};
    KeloMeshFile file;
};

TEST_F(ProxyExport, WritesTheKnownBytes) {
    file.addMesh(square());
    ASSERT_TRUE(file.save(settings));
    EXPECT_EQ(file.getNumVoxels(), 1) << "the preview does not stay";
    const std::string bytes = contentOf(path);
    // A header of 19 bytes, the mesh from 19, the preview from 245, and the tables from 331: a
    // count of 4 bytes and two entries of 36 end at 407.
    ASSERT_EQ(bytes.size(), 407u);
    const Bytes box(0.f, 0.f, 0.f, 1.f, 1.f, 0.f);
    EXPECT_EQ(bytes.substr(0, 19), std::string("klmesh", 7) + Bytes(4096u, uint64_t(331)).text);
    EXPECT_EQ(bytes.substr(225, 20), Bytes(0xfe000022u, 0x29u, 0x80035u, 0xfe000bdbu, 0x7f9u).text);
    EXPECT_EQ(bytes.substr(323),
              Bytes(0xbe800021u, 0x23u, 2u, uint64_t(19), box, 1u, uint64_t(245), box, 2u).text);
    // Covers the channel data too, which the comparisons above leave out.
    EXPECT_EQ(crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), 407), 0x4e0aa5bbu);
}

TEST_F(ProxyExport, ReadsBackWhatItWrote) {
    const std::shared_ptr<KeloMeshData> data = square();
    data->name = "Tür";
    data->normals = std::make_shared<DefSerialVectorListParam>("normals");
    data->face_normals = std::make_shared<DefSerialIntListParam>("face_normals");
    // One normal for each corner of the two faces: they can't be matched to the four vertices by
    // number and need index triples of their own.
    for (int i = 0; i < 6; i++) data->addNormal({float(i), 0, 1}); // more than vertices
    data->addFaceNormal(0, 1, 2);
    data->addFaceNormal(3, 4, 5);
    file.addMesh(data, nullptr, {"oak", "", "brass"});
    file.addMesh(strip(1));
    ASSERT_TRUE(file.save(settings));
    const std::string first = contentOf(path);

    KeloMeshFile read;
    ASSERT_TRUE(read.load(settings.outputPath));
    ASSERT_EQ(read.getNumVoxels(), 3);
    const VoxelRecord record = read.getVoxelRecord(0);
    EXPECT_EQ(storedForm(*record.data), storedForm(*data));
    EXPECT_EQ(record.name, "Tür");
    EXPECT_THAT(record.names, ElementsAre("oak", "", "brass"));
    EXPECT_EQ(read.findVoxel(read.getPreviewRecord()), 2);
    // The preview was loaded as a record like the others. Saving has to replace it, or the file
    // would get a fourth voxel.
    ASSERT_TRUE(read.save(settings));
    EXPECT_EQ(contentOf(path), first) << "one preview, and nothing lost";
    EXPECT_FALSE(read.load(L"/no/such.klmesh"));
}

TEST_F(ProxyExport, SavesWhatComesAfterAnEmptyFrame) {
    writeMeshFile(path, {{}, {triangleAt(0)}});
    ASSERT_TRUE(file.load(settings.outputPath));
    EXPECT_EQ(file.getNumVoxels(), 1);
    EXPECT_TRUE(file.save(settings));
}

// Each face can be recognised in whatever piece it lands: its place in the grid gives its cell,
// texture u is the number of the vertex, and the material id is that of the cell modulo 7.
TEST_F(ProxyExport, CutsALargeMeshIntoPieces) {
    constexpr int side = 400; // 320,000 faces
    const auto data = std::make_shared<KeloMeshData>();
    data->setup(true, false, true, true);
    const auto uv = std::make_shared<GeomMapChannel>(1);
    for (int i = 0; i < (side + 1) * (side + 1); i++) {
        data->addVertex({float(i % (side + 1)), float(i / (side + 1)), 0});
        data->addNormal({0, 0, 1});
        uv->tverts->table().append({float(i), 0, 0});
    }
    for (int i = 0; i < side * side; i++) {
        // A row has 401 vertices but 400 cells: cell 400 is the first of row 1 and starts at
        // vertex 401, with 802 above it.
        const int corner = i / side * (side + 1) + i % side, above = corner + side + 1;
        data->addFace(corner, corner + 1, above + 1);
        data->addFace(corner, above + 1, above);
        data->addFaceMtlID(i % 7);
        data->addFaceMtlID(i % 7);
    }
    uv->faces->table() = data->faces->table();
    data->map_channels->add(uv);
    file.addMesh(data, "field");
    ASSERT_TRUE(file.save(settings));

    DefMeshFile written;
    ASSERT_TRUE(written.loadFile(path.c_str()));
    ASSERT_EQ(written.getNumVoxels(), 3);
    std::vector<bool> found(side * side * 2);
    for (int piece = 0; piece < 2; piece++) {
        const HeldVoxel voxel(written, piece);
        EXPECT_EQ(voxel->getNumFaces(), side * side);
        EXPECT_LT(voxel->get<Vector>(vertexChannel).size(), 1.01 * side * side / 2);
        for (int face = 0; face < voxel->getNumFaces(); face++) {
            const CornerValues p = *voxel->getCorners(vertexChannel, faceChannel, face);
            const int cell = int(p[0].y) * side + int(p[0].x);
            // Both triangles of a cell start at its lower left corner, and the second goes up
            // first, which gives it the odd slot. The two pieces have just as many faces as there
            // are slots, so a face that came twice would leave another slot empty.
            found[size_t(2 * cell + (p[1].y > p[0].y))] = true;
            ASSERT_EQ((*voxel->getMapCorners(1, face))[2].x, p[2].y * (side + 1) + p[2].x);
            ASSERT_EQ(voxel->getFaceInfo(face).materialID, cell % 7);
        }
    }
    EXPECT_EQ(std::ranges::count(found, false), 0);
}

TEST_F(ProxyExport, WritesTheChannelsThatAMeshHas) {
    const auto channelsOf = [&](const std::shared_ptr<KeloMeshData>& data) {
        file.clear();
        file.addMesh(data);
        const HeldVoxel voxel(file, 0);
        std::vector<int> ids;
        for (const MeshChannel& channel : voxel->getChannels()) ids.push_back(channel.id);
        return ids;
    };
    EXPECT_THAT(channelsOf(strip(1)), ElementsAre(0, 1));
    const std::shared_ptr<KeloMeshData> smooth = square()->clone();
    EXPECT_THAT(channelsOf(smooth), ElementsAre(0, 1, 6, 1001, 2001)) << "its list of normals is empty";
    // One normal more than there are vertices, and no indices for them: normals then go by vertex
    // number, and the fifth is dropped.
    for (int i = 0; i < 5; i++) smooth->addNormal({0, 0, 1});
    EXPECT_THAT(channelsOf(smooth), ElementsAre(0, 4, 1, 5, 6, 1001, 2001));
    const HeldVoxel voxel(file, 0);
    EXPECT_EQ(voxel->get<Vector>(normalChannel).size(), 4u);
    EXPECT_EQ(voxel->get<IndexTriple>(faceNormalChannel)[1], (IndexTriple{0, 2, 3}));
    EXPECT_FALSE(file.getVoxel(1));
    EXPECT_EQ(file.getVoxelFlags(-1), ~0u);
    EXPECT_EQ(file.getVoxelBBox(-1).max[2], 1e20f);
}

TEST_F(ProxyExport, KeepsTheOldFileWhenAMeshIsUnsound) {
    // In order: no faces, no vertices, a negative index, an infinite coordinate, a null map
    // channel, three texture vertices where a face uses index 3, and map channel 1000. Its
    // vertices would get the id 1000 + 1000 = 2000, where the ids of map faces begin.
    const std::function<void(KeloMeshData&)> faults[] = {
        [](KeloMeshData& data) { data.faces = nullptr; },
        [](KeloMeshData& data) { data.vertices->table().setCount(0); },
        [](KeloMeshData& data) { data.faces->table()[2] = -1; },
        [](KeloMeshData& data) { data.vertices->table()[0].x = INFINITY; },
        [](KeloMeshData& data) { data.map_channels->add(nullptr); },
        [](KeloMeshData& data) { data.map_channels->getChannel(0)->tverts->table().setCount(3); },
        [](KeloMeshData& data) { data.map_channels->getChannel(0)->number = 1000; },
    };
    std::ofstream(path) << "old";
    EXPECT_FALSE(file.save(settings)) << "nothing to save";
    for (const auto& fault : faults) {
        const std::shared_ptr<KeloMeshData> data = square();
        fault(*data);
        file.clear();
        file.addMesh(square());
        file.addMesh(data);
        EXPECT_FALSE(file.save(settings)) << &fault - faults;
        EXPECT_EQ(contentOf(path), "old");
    }
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path), {}), 1);
}

TEST_F(ProxyExport, ThinsOutThePreview) {
    // Without a fixed count, 5000 faces give 5000^(2/3), about 292.4, and 293 are expected; a mesh
    // of 50 keeps 49, not about 14. Of 1000 fixed faces, meshes of 10 and 9990 have shares of 1
    // and 999.
    const struct {
        std::vector<int> meshes;
        int fixed, faces;
    } cases[] = {{{50}, 0, 49},
                 {{5000}, 0, 293},
                 {{1, 1}, 0, 1},
                 {{10, 9990}, 1000, 1 + 998},
                 {{10001, 50}, 20000, 10000}};
    for (const auto& one : cases) {
        file.clear();
        for (int faces : one.meshes) file.addMesh(strip(faces));
        settings.fixedPreviewFaces = one.fixed;
        settings.previewFaceCount = one.fixed;
        VoxelRecord preview;
        ASSERT_TRUE(file.makePreviewRecord(preview, settings));
        EXPECT_EQ(preview.data->faces->table().count(), 3 * one.faces) << one.meshes[0];
        // As many vertices as indices: the faces of a preview share none.
        EXPECT_EQ(preview.data->vertices->table().count(), 3 * one.faces);
    }
}

TEST_F(ProxyExport, RenumbersMaterials) {
    std::map<int, int> changes;
    file.addMesh(strip(1));
    EXPECT_EQ(file.cleanMaterialIds(changes), -1);
    const std::shared_ptr<KeloMeshData> twice = square(9, 2);
    for (const auto& data : {twice, twice, square(0, 5)}) file.addMesh(data);
    std::map<int, std::wstring> names;
    EXPECT_TRUE(file.makeDefaultMultiMaterial(names, L"_ID_"));
    EXPECT_EQ(names,
              (std::map<int, std::wstring>{{0, L"_ID_0"}, {2, L"_ID_2"}, {5, L"_ID_5"}, {9, L"_ID_9"}}));
    // The ids 0, 2, 5 and 9 become 0 to 3, and 0 is not in the map as it stays. Since 5 becomes 2
    // and 2 becomes 1, an id must be looked up once, by its old value: chained, 5 would end as 1.
    EXPECT_EQ(file.cleanMaterialIds(changes), 4);
    EXPECT_EQ(changes, (std::map<int, int>{{2, 1}, {5, 2}, {9, 3}}));
    std::set<int> ids;
    file.collectMaterialIds(ids);
    EXPECT_THAT(ids, ElementsAre(0, 1, 2, 3));
}

TEST(MeshData, IsStoredListByList) {
    const Bytes vertices(version(1), 1u, 12u, 12u, 1.f, 2.f, 3.f, "vertices");
    const Bytes ids(version(1), 1u, 4u, 4u, 7, "face_mtlIDs");
    const Bytes stored(version(1), true, vertices, false, false, false, true, ids, false);
    const std::shared_ptr<KeloMeshData> data = square();
    ASSERT_TRUE(readsWhole(*data, stored));
    // The square had faces and a map channel before. Reading replaces them, too: a list whose flag
    // is false becomes null.
    EXPECT_TRUE(!data->faces && !data->map_channels && data->face_mtlIDs->table()[0] == 7);
    EXPECT_EQ(storedForm(*data), stored.text);
    EXPECT_TRUE(refuses(*data, Bytes(version(2), true, vertices)));
    EXPECT_TRUE(refuses(*data, Bytes(version(1), true, ids)));
}

} // namespace
