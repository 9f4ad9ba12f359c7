/*
 * Tests file, buffered, mapped, fixed and growing memory streams, the copying between streams, and
 * the replacement of files. The stream tests that need a file share one path, which is removed
 * after each test. contents() and fill() reach that file without the stream under test, so they
 * show what was really stored or change the file behind the stream's back.
 */
#include "sdk/files/buffered_stream.h"
#include "sdk/files/file_stream.h"
#include "sdk/files/memory_stream.h"
#include "sdk/files/replacement_file.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

namespace {

class Streams : public testing::Test {
protected:
    // The process number keeps test runs that go on at the same time apart.
    std::string path = testing::TempDir() + "streams_" + std::to_string(getpid());
    void TearDown() override { std::filesystem::remove(path); }

    std::string contents() {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    void fill(const std::string& text) { std::ofstream(path, std::ios::binary) << text; }
};

// Cuts the text to the count delivered, so a short read shows as a shorter string. It expects
// read() to give 0, so it does not suit a read that should fail.
std::string readText(PStream& stream, unsigned length) {
    std::string text(length, '?');
    unsigned count = 0;
    EXPECT_EQ(stream.read(text.data(), length, count), 0);
    text.resize(count);
    return text;
}

TEST_F(Streams, FileOpenModes) {
    PFileStream stream;
    EXPECT_EQ(stream.openFile(path.c_str(), fileRead, shareRead, openExisting), ENOENT);
    EXPECT_EQ(stream.isOpen(), 0);
    EXPECT_EQ(stream.fileSize(path.c_str()), -1);
    EXPECT_NE(stream.openFile("/tmp", fileRead, shareRead, openExisting), 0) << "a folder is no file";

    ASSERT_EQ(stream.openFile(path.c_str(), fileRead | fileWrite, shareRead, openOrCreate), 0);
    EXPECT_EQ(stream.fileSize(path.c_str()), 0);
    EXPECT_EQ(stream.writeString("0123456789"), 0);
    EXPECT_TRUE(stream.eof());
    // Four bytes before the end of ten is position 6. truncate() cuts there, and seekCur(-6) leads
    // back to the start of the six bytes that remain.
    EXPECT_EQ(stream.seekEnd(-4), 0);
    EXPECT_EQ(stream.tell(), 6);
    EXPECT_EQ(stream.truncate(), 0);
    EXPECT_EQ(stream.seekCur(-6), 0);
    EXPECT_EQ(readText(stream, 99), "012345");
    EXPECT_EQ(stream.close(), 0);
    EXPECT_NE(stream.close(), 0);

    // A null name stands for the file opened before. With 1 the old content stays and writing goes
    // on behind it; with 0, further down, the file is emptied.
    ASSERT_EQ(stream.create(nullptr, 1), 0);
    EXPECT_EQ(stream.writeString("ab"), 0);
    stream.close();
    EXPECT_EQ(contents(), "012345ab");
    ASSERT_EQ(stream.create(nullptr, 0), 0);
    EXPECT_EQ(stream.getSize(), 0);
    unsigned written;
    // The stream is still open from create() here, and opening it again has to work.
    ASSERT_EQ(stream.openFile(path.c_str(), fileRead, shareRead, openExisting), 0);
    EXPECT_NE(stream.write("x", 1, written), 0);
}

TEST_F(Streams, CountedStrings) {
    PMemStream stream(3);
    unsigned count = 0;
    EXPECT_EQ(stream.writeString16("", 0, count), 0);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(stream.writeString16("hello", 5, count), 0);
    EXPECT_EQ(count, 7u);
    // The length says 5 but three bytes follow, so the string that starts at position 9 can't be
    // read whole.
    stream.write("\x05\0hel", 5, count); // cut off

    char buffer[8];
    stream.open();
    uint16_t length = 8;
    EXPECT_EQ(stream.readString16z(buffer, length, count), 0);
    EXPECT_EQ(length, 0);
    EXPECT_STREQ(buffer, "");
    length = 5; // no room for the terminator
    EXPECT_EQ(stream.readString16z(buffer, length, count), -1);
    // The refused call has already read the length and stands at 4; the string starts at 2, behind
    // the two bytes of the empty one.
    stream.seek(2);
    // The smallest capacity that holds "hello" and its terminator.
    length = 6;
    EXPECT_EQ(stream.readString16z(buffer, length, count), 0);
    EXPECT_EQ(length, 5);
    EXPECT_EQ(count, 7u);
    EXPECT_STREQ(buffer, "hello");
    EXPECT_EQ(stream.readString16(buffer, length, count), -1);
    EXPECT_EQ(length, 0);
    EXPECT_EQ(stream.readString16(buffer, length, count), -1) << "nothing left";
}

TEST_F(Streams, BufferedReading) {
    fill("0123456789abcdef!");
    PFileStream file;
    PBufferedStream stream(PBufferedStream::reading, &file, 4);
    ASSERT_EQ(file.openFile(path.c_str(), fileRead, shareRead, openExisting), 0);
    EXPECT_EQ(readText(stream, 6), "012345");
    // Byte 7 belongs to the block of bytes 4 to 7, which the first read has brought in.
    EXPECT_EQ(stream.seek(7), 0);
    fill(std::string(17, '-')); // what the buffer holds is not read again
    EXPECT_EQ(readText(stream, 1), "7");
    fill("0123456789abcdef!");
    // From position 8 this leads to 8 + 2^32. A position kept in 32 bits would fall back to 8 and
    // read "8" instead of nothing.
    EXPECT_EQ(stream.seekCur(1ll << 32), 0);
    EXPECT_EQ(readText(stream, 1), "");
    EXPECT_TRUE(stream.eof());
    // Two bytes before the end of 17 is position 15, where "f!" stands.
    EXPECT_EQ(stream.seekEnd(-2), 0);
    EXPECT_FALSE(stream.eof());
    EXPECT_EQ(readText(stream, 9), "f!");
    EXPECT_TRUE(stream.eof());
    EXPECT_EQ(stream.seek(0), 0);
    EXPECT_FALSE(stream.eof());
    EXPECT_EQ(stream.getSize(), 17);
    EXPECT_EQ(stream.close(), 0);
}

TEST_F(Streams, BufferedWritingStoresEveryByteOnce) {
    PFileStream file;
    PBufferedStream stream(PBufferedStream::writing, &file, 4);
    ASSERT_EQ(file.create(path.c_str(), 0), 0);
    stream.writeString("0123456789");
    EXPECT_EQ(stream.tell(), 10);
    EXPECT_EQ(stream.getSize(), 10);
    stream.writeString("ab");
    EXPECT_EQ(stream.flush(), 0);
    stream.writeString("c");
    // The file holds 13 bytes by now. "XY" replaces bytes 3 and 4, the step of one skips byte 5,
    // and "Z" replaces byte 6, which leaves the position at 7.
    EXPECT_EQ(stream.seek(3), 0); // inside a block
    stream.writeString("XY");
    EXPECT_EQ(stream.seekCur(1), 0);
    stream.writeString("Z");
    EXPECT_EQ(stream.tell(), 7);
    EXPECT_EQ(stream.seekEnd(0), 0);
    stream.writeString("!");
    EXPECT_EQ(stream.close(), 0);
    EXPECT_EQ(contents(), "012XY5Z789abc!");

    PBufStream full;
    full.allocate(2);
    PBufferedStream narrow(PBufferedStream::writing, &full, 4);
    // Three bytes fit into the buffer of four, so the write succeeds; that the target has room for
    // only two shows at flush().
    EXPECT_EQ(narrow.writeString("abc"), 0);
    EXPECT_EQ(narrow.flush(), 1);
}

TEST_F(Streams, MappedFile) {
    // The dots put the digits behind the first 4096 bytes, so that the view further down starts
    // far into the file.
    fill(std::string(5000, '.') + "0123456789");
    PMMFileStream whole;
    char buffer[16];
    unsigned count;
    EXPECT_EQ(whole.read(buffer, 1, count), -1);
    ASSERT_EQ(whole.openFile(path.c_str(), fileRead, shareRead, openExisting), 0);
    EXPECT_EQ(whole.getSize(), 5010);
    EXPECT_EQ(whole.seek(5005), 0);
    EXPECT_EQ(readText(whole, 5), "56789");
    EXPECT_TRUE(whole.eof());
    EXPECT_EQ(whole.seek(5010), -1);
    EXPECT_EQ(whole.seekEnd(3), 0);
    // The read is expected to fail as a whole, with a count of 0, rather than to deliver a part.
    EXPECT_EQ(whole.read(buffer, 4, count), -1);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(whole.write("x", 1, count), -1) << "mapped for reading";
    EXPECT_EQ(whole.close(), 0);
    EXPECT_EQ(whole.getSize(), -1);

    platform::File file;
    ASSERT_EQ(file.open(path.c_str(), true, true, platform::File::existing), 0);
    PMMFileStream part;
    // 5000 + 11 is one byte more than the 5010 of the file.
    EXPECT_NE(part.mapView(file, 5000, 11, true), 0) << "behind the end of the file";
    // The system maps from page boundaries only, and 5002 is none; the view must still begin at
    // exactly that byte, the digit 2.
    ASSERT_EQ(part.mapView(file, 5002, 4, false), 0);
    EXPECT_EQ(part.write("ABCD", 4, count), 0);
    EXPECT_EQ(part.seekCur(-4), 0);
    EXPECT_EQ(readText(part, 4), "ABCD");
    part.close();
    EXPECT_EQ(contents().substr(5000), "01ABCD6789");
}

TEST_F(Streams, FixedBuffer) {
    char data[] = "0123";
    PBufStream stream;
    unsigned count;
    stream.setBuffer(data, 4);
    EXPECT_EQ(stream.seek(2), 0);
    // Only two bytes fit behind position 2, yet the result is 0: the loss shows in count alone,
    // which is why copyStream compares the counts.
    EXPECT_EQ(stream.write("ABCD", 4, count), 0);
    EXPECT_EQ(count, 2u);
    EXPECT_STREQ(data, "01AB");
    EXPECT_TRUE(stream.eof());
    EXPECT_EQ(stream.read(data, 1, count), -1);
    // Offset 0 means the last byte here, position 3 of 4, whereas the file stream above counts
    // from behind the last byte.
    EXPECT_EQ(stream.seekEnd(0), 0);
    EXPECT_EQ(stream.tell(), 3);
    for (int64_t outside : {int64_t(-1), int64_t(5), INT64_MAX}) EXPECT_EQ(stream.seek(outside), -1);
    // 3 + INT64_MAX does not fit into 64 bits, and the seek has to be refused.
    EXPECT_EQ(stream.seekCur(INT64_MAX), -1);
}

TEST_F(Streams, GrowingMemory) {
    PMemStream stream(4);
    EXPECT_EQ(stream.open(), 0);
    EXPECT_EQ(stream.open(), -1);
    stream.writeString("0123456789");
    EXPECT_EQ(stream.seek(11), -1);
    EXPECT_EQ(stream.seek(3), 0);
    // Writing in the middle replaces bytes 3 to 5, and the size stays 10.
    stream.writeString("XYZ");
    EXPECT_EQ(stream.getSize(), 10);
    stream.close();
    stream.open();
    EXPECT_EQ(readText(stream, 99), "012XYZ6789");

    PMemStream copy(7);
    // The read before has left the stream at its end, but writeTo() still hands over all ten
    // bytes.
    EXPECT_EQ(stream.writeTo(copy), 0);
    copy.close();
    copy.open();
    EXPECT_EQ(readText(copy, 99), "012XYZ6789");
    stream.reset(false);
    EXPECT_EQ(stream.getSize(), 0);
    stream.writeString("new");
    stream.seek(0);
    EXPECT_EQ(readText(stream, 99), "new");
}

TEST_F(Streams, CopyCountsBothSides) {
    PMemStream source(4), destination(5);
    source.writeString("0123456789");
    int64_t read, written;
    source.seek(0);
    // Blocks of three give reads of 3, 3, 3 and 1; the short one ends the copy with success,
    // although 20 bytes were asked for.
    EXPECT_EQ(copyStream(destination, source, 20, read, written, 3), 0);
    EXPECT_EQ(read, 10);
    EXPECT_EQ(written, 10);

    PBufStream small;
    small.allocate(4);
    source.seek(0);
    // All ten bytes are read in one block, of which the target takes four.
    EXPECT_EQ(copyStream(small, source, 10, read, written), -1) << "bytes were lost";
    EXPECT_EQ(read, 10);
    EXPECT_EQ(written, 4);
}

TEST(ReplacementFiles, TakeTheirPlaceWholeOrNotAtAll) {
    namespace fs = std::filesystem;
    const fs::path folder = testing::TempDir() + "replace_" + std::to_string(getpid());
    const fs::path old = folder / "old", link = folder / "link";
    auto read = [](const fs::path& path) {
        std::ifstream file(path);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    fs::create_directory(folder);
    std::ofstream(old) << "old";
    // With the common umask of 022 a new file would get 0644, so 0640 shows that the rights were
    // carried over.
    fs::permissions(old, fs::perms(0640));
    fs::create_symlink("old", link);
    // The first round drops the object without replace(), so its destructor must remove the
    // temporary file and leave the old one alone; the second round puts the new file in place.
    for (bool whole : {false, true}) {
        KUtils::ReplacementFile file;
        ASSERT_EQ(file.create(link.c_str()), 0);
        std::ofstream(file.path()) << "new";
        EXPECT_EQ(read(link), "old");
        EXPECT_EQ(whole ? file.replace() : 0, 0);
    }
    EXPECT_EQ(read(old), "new");
    EXPECT_EQ(fs::status(old).permissions(), fs::perms(0640));
    EXPECT_TRUE(fs::is_symlink(link));
    // Just the old name and the link may remain.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2) << "something was left behind";

    KUtils::ReplacementFile none;
    EXPECT_EQ(none.create(folder.c_str()), EISDIR);
    EXPECT_EQ(none.create((folder / "missing/file").c_str()), ENOENT);
    // A device is written directly: path() is the target itself, so the destructor does not delete
    // it.
    EXPECT_EQ(none.create("/dev/null"), 0);
    EXPECT_STREQ(none.path(), "/dev/null");
    fs::remove_all(folder);
}

} // namespace
