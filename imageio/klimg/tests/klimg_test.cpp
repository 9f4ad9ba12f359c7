/*
 * Checks writing, reading, appending and previews of images, and the job queue. An image from
 * makeTestImage is the usual start: tests change its bytes or limit the LimitedFile that holds it,
 * then compare what a Recorder or the tag list gives with the untouched image. Several cases run
 * through both RIFile and RIFileMT, whose threads may tell things in another order. Tests that
 * need a real path use the fixture's file, which is removed after each test.
 */
#include "imageio/klimg/job_queue.h"
#include "imageio/klimg/klimg_files.h"
#include "imageio/klimg/ri_file_mt.h"
#include "imageio/klimg/tests/klimg_helpers.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <unistd.h>

using namespace KUtils;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsSupersetOf;

namespace {

// Reads the bytes as a file and returns what the reader told. The result of ReadTags is checked
// here, with 0 for success by default; the lines come back even if it fails.
std::vector<std::string> read(RIFile&& file, const std::string& bytes, int expected = 0) {
    LimitedFile stream(bytes);
    Recorder recorder;
    file.Open("", &stream);
    EXPECT_EQ(file.ReadTags(recorder), expected);
    return recorder.lines;
}

// The tags come from the table, or from scanning the file when there is none, so both ways can be
// compared.
std::vector<int> listTypes(const std::string& bytes) {
    LimitedFile stream(bytes);
    RIFile file;
    file.Open("", &stream);
    EXPECT_EQ(file.ReadInfoTags(), 0);
    std::vector<int> types;
    for (int i = 0; i < file.getNumTags(); i++) types.push_back(file.getTagInfo(i)->tag.type);
    return types;
}

int64_t tableOffset(const std::string& bytes) {
    int64_t offset;
    // The field starts at byte 12, which is not a multiple of 8, so it is copied out instead of
    // read through a pointer.
    std::memcpy(&offset, bytes.data() + 12, sizeof offset);
    return offset;
}

// Makes the file look as if no table had been written: cut where the table starts, then the eight
// bytes of the offset set to 0. The cut comes first because it needs the offset.
std::string withoutTable(std::string bytes) {
    bytes.resize(size_t(tableOffset(bytes)));
    return bytes.replace(12, 8, 8, '\0');
}

class KLImg : public testing::Test {
protected:
    std::string path = testing::TempDir() + "klimg_" + std::to_string(getpid()) + ".klimg";
    void TearDown() override { std::filesystem::remove(path); }
    void fill(const std::string& bytes) { std::ofstream(path, std::ios::binary) << bytes; }
    std::string contents() {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
};

TEST_F(KLImg, ReadsWhatWasWritten) {
    const std::string image = makeTestImage();
    const auto lines = read(RIFile(), image);
    EXPECT_THAT(lines, IsSupersetOf(
                           {"resolution 6 4 1.5", "region 1 5", "camera 7 2.8", "scene 9 scene", "channels 6",
                            "channel 1 2 125 Alpha",
                            "channel 5 5 123 Normals, in a text of more than sixty-three characters, all of ",
                            "data 0: 12 at 3 0, 3 x 4, 0 0, 144 bytes, 630.000",
                            "data 3: 12 at 0 0, 3 x 4, 0 0, 96 bytes, 7476.000", "preview 2 2 1: 6, last 6",
                            "stamp stamp", "note a note"}));
    // Eight single lines, six for the channels and twelve for the data, which is six channels in
    // two buckets. The tile info gives no line.
    EXPECT_EQ(lines.size(), 8u + 6 + 12);

    // Four threads may tell things in any order, so both lists are sorted; with one thread the
    // order has to match too.
    auto sorted = lines, threaded = read(RIFileMT(nullptr, 4), image);
    std::sort(sorted.begin(), sorted.end());
    std::sort(threaded.begin(), threaded.end());
    EXPECT_EQ(threaded, sorted);
    EXPECT_EQ(read(RIFileMT(nullptr, 1), image), lines);
    EXPECT_EQ(read(RIFile(), withoutTable(image)), lines);

    // Scanning finds what the table lists, and the tags that are not in it.
    auto scanned = listTypes(withoutTable(image));
    // These types are written with listed set to false, so the scan finds them and the table does
    // not name them. The preview is kept because WTPreview lists it.
    std::erase_if(scanned,
                  [](int type) { return type >= tagCamera && type <= tagSceneInfo && type != tagPreview; });
    EXPECT_EQ(scanned, listTypes(image));
}

TEST_F(KLImg, ReadsTilesThatAreNotCompressed) {
    LimitedFile stream;
    RIFile file;
    file.Create("", &stream);
    file.WriteHeader(0);
    file.WT3Float(std::vector<float>(12, 0.5f).data(), 126, 2, 3, 2, 2, 0, 1, 0);
    EXPECT_FALSE(file.Close().error());
    for (int flags : {0, 1}) {
        // Byte 20, behind the table offset, holds the flags. A raw tile has to be read alike with
        // either value.
        stream.contents[20] = char(flags);
        const auto expected = ElementsAre("data 0: 4 at 2 3, 2 x 2, 0 1, 48 bytes, 6.000");
        EXPECT_THAT(read(RIFile(), stream.contents), expected);
        EXPECT_THAT(read(RIFileMT(nullptr, 3), stream.contents), expected);
    }
}

TEST_F(KLImg, FindsSingleTags) {
    LimitedFile stream(makeTestImage());
    RIFile file;
    file.Open("", &stream);
    ASSERT_EQ(file.ReadInfoTags(), 0);
    const int stamp = file.findTag(tagStamp, 0);
    ASSERT_EQ(file.getTagDataSize(stamp), 5);
    char text[6] = "";
    EXPECT_EQ(file.readTagData(stamp, text), 0);
    EXPECT_STREQ(text, "stamp");
    EXPECT_EQ(file.getTagInfo(file.findNextRegionTag(-1))->tag.p[7], 5)
        << "channels are written last to first";
    EXPECT_EQ(file.findTag(tagStamp, stamp + 1), -1);
    EXPECT_EQ(file.findNextRegionTag(stamp), -1);
    EXPECT_EQ(file.getTagDataSize(file.getNumTags()), -1);
    EXPECT_EQ(file.readTagData(-1, text), -1);
    EXPECT_EQ(file.getTagInfo(file.getNumTags()), nullptr);
}

TEST_F(KLImg, ReplacesNotes) {
    RIFile file;
    ASSERT_FALSE(file.Create(path.c_str()).error());
    file.WriteHeader(0);
    file.WTResolution(640, 480, 1);
    ASSERT_FALSE(file.Close().error());
    char text[128];
    file.Close().getErrorString(text, sizeof text);
    EXPECT_STREQ(text, "[RIFile::Close] No file stream.\n");
    // 32 bytes of header, 40 for the resolution tag, then the table with 40 for its own header and
    // 48 for one entry. The table therefore starts at 72.
    EXPECT_EQ(contents().size(), 160u);
    EXPECT_EQ(tableOffset(contents()), 72);
    char note[2000] = "old";
    EXPECT_TRUE(readKLImgNote(path.c_str(), note, sizeof note));
    EXPECT_STREQ(note, "");

    KLImgPreviewInfo info;
    EXPECT_TRUE(replaceKLImgNote(path.c_str(), "hello", &info));
    EXPECT_EQ(info.width, 640);
    // The note's tag starts where the old table was and takes 40 + 1024 bytes, up to 1136. The new
    // table has two entries and takes 40 + 96.
    EXPECT_EQ(contents().size(), 1272u);
    EXPECT_EQ(tableOffset(contents()), 1136);
    EXPECT_THAT(listTypes(contents()), ElementsAre(tagResolution, tagNote));
    EXPECT_TRUE(readKLImgNote(path.c_str(), note, 4));
    EXPECT_STREQ(note, "hel");

    EXPECT_TRUE(replaceKLImgNote(path.c_str(), std::string(2000, 'x').c_str(), nullptr));
    EXPECT_EQ(contents().size(), 1272u);
    EXPECT_TRUE(readKLImgNote(path.c_str(), note, sizeof note));
    EXPECT_EQ(note, std::string(1023, 'x'));
    EXPECT_TRUE(isKLImgFile(path.c_str()));
    EXPECT_FALSE(isKLImgFile("/dev/null"));
    EXPECT_FALSE(replaceKLImgNote((path + "x").c_str(), "hello", nullptr));
}

// Every disk below takes so many bytes and no more.

bool append(PStream& stream) {
    RIFile file;
    const float pixels[12] = {};
    // ReadInfoTags has to come between Append and the first tag. The chain stops at the first
    // failure, so the tile is tried only if the note went in.
    bool done = !file.Append("", &stream).error() && !file.ReadInfoTags() && !file.WTNote("more").error() &&
                !file.WT3Float(pixels, 126, 0, 0, 2, 2, 0, 1, 0).error();
    // Close stands first so that it runs, and finishes the file, even if a tag failed.
    return !file.Close().error() && done;
}

TEST_F(KLImg, AppendingToFullDiskKeepsTheFile) {
    const size_t end = size_t(tableOffset(makeTestImage()));
    for (const std::string& image : {makeTestImage(), withoutTable(makeTestImage())}) {
        const auto before = read(RIFile(), image);
        LimitedFile plain(image);
        ASSERT_TRUE(append(plain));
        ASSERT_EQ(read(RIFile(), plain.contents).size(), before.size() + 2);
        // Tries each size from a disk with no room left to one byte less than needed.
        for (int64_t size = int64_t(image.size()); size < plain.getSize(); size++) {
            LimitedFile full(image);
            full.capacity = size;
            ASSERT_FALSE(append(full));
            // What fitted was added; the table lists it, and all that was there.
            auto lines = before;
            auto types = listTypes(image);
            // The note comes before the tile, so it can be there alone; if the tile fits but the
            // table does not, Close takes back both.
            if (listTypes(full.contents) != types) {
                lines.push_back("note more");
                types.push_back(tagNote);
            }
            ASSERT_EQ(read(RIFile(), full.contents), lines) << size;
            ASSERT_EQ(listTypes(full.contents), types) << size;
            ASSERT_EQ(full.contents.substr(20, end - 20), image.substr(20, end - 20));
        }
    }
}

TEST_F(KLImg, ChangesOnDyingDiskLoseNothingElse) {
    const std::string image = makeTestImage();
    const size_t end = size_t(tableOffset(image)), note = end - klimgNoteSize;
    const auto before = read(RIFile(), image);
    // The added note takes 1064 bytes, the tile 88 and the table of 20 entries 1000, so 2600 goes
    // well past the point where an append succeeds.
    for (int written = 0; written < 2600; written++) {
        LimitedFile dying(image);
        dying.budget = written;
        const bool appended = append(dying);
        ASSERT_EQ(dying.contents.substr(20, end - 20), image.substr(20, end - 20));
        LimitedFile later(dying.contents); // on a disk that works
        // An offset of 0 or the old one means that no new table came into force. Such a file has
        // to take the same addition once the disk works.
        if (tableOffset(later.contents) == 0 || tableOffset(later.contents) == tableOffset(image)) {
            ASSERT_FALSE(appended);
            ASSERT_TRUE(append(later)) << written;
        }
        ASSERT_THAT(read(RIFile(), later.contents), IsSupersetOf(before)) << written;

        LimitedFile changed(image);
        changed.budget = written;
        // Replacing writes the klimgNoteSize bytes in place, so it succeeds from exactly that
        // budget on.
        ASSERT_EQ(replaceKLImgNote(changed, "new", nullptr), written >= klimgNoteSize);
        ASSERT_EQ(changed.contents.substr(0, note), image.substr(0, note));
        ASSERT_EQ(changed.contents.substr(end), image.substr(end));
    }
}

TEST_F(KLImg, NewFileOnFullDiskHoldsWholeTags) {
    const size_t whole = makeTestImage().size();
    // Starts with room for the header alone. Both readers expect success, so a tag that did not
    // fit must be gone entirely, wherever the limit falls.
    for (size_t size = 32; size < whole; size += 31) {
        LimitedFile full;
        full.capacity = int64_t(size);
        RIFile file;
        file.Create("", &full);
        writeTestImage(file);
        file.Close();
        listTypes(full.contents);
        read(RIFile(), full.contents);
    }
}

// A header, the tag, and data behind it.
std::string fileWith(const KLImgTagHeader& tag, const std::string& data, int flags = 0) {
    // Builds the bytes by hand, so that the tag can state a size or parameters that the data do
    // not bear out.
    KLImgHeader header = {{'B', 'R', 'K', 'L'}, {1, 3}, 0, flags, {}};
    return std::string(reinterpret_cast<const char*>(&header), sizeof header) +
           std::string(reinterpret_cast<const char*>(&tag), sizeof tag) + data;
}

TEST_F(KLImg, RefusesDamagedFiles) {
    const std::string image = makeTestImage();
    const size_t table = size_t(tableOffset(image));
    auto changed = [&](size_t at, int32_t value) {
        return std::string(image).replace(at, 4, reinterpret_cast<const char*>(&value), 4);
    };
    // Times 4 this is 2^32, which 32 bits would wrap to 0, a size that seems to fit.
    constexpr int huge = 1 << 30;
    const std::string bytes(100, '\1');
    // clang-format off
    const struct {
        const char* what;
        std::string file;
        // Expected results of ReadTags in RIFile and in RIFileMT, and of ReadInfoTags. With 0 for
        // the table the tags can still be listed, even if their data are refused. A tag size of
        // 140 is the header of 40 and the 100 bytes behind it, so a bucket of 5 x 6 floats, 120
        // bytes, does not fit. The table cases change the offset, at 12 and 16, or the entry
        // count, which is 8 bytes into the table's tag.
        int tags, threadedTags, table;
    } cases[] = {
        {"no header",                 image.substr(0, 20),                                                      -3, -108, -2},
        {"other file",                "GIF8" + image,                                                           -3, -108, -2},
        {"bucket cut short",          withoutTable(image).substr(0, 950),                                       -13, -107, 0},
        {"tag without a size",        fileWith({tagFloatData, 0, {1, 0, 0, 1, 1}}, bytes),                      -4, -107, -3},
        {"tag of negative size",      fileWith({tagNote, INT_MIN, {}}, bytes),                                  -4, -107, -3},
        {"bucket larger than file",   fileWith({tagFloat3Data, INT_MAX, {2, 0, 0, 9999, 9999}}, bytes),        -16, -107, 0},
        {"bucket larger than tag",    fileWith({tagFloatData, 140, {1, 0, 0, 5, 6}}, bytes),                   -16, -103, 0},
        {"bucket of wrapping size",   fileWith({tagFloat3Data, 140, {2, 0, 0, huge, 4}}, bytes),               -16, -103, 0},
        {"bucket of negative size",   fileWith({tagFloatData, 140, {1, 0, 0, -1, -1}}, bytes),                 -16, -103, 0},
        {"bucket not compressed",     fileWith({tagFloatData, 140, {1, 0, 0, 5, 6}}, bytes, 1),                -14, -102, 0},
        {"bucket much too small",     fileWith({tagFloatData, 140, {1, 0, 0, 9999, 999}}, bytes, 1),           -15, -103, 0},
        {"preview larger than tag",   fileWith({tagPreview, 140, {huge, 4}}, bytes),                           -20, -20, 0},
        {"stamp larger than tag",     fileWith({tagStamp, 140, {INT_MAX}}, bytes),                             -22, -22, 0},
        {"stamp of negative size",    fileWith({tagStamp, 140, {-1}}, bytes),                                  -22, -22, 0},
        {"more channels than data",   fileWith({tagChannelList, 140, {2, 80}}, bytes),                         -10, -10, 0},
        {"camera too short",          fileWith({tagCamera, 140, {}}, bytes),                                    -1, -1, 0},
        {"scene without number",      fileWith({tagSceneInfo, 42, {}}, "ab"),                                   -1, -1, 0},
        {"note cut short",            fileWith({tagNote, 1064, {}}, bytes),                                      0, 0, 0},
        {"other channel records",     fileWith({tagChannelList, 140, {2, 64}}, bytes),                           0, 0, 0},
        {"table elsewhere",           changed(12, 32),                                                           0, 0, -5},
        {"table behind the end",      changed(16, 1),                                                            0, 0, -5},
        {"table longer than file",    changed(table + 8, 1000),                                                  0, 0, -5},
        {"table of negative length",  changed(table + 8, -1),                                                    0, 0, -5},
    };
    // clang-format on
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        read(RIFile(), test.file, test.tags);
        read(RIFileMT(nullptr, 2), test.file, test.threadedTags);
        LimitedFile stream(test.file);
        RIFile file;
        file.Open("", &stream);
        EXPECT_EQ(file.ReadInfoTags(), test.table);
        file.Close();

        // What cannot be understood is not added to.
        if (!test.table) continue;
        stream.open();
        EXPECT_FALSE(append(stream));
        EXPECT_EQ(stream.contents, test.file);
    }
}

TEST_F(KLImg, ReaderStopsWhenTold) {
    for (int threads : {0, 4}) {
        LimitedFile stream(makeTestImage());
        auto file = threads ? std::make_unique<RIFileMT>(nullptr, threads) : std::make_unique<RIFile>();
        file->Open("", &stream);
        auto readTags = [&](int answer, int buckets) {
            Recorder recorder;
            recorder.answer = answer;
            recorder.dataLeft = buckets;
            const int result = file->ReadTags(recorder);
            EXPECT_EQ(recorder.lines.empty(), answer != RIFileCallback::process);
            return result;
        };
        EXPECT_EQ(readTags(RIFileCallback::skip, 0), 0);
        EXPECT_EQ(readTags(RIFileCallback::stop, 0), -9);
        // The first bucket is accepted and the second refused, which ends the reading with a
        // different code for each class.
        EXPECT_EQ(readTags(RIFileCallback::process, 1), threads ? -105 : -17);
        EXPECT_EQ(readTags(RIFileCallback::process, 99), 0);
    }
}

TEST(JobQueue, RunsFromFirstStartToLastFinish) {
    struct Counter : JobQueue {
        void processJob(int worker, int slot, void* data) override {
            // One bit for each worker, so numbers 0 and 1 give 3 at most. A job in a slot above 2
            // adds nothing, and the counts below would then fall short.
            workers |= 1 << worker;
            *static_cast<std::atomic<int>*>(data) += slot < 3;
        }
        std::atomic<int> workers = 0;
    } queue;
    EXPECT_TRUE(queue.setThreadManager(nullptr));
    for (int round = 0; round < 3; round++) {
        std::atomic<int> done = 0, others = 0;
        // The first start and the last finish return true, those in between false, and a finish
        // without a start is false too.
        EXPECT_TRUE(queue.start(2, 0));
        EXPECT_FALSE(queue.start(2, 0));
        EXPECT_FALSE(queue.setThreadManager(nullptr));
        JobGroup group;
        for (int i = 0; i < 500; i++) {
            queue.releaseSlot(queue.acquireSlot());
            queue.submit(i % 2 ? &group : nullptr, queue.acquireSlot(), i % 2 ? &done : &others);
        }
        queue.waitGroup(&group);
        // waitGroup covers the 250 odd-numbered jobs; the even ones have no group and are sure to
        // be done only after the last finish.
        EXPECT_EQ(done, 250);
        EXPECT_FALSE(queue.finish());
        EXPECT_EQ(queue.getWorkerCount(), 2);
        EXPECT_TRUE(queue.finish());
        EXPECT_EQ(others, 250) << "jobs that nobody waited for are done all the same";
        EXPECT_FALSE(queue.finish());
    }
    EXPECT_LE(queue.workers, 3);
}

TEST_F(KLImg, ShowsPreviews) {
    auto preview = [&](int width, int height, bool keepAspect, KLImgPreviewInfo* info = nullptr) {
        // Collects the red values alone. The background 0x30201 shows up in them as 1, from its
        // lowest byte.
        std::vector<int> red;
        std::vector<uint8_t> rgb(size_t(width * height * 3));
        EXPECT_TRUE(getKLImgPreview(path.c_str(), width, height, rgb.data(), info, keepAspect, 0x30201));
        for (size_t i = 0; i < rgb.size(); i += 3) red.push_back(rgb[i]);
        return red;
    };
    KLImgPreviewInfo info;
    fill(makeTestImage());
    EXPECT_THAT(preview(3, 2, true, &info), ElementsAre(1, 4, 1, 1, 1, 1)) << "the stored one in its size";
    EXPECT_EQ(info.height, 4);
    EXPECT_TRUE(info.scene.text == "scene");

    // Without a stored one: two buckets side by side, their brightness 0.25 and 1, and a reduced level.
    RIFile file;
    file.Create(path.c_str());
    file.WriteHeader(0);
    file.WTResolution(6, 3, 1);
    file.WT3Float(std::vector<float>(27, 0.25f).data(), 126, 0, 0, 3, 3, 0, 0, 0);
    file.WT3Float(std::vector<float>(27, 1).data(), 126, 3, 0, 3, 3, 0, 0, 0);
    // Black pixels at level 1, and below them some in another alias: neither may show, or a 0
    // would appear in the previews.
    file.WT3Float(std::vector<float>(27, 0).data(), 126, 0, 0, 3, 2, 0, 1, 0);
    file.WT3Float(std::vector<float>(27, 0).data(), 125, 0, 0, 3, 3, 0, 0, 1);
    file.Close();
    // 0.25 of 255 is 63.75, rounded to 64. Four pixels over the width of six give two to each
    // bucket.
    EXPECT_THAT(preview(4, 1, false), ElementsAre(64, 64, 255, 255));
    // Keeping the aspect of 6 x 3 in 4 x 4 leaves a picture of 4 x 2, with a row of background
    // above and below.
    EXPECT_THAT(preview(4, 4, true), ElementsAre(1, 1, 1, 1, 64, 64, 255, 255, 64, 64, 255, 255, 1, 1, 1, 1));
    uint8_t rgb[3];
    EXPECT_FALSE(getKLImgPreview(path.c_str(), 0, 4, rgb, nullptr, true, 0));
    fill(fileWith({tagResolution, 40, {INT_MAX, INT_MIN}}, ""));
    EXPECT_FALSE(getKLImgPreview(path.c_str(), 1, 1, rgb, nullptr, true, 0));
}

} // namespace
