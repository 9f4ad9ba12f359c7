/*
 * Tests how mesh files are read, written, damaged and shared, and also the object table, the
 * animation frames and the block of names. Bytes reach a file in two ways: the helpers at the top
 * lay out header, tables and voxels by hand, so that one number can be wrong, while TestVoxel and
 * writeMeshFile go through the library's own writer. The fixture's load() takes either and reuses
 * one path and one DefMeshFile. places() then reduces the loaded file to the x of each voxel's
 * first vertex, so the tests give their voxels different x to tell them apart.
 */
#include "scenedata/klmesh/tests/mesh_files.h"

#include "scenedata/klmesh/mesh_sets.h"
#include "scenedata/klmesh/object_table.h"
#include "scenedata/values/tests/bytes.h"
#include "sdk/files/memory_stream.h"

#include <gmock/gmock.h>
#include <zlib.h>

#include <thread>

using namespace KUtils;
using testing::ElementsAre;

namespace {

// Takes the text as it is. Bytes(text) would put a word with its length in front, which packed
// data need and a file's first bytes must not have.
Bytes raw(std::string text) {
    Bytes bytes;
    bytes.text = std::move(text);
    return bytes;
}
// 7 bytes with the closing zero, 4 of version and 8 for the position of the tables make 19, so the
// first voxel behind this header is at 19.
Bytes header(uint32_t version, uint64_t tables) { return raw({"klmesh", 7}).with(version, tables); }
// 8 bytes of position, six floats of box and a word of flags: 36 bytes. Flags other than 0 make
// places() look into the voxel.
Bytes entry(uint64_t offset) { return Bytes(offset, 0.f, 0.f, 0.f, 1.f, 1.f, 0.f, 1u); }
// `size` is that of one element: three vertices of 12 bytes take 36. Id 0 is for vertices and 1
// for faces; the flag 0x10 goes with packed data.
Bytes channel(uint32_t size, uint32_t count, int id, uint32_t flags = 0) {
    return Bytes(size, count, uint16_t(id), uint16_t(0), flags);
}
// One frame with one voxel. The tables stand behind the voxel, so their position follows from its
// length.
Bytes fileOf(const Bytes& voxel) { return header(4096, 19 + voxel.text.size()).with(voxel, 1u, entry(19)); }

// compressBound gives the room for the worst case, and compress sets `length` to what it used. The
// rest is cut off, and Bytes puts the remaining length before the stream.
Bytes packed(const Bytes& bytes) {
    std::string out(compressBound(bytes.text.size()), 0);
    uLongf length = out.size();
    compress(reinterpret_cast<Bytef*>(out.data()), &length, reinterpret_cast<const Bytef*>(bytes.text.data()),
             bytes.text.size());
    return Bytes(out.substr(0, length));
}

const Bytes corners(0.f, 0.f, 0.f, 1.f, 0.f, 0.f, 0.f, 1.f, 0.f);
// The number of channels, their headers, the data in the same order, and a closing word per
// channel: 4 + 2 * 16 + 12 + 36 + 2 * 4 = 92 bytes.
const Bytes triangle(2u, channel(12, 1, 1, 0x400), channel(12, 3, 0), 0u, 1u, 2u, corners, 7u, 7u);

struct MeshFiles : testing::Test {
    bool load(const Bytes& bytes) {
        // The stream is a temporary that closes at the end of this statement, so the bytes are in
        // the file before loadFile opens it.
        std::ofstream(path, std::ios::binary) << bytes.text;
        return file.loadFile(path.c_str());
    }
    void load(const TestFrames& frames) {
        writeMeshFile(path, frames);
        // A failed ASSERT leaves only this helper; the test that called it goes on.
        ASSERT_TRUE(file.loadFile(path.c_str()));
    }
    // Where the voxels of each frame begin; -1 for one that shows nothing.
    std::vector<std::vector<float>> places() {
        std::vector<std::vector<float>> all(size_t(file.getNumFrames()));
        for (size_t frame = 0; frame < all.size(); frame++) {
            // Voxel numbers count within the current frame, so it is set before the voxels are
            // counted.
            file.setCurrentFrame(float(frame));
            for (int i = 0; i < file.getNumVoxels(); i++) {
                const HeldVoxel voxel(file, i);
                EXPECT_EQ(voxel->index, i);
                all[frame].push_back(file.getVoxelFlags(i) ? voxel->get<Vector>(vertexChannel)[0].x : -1);
            }
        }
        return all;
    }
    using Places = std::vector<std::vector<float>>;

    // `path` is built from the folder and must come after it. Members go in reverse order, so
    // `file` is gone before the folder is removed.
    TestFolder folder;
    const std::string path = folder / "mesh.klmesh";
    DefMeshFile file;
};

TEST_F(MeshFiles, AreKnownByHeaderAndTables) {
    constexpr int refused = -1;
    const uint64_t end = 19 + triangle.text.size();
    const Bytes table(1u, entry(19));
    // A count of 0 ends the tables, so the second case has two frames although a third table
    // follows. The old header takes 4 + 8 = 12 bytes, 7 fewer than the other: its voxel is at 12
    // and its tables at end - 7.
    const struct {
        const char* name;
        Bytes bytes;
        int frames;
    } cases[] = {
        {"one table", fileOf(triangle), 1},
        {"two tables, an end and more", header(4096, end).with(triangle, table, table, 0u, table), 2},
        {"the old header", raw("kelo").with(end - 7, triangle, 1u, entry(12)), 1},
        {"version 0", header(0, end).with(triangle, table), 1},
        {"no frames", header(4096, 19).with(0u), 0},
        {"a later version", header(4097, end).with(triangle, table), refused},
        {"another file", raw("klmash").with('\0', 4096u, end, triangle, table), refused},
        {"nothing", Bytes(), refused},
        {"never finished", header(4096, 0).with(triangle), refused},
        {"no table", header(4096, end).with(triangle), refused},
        {"tables behind the end", header(4096, ~uint64_t(0)).with(triangle, table), refused},
        {"a table cut short", header(4096, end).with(triangle, table, 2u, entry(19)), refused},
        {"a count beyond the file", header(4096, end).with(triangle, 0x7fffffffu, entry(19)), refused},
        {"a voxel behind the end", header(4096, end).with(triangle, 1u, entry(1 << 20)), refused},
        {"a box that is none", header(4096, end).with(triangle, 1u, uint64_t(19), Bytes(NAN).times(6), 1u),
         refused},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        EXPECT_EQ(load(one.bytes), one.frames != refused);
        // A refused load leaves no frames at all, and asking for the box of a voxel that is not
        // there gives an empty one.
        EXPECT_EQ(places(), Places(size_t(std::max(one.frames, 0)), {0}));
        EXPECT_EQ(file.getVoxelBBox(0).isEmpty(), one.frames <= 0);
    }
    EXPECT_FALSE(file.loadFile(folder.path.c_str()));
    // What follows the last dot decides: x.ABC is refused, but x.abc.klmesh is taken, and so is a
    // name without a dot.
    for (const char* name : {"", "x.ABC", static_cast<const char*>(nullptr)}) EXPECT_FALSE(newMeshFile(name));
    for (const char* name : {"abc", "x.abc.klmesh"}) EXPECT_TRUE(newMeshFile(name));
}

TEST_F(MeshFiles, GiveWhatCanBeReadOfADamagedVoxel) {
    const Bytes vertices = channel(12, 3, 0), face(0u, 1u, 2u);
    const auto withFaces = [&](const Bytes& faceHeader, const Bytes& data) {
        return Bytes(2u, vertices, faceHeader, corners, data, 0u, 0u);
    };
    // 12 * 0x15555556 is 2^32 + 8, which 32 bits would keep as 8, less than the 12 bytes that are
    // there. 12 * 2^27 is about 1.6 GB, claimed for a stream of one face. "Other elements" has the
    // right 12 bytes, but as three elements of 4.
    const struct {
        const char* name;
        Bytes voxel;
        size_t vertices;
        int faces;
    } cases[] = {
        {"whole", triangle, 3, 1},
        {"whole and packed", withFaces(channel(12, 1, 1, 0x10), packed(face)), 3, 1},
        {"packed very well", withFaces(channel(12, 99999, 1, 0x10), packed(face.times(99999))), 3, 99999},
        {"more channels than bytes", Bytes(0xffffffffu, vertices), 0, 0},
        {"a size that wraps around", withFaces(channel(12, 0x15555556, 1), face), 3, 0},
        {"a size that the stream does not hold", withFaces(channel(12, 1 << 27, 1, 0x10), packed(face)), 3,
         0},
        {"a longer stream", withFaces(channel(12, 1, 1, 0x10), packed(face.times(2))), 3, 0},
        {"no zlib stream", withFaces(channel(12, 1, 1, 0x10), Bytes(std::string("twelve bytes"))), 3, 0},
        {"a length beyond the file", withFaces(channel(12, 1, 1, 0x10), Bytes(0xfffffff0u)), 3, 0},
        {"other elements", withFaces(channel(4, 3, 1), face), 3, 0},
        {"an index beyond the vertices", withFaces(channel(12, 1, 1), Bytes(0u, 1u, 3u)), 3, 0},
        {"faces without vertices", Bytes(1u, channel(12, 1, 1), face, 0u), 0, 0},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        int told = 0;
        file.onDamagedVoxel = [&](int) { told++; };
        ASSERT_TRUE(load(fileOf(one.voxel)));
        const HeldVoxel voxel(file, 0);
        EXPECT_EQ(voxel->get<Vector>(vertexChannel).size(), one.vertices);
        EXPECT_EQ(voxel->getNumFaces(), one.faces);
        // Damage is told once, and a voxel counts as damaged here when its faces are lost, even if
        // its vertices could be read.
        EXPECT_EQ(told, one.faces ? 0 : 1);
        // What a voxel keeps is bound to the faces it really has, not to the count in its header.
        EXPECT_LT(voxel->getMemUsage(), 12u * size_t(one.faces) + 1000);
        EXPECT_EQ(file.saveToFile((folder / "copy").c_str()), one.faces > 0)
            << "a copy must not hide the damage";
    }
}

TEST_F(MeshFiles, OutliveBeingCutShort) {
    load({{triangleAt(0), triangleAt(1)}});
    // The tables were read by load(), so voxel 1 is still known. Voxel 0 begins at 19 and has 36
    // bytes before its data, so voxel 1 lies wholly behind the cut.
    std::filesystem::resize_file(path, 30);
    EXPECT_TRUE(HeldVoxel(file, 1)->isDamaged());
}

TEST_F(MeshFiles, AreStreamedFrameByFrameAndContinued) {
    load({{triangleAt(0), triangleAt(1)}, {triangleAt(2)}});
    EXPECT_EQ(places(), (Places{{0, 1}, {2}}));
    // Count and two entries of the first frame, count and one entry of the second, then the 0 that
    // ends the tables: 120 bytes at the end of the file.
    const size_t tables = 4 + 2 * 36 + 4 + 36 + 4;
    const std::string before = contentOf(path);
    EXPECT_EQ(before.substr(0, 19), header(4096, before.size() - tables).text);

    // The first new frame stands apart from the old last one. An empty frame between others is
    // kept by a voxel that shows nothing, while the empty one at the end is dropped.
    writeMeshFile(path, {{triangleAt(3)}, {}, {triangleAt(4)}, {}}, true);
    ASSERT_TRUE(file.loadFile(path.c_str()));
    EXPECT_EQ(places(), (Places{{0, 1}, {2}, {3}, {-1}, {4}}));
    EXPECT_EQ(contentOf(path).substr(before.size() - tables, 4), Bytes(2u).text) << "over the old tables";

    // A file that was written whole takes more voxels into its frame.
    file.setCurrentFrame(1);
    // Only the current frame is saved, the one with the voxel at 2. The voxel at 5 then joins it,
    // whereas in the streamed file above the voxel at 3 got a frame of its own.
    ASSERT_TRUE(file.saveToFile(path.c_str()));
    writeMeshFile(path, {{triangleAt(5)}}, true);
    ASSERT_TRUE(file.loadFile(path.c_str()));
    EXPECT_EQ(places(), (Places{{2, 5}}));

    writeMeshFile(path, {});
    EXPECT_EQ(contentOf(path), header(4096, 19).with(0u, 0u).text);
}

TEST_F(MeshFiles, TellOfEveryWriteThatFails) {
    load({{triangleAt(0), triangleAt(1)}});
    // The streamed file closes with a word of 4 bytes that writeToStream does without, so a buffer
    // of `whole` + 1 bytes is enough. Nothing is expected of a buffer that would be filled
    // exactly.
    const auto whole = int64_t(contentOf(path).size()) - 4;
    for (int64_t room = 1; room <= whole + 1; room++) {
        PBufStream stream;
        stream.allocate(room);
        stream.open();
        if (room != whole) {
            EXPECT_EQ(file.writeToStream(&stream), room > whole) << room;
        }
    }
    // On Linux this device can be opened but takes no bytes, so the failure shows only in writing
    // or flushing.
    EXPECT_FALSE(file.saveToFile("/dev/full"));
    EXPECT_FALSE(file.saveToFile((folder / "no/folder").c_str()));
}

TEST_F(MeshFiles, MoveVerticesBetweenFrames) {
    // Two velocities for three vertices: the third has to stay where it is.
    const auto rising = [](float z) { return triangleAt(0, z).withVelocities({{0, 0, 2}, {0, 0, 2}}); };
    load({{rising(0)}, {rising(10)}});
    // The whole part of the time picks the frame, and the rest times the velocity is added: 1.25
    // gives 10 + 0.25 * 2 = 10.5. Times wrap around the two frames, so -0.5 is 1.5 and gives 11.
    // -1e-30 would round to 2 when wrapped, which must again be frame 0, and 1e-7 is too little to
    // move anything.
    const struct {
        float time, height;
    } cases[] = {{0, 0},    {1e-7f, 0},  {0.5f, 1},    {1.25f, 10.5f},
                 {2.5f, 1}, {-0.5f, 11}, {-1e-30f, 0}, {NAN, 0}};
    std::vector<HeldVoxel> held; // each keeps its own time
    for (const auto& one : cases) {
        file.setCurrentFrame(one.time);
        const std::span<const Vector> vertices = held.emplace_back(file, 0)->get<Vector>(vertexChannel);
        EXPECT_EQ(vertices[1].z, one.height) << one.time;
        EXPECT_EQ(vertices[2].z, one.height < 10 ? 0 : 10) << "it has no velocity";
    }
}

TEST_F(MeshFiles, ShareAVoxelAmongItsUsers) {
    load({{triangleAt(0), triangleAt(1)}});
    uint64_t first, second;
    // The bytes reported are those that the call itself brought into memory: more than the 48 of
    // three vertices and a face for the first user, 0 for the second. Releasing mirrors this, and
    // only the last user frees them.
    MeshVoxel* voxel = file.loadVoxel(0, &first, 5);
    EXPECT_EQ(file.getVoxel(0, &second), voxel);
    EXPECT_TRUE(first > 48 && second == 0 && voxel->tag == 5);
    file.releaseVoxel(voxel, &second);
    EXPECT_EQ(second, 0u);
    file.releaseVoxel(voxel, &second);
    EXPECT_EQ(second, first);

    // Four threads load and drop the same two voxels over and over. Had two of them both reported
    // one load, or none its release, the sum would not return to 0.
    std::atomic<int64_t> inMemory = 0;
    std::vector<std::jthread> threads;
    for (int t = 0; t < 4; t++)
        threads.emplace_back([&] {
            for (int i = 0; i < 2000; i++) {
                uint64_t bytes;
                MeshVoxel* own = file.getVoxel(i % 2, &bytes);
                // Trees are counted like the voxel itself and are released before it, while it is
                // still held.
                inMemory += int64_t(bytes) + own->prepareTrees(nullptr, VoxelMotion::still);
                EXPECT_EQ(own->get<Vector>(vertexChannel)[0].x, i % 2);
                inMemory -= own->releaseTrees(VoxelMotion::still);
                file.releaseVoxel(own, &bytes);
                inMemory -= int64_t(bytes);
            }
        });
    // Destroying the threads joins them, so the sum is read after the last release.
    threads.clear();
    EXPECT_EQ(inMemory, 0);
}

TEST_F(MeshFiles, HideVoxelsAndPreviewFaces) {
    // The first corner has x = 9, by which places() shows the preview.
    const std::vector<Vector> square = {{9, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
    load({{triangleAt(0), triangleAt(1),
           TestVoxel().withTriangles(square, {{0, 1, 2}, {0, 2, 3}}).asPreview()}});
    // The preview stays visible although its bit is false.
    file.applyVoxelMask({false, true, false});
    EXPECT_EQ(places(), (Places{{1, 9}}));
    file.applyVoxelMask({true, false, false});
    EXPECT_EQ(places(), (Places{{0, 9}})) << "bits count the stored voxels";
    // Two bits for three stored voxels do not fit, so the mask is dropped and all are shown.
    file.applyVoxelMask({false, false});
    EXPECT_EQ(places(), (Places{{0, 1, 9}}));

    // The face mask works the same way: one bit does not fit the preview's two faces, and both
    // stay. With two bits the second face is left, and voxel 0, which is no preview, keeps its
    // own.
    file.setFaceMask({false});
    EXPECT_EQ(HeldVoxel(file, 2)->getNumFaces(), 2);
    file.setFaceMask({false, true});
    EXPECT_EQ(HeldVoxel(file, 0)->getNumFaces(), 1);
    const HeldVoxel preview(file, 2);
    ASSERT_EQ(preview->getNumFaces(), 1);
    EXPECT_EQ(preview->get<IndexTriple>(faceChannel)[0], (IndexTriple{0, 2, 3}));
}

TEST_F(MeshFiles, KnowTheirObjects) {
    const auto object = [](int id, const char* name, uint32_t start, uint32_t end) {
        return Bytes(id, name, Bytes(0u).times(4), start, end);
    };
    // The count claims 0xffffffff objects, but after four whole ones comes a name longer than the
    // block. Reading stops there and keeps the four.
    const Bytes table(Bytes(0u).times(5), 0xffffffffu, object(1, "A", 0, 2), object(5, "B", 2, 3),
                      object(7, "C", 3, 0xffffffff), object(8, "backwards", 4, 1), 9, 0x7fffffffu);
    load({{triangleAt(0).withBytes(objectTableChannel, table.text).asPreview()}});
    const std::optional<MeshFileObjectTable> objects = MeshFileObjectTable::read(file);
    ASSERT_TRUE(objects);
    // A covers voxels 0 and 1, as the end is exclusive, and id 5 adds voxel 2. With false the same
    // choice is hidden instead.
    EXPECT_THAT(objects->selectVisibleVoxels({"A"}, {5}, true, 5), ElementsAre(1, 1, 1, 0, 0));
    EXPECT_THAT(objects->selectVisibleVoxels({"A"}, {5}, false, 5), ElementsAre(0, 0, 0, 1, 1));
    // Names differ by case, so "a" finds nothing. C runs past the five voxels and is cut to 3 and
    // 4; the backwards range is empty.
    EXPECT_THAT(objects->selectVisibleVoxels({"a", "C"}, {8, 9}, true, 5), ElementsAre(0, 0, 0, 1, 1));
    load({{triangleAt(0).withBytes(objectTableChannel, table.text)}});
    EXPECT_FALSE(MeshFileObjectTable::read(file)) << "no preview";
}

TEST(AnimationFrames, FollowThePlaybackType) {
    // Ping-pong over 5 frames repeats after 2 * (5 - 1) = 8: time 6 gives 8 - 6 = 2 with the speed
    // reversed. At the turn the speed is the one that leads away from it, so -1 for both
    // directions. With INT_MAX frames that period exceeds an int. A still frame is start + offset,
    // stopped at the last: 4 + 2 gives 4. The unknown type 9 loops.
    const struct {
        double time;
        int type, start, length;
        double offset, speed, frame, speedThere;
    } cases[] = {
        {7, animLoop, 0, 5, 0, 1, 2, 1},           {-1, animLoop, 0, 5, 0, 1, 4, 1},
        {13, 9, 10, 5, 0.5, 2, 11.5, 2},           {9, animOnce, 0, 5, 0, 1, 4, 1},
        {0, animOnce, 10, 5, 0, 1, 10, 1},         {3, animPingPong, 0, 5, 0, 1, 3, 1},
        {6, animPingPong, 0, 5, 0, 1, 2, -1},      {6, animPingPong, 0, 1, 0, 1, 0, 1},
        {6, animPingPong, 0, INT_MAX, 0, 1, 6, 1}, {6, animStill, 1, 5, 2, 3, 3, 0},
        {6, animStill, 4, 5, 2, 3, 4, 0},          {17, animPingPong, 0, 5, 0, 0.25, 3.75, -0.25},
        {4, animPingPong, 0, 5, 0, 1, 4, -1},      {4, animPingPong, 0, 5, 0, -1, 4, -1},
    };
    for (const auto& one : cases) {
        double speed;
        EXPECT_EQ(computeAnimFrame(one.time, one.type, one.start, one.length, one.offset, one.speed, &speed),
                  one.frame)
            << "case " << &one - cases;
        EXPECT_EQ(speed, one.speedThere) << "case " << &one - cases;
    }
}

TEST(MeshSets, KeepTheirNamesInABlock) {
    using Sets = DefaultMeshSetsData;
    Sets sets;
    EXPECT_EQ(sets.writeBlock().size(), 16u);
    sets.addDefaultUVSetNames(2);
    // The name is there already, so its number comes back and no third one is added.
    EXPECT_EQ(sets.addUVSetName("uvmap2"), 1);
    EXPECT_EQ(sets.addSetName("roof"), 0);
    // A UV set must exist to be named, while a material beyond the end makes the list grow. A name
    // once set is not replaced, so "first" stays.
    sets.setName(Sets::uvSets, 5, "beyond");
    sets.setName(Sets::materials, 2, "first");
    sets.setName(Sets::materials, 2, "second");
    sets.ensureMaterialName(0);
    sets.ensureDefaultMaterialName();
    const std::vector<std::byte> block = sets.writeBlock();
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(block.data()), block.size()),
              Bytes(2u, "uvmap1", "uvmap2", 1u, "roof", 1u, 3u, "mtl1", "", "first").text);

    // Each shorter block stands for one cut off there. "uvmap2" is whole after 4 + 10 + 10 = 24
    // bytes, and "first" is last, so it needs them all.
    for (size_t size = 0; size <= block.size(); size++) {
        Sets read;
        read.readBlock(std::vector(block.begin(), block.begin() + int(size)));
        EXPECT_STREQ(read.getName(Sets::uvSets, 1), size >= 24 ? "uvmap2" : nullptr);
        EXPECT_STREQ(read.getName(Sets::materials, 2), size == block.size() ? "first" : nullptr);
    }
}

} // namespace
