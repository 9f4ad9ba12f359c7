/*
 * Checks path lists, file names, file operations and the figures of the system library against the
 * real file system and machine. Some tests change the environment or the current folder, which the
 * whole process shares.
 */
#include "platform/environment.h"
#include "sdk/files/path_lists.h"
#include "sdk/files/paths.h"
#include "sdk/system/system.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <unistd.h>

using namespace KUtils;
using namespace testing;
namespace fs = std::filesystem;

namespace {

TEST(Paths, Lists) {
    auto entries = [](const char* text) {
        std::vector<std::string> all;
        PathCollection paths;
        for (const char* entry = paths.first(text); entry; entry = paths.next()) all.push_back(entry);
        // At the end of the list, next() goes on giving null.
        EXPECT_EQ(paths.next(), nullptr);
        return all;
    };
    // c stands behind an empty entry and has no semicolon after it; it is not listed.
    EXPECT_THAT(entries("a;b;;c"), ElementsAre("a", "b"));
    EXPECT_THAT(entries("/x y;c:\\z;"), ElementsAre("/x y", "c:\\z"));
    EXPECT_THAT(entries(""), IsEmpty());
    EXPECT_THAT(entries(nullptr), IsEmpty());
}

TEST(Paths, ListsOfUsers) {
    // Blanks around an entry go, those inside stay, and empty entries are left out.
    EXPECT_THAT(splitPaths(";; a b ;\t; c;"), ElementsAre("a b", "c"));
    EXPECT_THAT(splitPaths(" "), IsEmpty());
}

TEST(Paths, FrameNumbers) {
    // Each # takes the number; without one it goes before the extension, with a dot if asked for.
    // A dot in a folder name or at the start of the name begins no extension. Zero digits remove
    // the marks, a sign counts as a digit, and longer numbers are not cut.
    struct {
        const char* name;
        int digits, frame;
        bool dot;
        const char* result;
    } cases[] = {
        {"img_#.png", 4, 12, false, "img_0012.png"},
        {"#/img#.png", 3, 7, true, "007/img007.png"},
        {"img.png", 4, 12, false, "img0012.png"},
        {"img.png", 4, 12, true, "img.0012.png"},
        {"a.b/img", 2, 123, true, "a.b/img123"},
        {".png", 2, 1, false, ".png01"},
        {"i#m#g.png", 0, 12, true, "img.png"},
        {"img.png", 4, -5, false, "img-005.png"},
        {nullptr, 4, 1, false, ""},
    };
    for (auto& [name, digits, frame, dot, result] : cases) {
        // Starts with text, so that a buffer left untouched for the null name would show.
        char out[32] = "#";
        insertFrameNumber(name, digits, frame, out, sizeof out, dot);
        EXPECT_STREQ(out, result);
    }
    // Room for nine characters and the closing zero, so the result is cut within the number.
    char out[10];
    insertBeforeExtension("image.png", "12345", out, sizeof out, true);
    EXPECT_STREQ(out, "image.123");
}

TEST(Paths, Texts) {
    char text[64] = "//a\\/b//c";
    collapseSlashes(text);
    EXPECT_STREQ(text, "/a/b/c");
    // The space and the dot become underscores, while the two bytes of the accented letter stay.
    sanitizeName("a b.\xC3\xA9Z9", text);
    EXPECT_STREQ(text, "a_b_\xC3\xA9Z9");

    // The value names its own variable, which would never end if expanded text were expanded
    // again.
    platform::setEnvironment("KELO_TEST", "<${KELO_TEST}>");
    std::string longName(150, 'N');
    platform::setEnvironment(longName.c_str(), "long");
    // An unset variable becomes nothing. Without braces, or without the closing one, the text
    // stays as it is.
    struct {
        std::string path, expanded;
    } cases[] = {{"${KELO_TEST}/x${KELO_TEST}", "<${KELO_TEST}>/x<${KELO_TEST}>"},
                 {"${KELO_UNSET}/x", "/x"},
                 {"$KELO_TEST/${KELO", "$KELO_TEST/${KELO"},
                 {"${" + longName + "}", "long"}};
    for (auto& [path, expanded] : cases) {
        char buffer[200];
        path.copy(buffer, path.size());
        // std::string::copy writes no closing zero.
        buffer[path.size()] = 0;
        expandEnvironmentVariables(buffer, sizeof buffer);
        EXPECT_EQ(buffer, expanded);
    }
    // The 13 characters and the zero fill the buffer. Expanded they would be 15, so the last two
    // are cut off.
    char small[14] = "${KELO_TEST}x";
    expandEnvironmentVariables(small, sizeof small);
    EXPECT_STREQ(small, "<${KELO_TEST}");
}

TEST(Paths, FilesAndFolders) {
    std::string folder = TempDir() + "paths" + std::to_string(getpid()) + "/";
    // a is written with a backslash, which the functions have to take as a separator.
    std::string a = folder + "sub\\a.txt", b = folder + "sub/b.txt", c = folder + "sub/c.txt";
    // Given the path of a file, it makes the folders above it; the file itself is opened next.
    EXPECT_TRUE(createDirectoriesUtf8(a.c_str()));
    FILE* file = fopenUtf8(a.c_str(), "w");
    ASSERT_TRUE(file);
    std::fputs("text", file);
    std::fclose(file);
    EXPECT_TRUE(copyFileUtf8(a.c_str(), b.c_str()));
    EXPECT_TRUE(copyFileByBlocks(a.c_str(), b.c_str()));
    // b exists already, and a move does not replace it.
    EXPECT_FALSE(moveFileUtf8(a.c_str(), b.c_str()));
    EXPECT_TRUE(moveFileUtf8(a.c_str(), c.c_str()));
    EXPECT_FALSE(fileExistsUtf8(a.c_str()));
    EXPECT_EQ(fs::file_size(c), 4u);
    EXPECT_FALSE(deleteFileUtf8((folder + "sub").c_str()));

    FileList list;
    // The pattern is in capitals and has a backslash, yet finds both files, in order of name and
    // with forward slashes.
    list.find((folder + "sub\\*.TXT").c_str());
    EXPECT_EQ(list.count(), 2);
    EXPECT_EQ(list.next(), b);
    EXPECT_EQ(list.next(), c);
    EXPECT_EQ(list.next(), nullptr);
    EXPECT_EQ(list.getFile(2), nullptr);
    EXPECT_EQ(list.getFile(-1), nullptr);
    EXPECT_TRUE(deleteFileUtf8(c.c_str()));

    char buffer[512];
    // Kept because changeToFileFolder moves the whole process, and the folder is removed below.
    fs::path before = fs::current_path();
    changeToFileFolder((folder + "sub/b.txt").c_str(), buffer, sizeof buffer);
    EXPECT_EQ(buffer, folder + "sub/");
    EXPECT_EQ(fs::current_path(), folder + "sub");
    fs::current_path(before);
    changeToFileFolder("", buffer, sizeof buffer);
    EXPECT_STREQ(buffer, "");
    fs::remove_all(folder);

    EXPECT_TRUE(getExeFolder(buffer, sizeof buffer));
    EXPECT_TRUE(fs::exists(std::string(buffer) + "test_system"));
    platform::setEnvironment("TMPDIR", "/var/tmp");
    // The result is the length, with the slash that was added.
    EXPECT_EQ(getTempFolder(buffer, sizeof buffer), 9);
    EXPECT_STREQ(buffer, "/var/tmp/");
}

TEST(System, Figures) {
    // Size 0 has to give a real block too.
    for (size_t size : {size_t(0), size_t(1), size_t(100000)}) {
        void* block = alignedMalloc(size);
        ASSERT_TRUE(block);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 128, 0u);
        alignedFree(block);
    }
    alignedFree(nullptr);
    // The product exceeds size_t, so null must come back without an attempt to allocate.
    EXPECT_EQ(allocArray(SIZE_MAX / 2, 3), nullptr);

    int physical = getTotalPhysicalMemoryMB(), available = getAvailableMemoryMB();
    // No remainder is negative, so a sum of 0 proves all three to be multiples of their steps.
    EXPECT_EQ(physical % 16 + available % 16 + getTotalVirtualMemoryMB() % 4, 0);
    EXPECT_GT(available, 0);
    EXPECT_LE(available, physical);
    char name[256];
    int size = sizeof name;
    EXPECT_EQ(getComputerName(name, size), 0);
    // The size counts the closing zero.
    EXPECT_EQ(size, int(strlen(name)) + 1);
    EXPECT_THAT(getOSVersionString(), StartsWith("Linux, version "));
}

} // namespace
