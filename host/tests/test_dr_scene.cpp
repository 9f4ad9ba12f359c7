/*
 * Checks how a scene and its settings travel from a workstation to a render server, mostly with
 * change records and archives put together byte by byte. makeChanges() builds one complete set of
 * records, which the tests feed in whole, cut short or damaged. The fixture gives each test its
 * own renderer with the test plug-ins, whose type numbers the records use. The last test sets two
 * clients against each other.
 */
#include "host/advanced_plugin_renderer.h"
#include "host/dr_client.h"
#include "host/dr_scene.h"
#include "host/dr_server.h"
#include "sdk/files/file_stream.h"

#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <fstream>

using namespace KUtils;
using OrlKeloCore::QuickArchive;

namespace {

using Bytes = ChangeBuffer;

// Appends the bytes of a value as they lie in memory. The argument's type decides the width: 0
// takes four bytes, 0.0 takes eight. It is copied with memcpy because the place may not be aligned
// for T.
template<class T> void put(Bytes& bytes, const T& value) {
    bytes.resize(bytes.size() + sizeof value);
    std::memcpy(bytes.data() + bytes.size() - sizeof value, &value, sizeof value);
}
void putText(Bytes& bytes, const char* text) {
    // The 1 takes in the closing zero, which ends the text for the reader.
    bytes.insert(bytes.end(), text, text + std::strlen(text) + 1);
}

// The head takes 33 bytes: 4, then 1 for the kind, 8 for the type, 8 for the instance, 4 for the
// length and 8 more. The value follows at once, without padding.
void putRecord(Bytes& bytes, int kind, uint64_t type, uint64_t instance, const Bytes& value) {
    put(bytes, 0);
    bytes.push_back(static_cast<unsigned char>(kind));
    put(bytes, type);
    put(bytes, instance);
    put(bytes, uint32_t(value.size()));
    put(bytes, uint64_t(0));
    bytes.insert(bytes.end(), value.begin(), value.end());
}

// Two ints of four bytes precede the first record. Within a record 4 + 1 + 8 + 8 = 21 bytes come
// before the length.
constexpr size_t recordStart = 8, lengthOffset = 21;

// A local change, a new plug-in, its width, and the end.
Bytes makeChanges() {
    Bytes bytes, name, size, wild;
    // The number of records that follow; it must change with them.
    put(bytes, 4);
    put(bytes, 9);
    putText(wild, "x");
    putText(name, "n1");
    putText(size, "width");
    put(size, int(paramtype_int));
    put(size, 1);   // one key frame
    put(size, 0.0); // at this time
    put(size, -1);  // a single value
    put(size, 25);
    // The kind is 2 with its top bit set. Apart from that the record resembles the next one, which
    // does make a plug-in.
    putRecord(bytes, 0x82, 7002, 70, wild);
    putRecord(bytes, 2, 7002, 77, name);
    // Finds its plug-in by the instance 77, so it must come after the record that makes it.
    putRecord(bytes, 3, 0, 77, size);
    putRecord(bytes, 8, 0, 0, {});
    return bytes;
}

struct ServerScene : testing::Test {
    // EXPECT is used because ASSERT returns from its function, which a constructor does not allow.
    ServerScene() { EXPECT_TRUE(renderer.load_library(TEST_PLUGINS "host_test_plugins.so")); }
    AdvancedPluginRenderer renderer;
};

} // namespace

TEST_F(ServerScene, TakesAWorkstationsChanges) {
    XMLDRSlave server(nullptr, renderer, 0);
    ASSERT_TRUE(server.isServing());
    const Bytes changes = makeChanges();
    QuickArchive archive;
    archive.writeUInt(0x30000);
    archive.writeInt(1);
    archive.writeInt(int(changes.size()));
    archive.writeSizedBlock(changes.data(), changes.size());
    archive.writeUInt(0x20000);
    // The changes must be in the server's file before the scene is asked for; the stream passed
    // below is left empty.
    ASSERT_TRUE(archive.saveToFile(server.getSceneFilePath()));

    PFileStream stream;
    server.setScene(&stream);
    const int info[5] = {1, 0};
    ASSERT_TRUE(server.getSequenceData(const_cast<int*>(info)));
    PluginManager& plugins = *renderer.KeloPluginRenderer::getPluginManager();
    EXPECT_FALSE(plugins.getPlugin(70)) << "from a local change";
    KeloPlugin* made = getKeloPlugin(plugins.getPlugin(77));
    ASSERT_TRUE(made);
    EXPECT_STREQ(made->getName(), "n1");
    EXPECT_EQ(made->getParameter("width")->getInt(0, 0), 25);
    // New plug-ins are numbered on from the highest instance received, 77. Once the scene is done,
    // numbering starts again at 1.
    EXPECT_EQ(renderer.new_plugin("TestImage", L"next")->instanceID, 78u);
    server.doneScene();
    EXPECT_EQ(renderer.new_plugin("TestImage", L"next")->instanceID, 1u);
}

TEST_F(ServerScene, StopsAtDamagedRecords) {
    const Bytes whole = makeChanges();
    EXPECT_EQ(applySceneChanges(whole, renderer.getScene(), {}), 1);
    // Tries every shorter length, from 0 to 174 of the 175 bytes. None may count as complete, even
    // when the cut falls between two records.
    for (size_t size = 0; size < whole.size(); size++)
        EXPECT_EQ(
            applySceneChanges(Bytes(whole.begin(), whole.begin() + long(size)), renderer.getScene(), {}), 0);
    // Visits the records at 8, 43, 79 and 142. Each step is the head of 33 bytes plus the value:
    // 2, 3, 30 and 0 bytes.
    for (size_t start = recordStart; start + lengthOffset < whole.size();) {
        uint32_t length;
        // Read from the undamaged bytes, because the step to the next record needs the true
        // length.
        std::memcpy(&length, &whole[start + lengthOffset], sizeof length);
        Bytes damaged = whole;
        // Makes the length 4294967295, far more than the bytes that are left.
        std::memset(&damaged[start + lengthOffset], 0xff, sizeof length);
        EXPECT_EQ(applySceneChanges(damaged, renderer.getScene(), {}), 0);
        start += 33 + length;
    }
}

TEST_F(ServerScene, ReadsOnlyFilesOfItsOwnFolders) {
    const std::string folder = testing::TempDir() + "kelo_trusted/", file = folder + "scene.klscene";
    std::filesystem::create_directories(folder);
    std::ofstream(file) << R"({"kelo_scene": 1, "plugins": [{"type": "TestImage", "name": "/image"}]})";
    Bytes changes, name;
    // The path leaves the folder and comes back, so it matches only once its dots have been
    // resolved.
    putText(name, (folder + "../kelo_trusted/scene.klscene").c_str());
    put(changes, 1);
    put(changes, 1);
    putRecord(changes, 10, 0, 0, name);
    const auto hasPlugin = [&] {
        return renderer.KeloPluginRenderer::getPluginManager()->getPlugin(1) != nullptr;
    };
    // The one permitted folder lies beneath the file's own, so the file is outside it and nothing
    // is loaded.
    applySceneChanges(changes, renderer.getScene(), {folder + "other"});
    EXPECT_FALSE(hasPlugin());
    applySceneChanges(changes, renderer.getScene(), {folder});
    EXPECT_TRUE(hasPlugin());
}

TEST_F(ServerScene, RefusesSizesBeyondTheArchive) {
    const std::wstring description = L"/dev/null";
    for (uint32_t version : {0x10000u, 0x20000u, 0x30000u, 0x40000u})
        for (int number : {-1, INT32_MAX}) {
            QuickArchive archive;
            archive.writeUInt(version);
            // Whichever count or size a version reads first, it gets a negative number or one far
            // beyond the few bytes present.
            for (int i = 0; i < 4; i++) archive.writeInt(number);
            EXPECT_FALSE(XMLDRScene(description, &renderer).deserialize(archive)) << version << " " << number;
        }
}

TEST_F(ServerScene, SettingsTravelWithTheScene) {
    renderer.createSequenceData();
    renderer.getHostSequenceData()->lightCache.depth = 44;
    renderer.getHostSequenceData()->lightCache.file = "/tmp/cache";
    QuickArchive archive;
    XMLDRScene(std::vector<std::wstring>(), &renderer).serialize(archive);
    AdvancedPluginRenderer server;
    // Creates the receiver's own settings first, so that the archive has something to fill.
    server.createSequenceData();
    EXPECT_TRUE(XMLDRScene(L"", &server).deserialize(archive));
    EXPECT_EQ(server.getHostSequenceData()->lightCache.depth, 44);
    // Compares the text and not the pointer: what arrives must be readable on the receiving side.
    EXPECT_STREQ(server.getHostSequenceData()->lightCache.file, "/tmp/cache");
    EXPECT_EQ(server.getHostSequenceData()->KeloParams::gi.reflect_caustics, 0);
}

TEST_F(ServerScene, OneClientAtATime) {
    XMLDRClient first(renderer, nullptr, 20211), second(renderer, nullptr, 20211);
    // Without a buffer the call only gives the size. The 20 matches the five ints that the server
    // test passes.
    EXPECT_EQ(first.getSequenceInfo(nullptr), 20);
    EXPECT_EQ(first.getFrameInfo(nullptr), 52);
    second.saveScene({});
    // The first client is still alive on the same port, so the second gets no stream and no data.
    EXPECT_EQ(second.newSceneStream(1), nullptr);
    EXPECT_EQ(second.getSequenceData(nullptr), nullptr);
}
