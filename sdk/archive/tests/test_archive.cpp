/*
 * The tests write values into a paged archive and mostly read them back, directly, through a
 * string stream or through a file. Reading and writing have separate cursors, so values are read
 * in the order they were written. beforePageEnd() puts the write cursor close to a page end, where
 * a value is split or a new page begins. Other tests offer too little data or false lengths and
 * look at what the targets hold afterwards.
 */
#include "sdk/archive/quick_archive.h"
#include "sdk/archive/transform_components.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

using namespace OrlKeloCore;
using namespace KUtils;

namespace {

const Transform place({{1, 2, 3}, {4, 5, 6}, {7, 8, 9}}, {10, 11, 12});

// An archive with the next value to be written so many bytes before the end of the first page.
QuickArchive beforePageEnd(size_t left) {
    QuickArchive archive;
    std::string filler(QuickArchive::pageSize - left, '.');
    archive.writeBytes(filler.data(), filler.size());
    return archive;
}

TEST(Archive, ValuesCrossPageEnds) {
    // Each pass moves the page end one byte further into the values. At 0 the double opens the
    // second page; later passes split a value or fall between two.
    for (size_t left = 0; left < 160; left++) {
        QuickArchive archive = beforePageEnd(left);
        std::string filler(QuickArchive::pageSize - left, 0);
        archive.writeDouble(0.1);
        archive.writeInt(-5);
        archive.writeByte(true);
        archive.writeString("ab");
        archive.writeWString(L"é€");
        archive.writeAColor(AColor(1, 2, 3, 4));
        archive.writeTransform(place);
        archive.writeTraceTransform(TraceTransform(place));
        archive.writeImageRect({1, 2, 30, 40});

        std::stringstream stored;
        ASSERT_TRUE(archive.saveToStream(stored));
        // Pages are saved whole behind a four-byte count, however little the last one holds: two
        // pages make 4 + 2 * 4096 = 8196 bytes.
        ASSERT_EQ(stored.str().size(), 4 + archive.getPageCount() * QuickArchive::pageSize);
        QuickArchive loaded(0);
        ASSERT_TRUE(loaded.loadFromStream(stored));
        loaded.readBytes(filler.data(), filler.size());
        double real = 0;
        int32_t whole = 0;
        bool flag = false;
        std::string narrow;
        std::wstring wide;
        AColor color;
        Transform transform;
        TraceTransform traceTransform;
        ImageRect rect;
        loaded.readDouble(real);
        loaded.readInt(whole);
        loaded.readByte(flag);
        loaded.readString(narrow);
        loaded.readWString(wide);
        loaded.readAColor(color);
        loaded.readTransform(transform);
        loaded.readTraceTransform(traceTransform);
        loaded.readImageRect(rect);
        EXPECT_EQ(real, 0.1) << left;
        EXPECT_EQ(whole, -5);
        EXPECT_TRUE(flag);
        EXPECT_EQ(narrow, "ab");
        EXPECT_EQ(wide, L"é€");
        EXPECT_EQ(color, AColor(1, 2, 3, 4));
        EXPECT_EQ(transform, place);
        EXPECT_EQ(traceTransform, TraceTransform(place));
        EXPECT_EQ(rect.bottom, 40);
        EXPECT_EQ(rect.width, 29);
    }
}

TEST(Archive, StoredForm) {
    QuickArchive archive;
    archive.writeUInt(0x10203);
    archive.writeWString(L"é");
    archive.writeFloat(1);
    // Numbers lie with the lowest byte first, and the string's length counts UTF-8 bytes, so one é
    // gives 2. The float 1 is 0x3F800000, and the last two zeros are unused page.
    const unsigned char expected[] = {3, 2, 1, 0, 2, 0, 0, 0, 0xC3, 0xA9, 0, 0, 0x80, 0x3F, 0, 0};
    EXPECT_TRUE(std::equal(std::begin(expected), std::end(expected), archive.getPage(0)->begin()));

    QuickArchive full = beforePageEnd(0);
    // A page filled to its last byte does not bring the next one; the first byte beyond it does.
    EXPECT_EQ(full.getPageCount(), 1u);
    full.writeByte(1);
    EXPECT_EQ(full.getPageCount(), 2u);
}

TEST(Archive, ReadingBehindTheEnd) {
    QuickArchive archive = beforePageEnd(2);
    std::string filler(QuickArchive::pageSize - 2, 0);
    archive.writeByte(7);
    archive.writeByte(0);
    archive.readBytes(filler.data(), filler.size());
    // All four bytes are set beforehand, so the upper two show that they were left alone while 7
    // and 0 went into the lower two.
    int32_t whole = 0x01010101;
    archive.readInt(whole); // two bytes are there
    EXPECT_EQ(whole, 0x01010007);
    float real = 3;
    archive.readFloat(real);
    EXPECT_EQ(real, 3);
    // At the end readInt and readFloat keep the target's old value, while the three readers below
    // overwrite it with a default.
    Vector vector(1, 1, 1);
    archive.readVector(vector);
    EXPECT_EQ(vector, Vector());
    archive.readIntValue(whole);
    EXPECT_EQ(whole, 0);
    std::string text = "old";
    archive.readString(text);
    EXPECT_EQ(text, "");
}

TEST(Archive, DamagedLengthsTakeNoMemory) {
    // Each length claims more than the archive's single page of 4096 bytes can hold. The text has
    // to come from what is there and ends at the first zero byte behind abc.
    for (uint32_t length : {0xFFFFFFFFu, 0x7FFFFFFFu, 5000u}) {
        QuickArchive archive;
        archive.writeUInt(length);
        archive.writeBytes("abc", 3);
        std::string text;
        archive.readString(text);
        EXPECT_EQ(text, "abc");
        EXPECT_LE(text.capacity(), QuickArchive::pageSize);
        int32_t next = 1;
        archive.readInt(next);
        EXPECT_EQ(next, 1) << "the cursor stands behind the string";
    }
    QuickArchive cut;
    // The zero ends the text after two characters, yet the cursor passes all five stored bytes, so
    // the 9 comes next.
    cut.writeSizedBlock("ab\0de", 5);
    cut.writeInt(9);
    std::string text;
    cut.readString(text);
    EXPECT_EQ(text, "ab");
    int32_t next = 0;
    cut.readInt(next);
    EXPECT_EQ(next, 9);
}

TEST(Archive, SizedBlocks) {
    struct {
        unsigned max;
        bool rewind;
        // With rewind set, a max other than the block's 12 bytes sends the cursor back to the
        // length word, so the next int is 12. Otherwise the cursor passes the whole block and 9
        // follows.
        int next;
    } cases[] = {{12, true, 9}, {8, false, 9}, {8, true, 12}, {16, false, 9}, {16, true, 12}};
    for (auto [max, rewind, next] : cases) {
        QuickArchive archive;
        archive.writeSizedBlock("0123456789ab", 12);
        archive.writeInt(9);
        std::string data(20, '-');
        EXPECT_EQ(archive.readSizedBlock(data.data(), max, rewind), 12u);
        // With max 8 the target holds 01234567 and five dashes, with 16 all twelve characters and
        // one dash: nothing behind the copied bytes is touched.
        EXPECT_EQ(data.substr(0, 13),
                  std::string("0123456789ab").substr(0, max) + std::string(13 - std::min(max, 12u), '-'));
        int32_t value = 0;
        archive.readInt(value);
        EXPECT_EQ(value, next) << max << rewind;
    }
}

TEST(Archive, Files) {
    std::string path = testing::TempDir() + "archive_" + std::to_string(getpid());
    QuickArchive archive(1), loaded(1);
    archive.writeInt(1);
    archive.writeInt(2);
    ASSERT_TRUE(archive.saveToFile(path));
    EXPECT_EQ(std::filesystem::file_size(path), 4u + 4096);
    ASSERT_TRUE(loaded.loadFromFile(std::wstring(path.begin(), path.end())));
    loaded.writeInt(5); // over the first value
    int32_t value = 0;
    loaded.readInt(value);
    EXPECT_EQ(value, 5);
    loaded.readInt(value);
    EXPECT_EQ(value, 2);
    EXPECT_FALSE(loaded.loadFromFile(path + ".none"));
    EXPECT_EQ(loaded.getPageCount(), 1u);
    EXPECT_FALSE(archive.saveToFile("/no/such/folder/file"));

    std::filesystem::resize_file(path, 4099); // a page cut short
    EXPECT_FALSE(loaded.loadFromFile(path));
    std::ofstream(path, std::ios::binary) << "\xFF\xFF\xFF\x7F" << std::string(5000, 'x'); // 8 TB of pages
    EXPECT_FALSE(loaded.loadFromFile(path));
    EXPECT_EQ(loaded.getPageCount(), 0u);
    // Without pages the file is just the count, and loading refuses a count of zero.
    ASSERT_TRUE(QuickArchive(0).saveToFile(path));
    EXPECT_EQ(std::filesystem::file_size(path), 4u);
    EXPECT_FALSE(loaded.loadFromFile(path));
    std::filesystem::remove(path);
}

TEST(Archive, TransformComponents) {
    TransformComponents components, read;
    EXPECT_EQ(components.toTransform(), Transform::identity());
    components.rotation = {10, 20, 30};
    components.mirror = {0, 1, 0};
    QuickArchive archive;
    components.serialize(archive);
    EXPECT_TRUE(read.deserialize(archive));
    EXPECT_TRUE(read == components);
    // Neither is the version that serialize() writes. At the first pass read still holds the
    // values from above, which shows that a refusal resets it.
    for (uint32_t version : {0x20000u, 0x10001u}) {
        QuickArchive foreign;
        foreign.writeUInt(version);
        EXPECT_FALSE(read.deserialize(foreign));
        EXPECT_TRUE(read == TransformComponents());
    }

    auto expectNear = [](const Vector& a, const Vector& b) { EXPECT_LT((a - b).length(), 1e-6f); };
    read.rotation = {0, 0, 90};
    expectNear(read.composeMatrix() * Vector(1, 0, 0), {0, 1, 0});
    read.rotation = {90, 0, 90}; // about z first
    // The turn about z takes x to y, then the turn about x takes y to z; the other order would end
    // at y.
    expectNear(read.composeMatrix() * Vector(1, 0, 0), {0, 0, 1});
    read.rotation = {0, 90, 0};
    expectNear(read.composeMatrix() * Vector(1, 0, 0), {0, 0, -1});
    read.setIdentity();
    read.scale.x = 2;
    read.mirror[0] = 1;
    EXPECT_EQ(read.composeMatrix().f[0], Vector(-2, 0, 0));
}

} // namespace
