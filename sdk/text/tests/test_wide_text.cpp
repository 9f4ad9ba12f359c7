/*
 * Tests conversion between narrow and wide text, plain ASCII forms, XML escaping, system texts and
 * path helpers. Tables pair inputs with exact results, mostly where a conversion has to fall back
 * or a path has an unusual form. The folder test changes environment variables step by step, so
 * the order of its checks matters.
 */
#include "sdk/files/folders.h"
#include "sdk/text/wide_text.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

TEST(WideText, NarrowTextsAreUtf8OrAnsi) {
    // Bytes that are not valid UTF-8 are read as Windows-1252 instead: a lone E9 is é and 80 is
    // the euro sign. The last case has an embedded zero, where the conversion stops.
    struct {
        std::string narrow;
        std::wstring wide;
    } cases[] = {{"", L""},
                 {"h\xC3\xA9", L"h\u00E9"},
                 {"\xF0\x9F\x98\x80", L"\U0001F600"},
                 {"h\xE9", L"h\u00E9"},
                 {"\x80 5", L"\u20AC 5"},                 // Windows-1252
                 {"\xC0\xAF", L"\u00C0\u00AF"},           // an overlong slash is no UTF-8
                 {"\xED\xA0\x80", L"\u00ED\u00A0\u20AC"}, // nor is half a surrogate pair
                 {"\xC3", L"\u00C3"},
                 {std::string("a\0b", 3), L"a"}};
    for (auto& [narrow, wide] : cases) EXPECT_EQ(narrowToWide(narrow), wide) << narrow;
    EXPECT_EQ(wideToUtf8(L"h\u00E9 \u20AC \U0001F600"), "h\xC3\xA9 \xE2\x82\xAC \xF0\x9F\x98\x80");
    // Half a surrogate pair has no UTF-8 form and becomes U+FFFD, the replacement character.
    EXPECT_EQ(wideToUtf8(std::wstring(1, wchar_t(0xD800))), "\xEF\xBF\xBD");
    EXPECT_EQ(narrowToWide(std::string(5000, 'x')), std::wstring(5000, L'x'));
}

TEST(WideText, PlainForms) {
    EXPECT_TRUE(isAnsiRepresentable(L"\u20AC\u00E9"));
    EXPECT_FALSE(isAnsiRepresentable(L"\u0416"));
    // The euro sign has a place in Windows-1252, at 0x80; the Cyrillic letter has none and becomes
    // '_'.
    EXPECT_EQ(wideToAnsi(L"a\u20AC\u0416"), "a\x80_");
    std::string plain;
    // False means that something was replaced. The é is two bytes and gives two underscores.
    EXPECT_FALSE(replaceNonAscii("h\xC3\xA9", plain));
    EXPECT_EQ(plain, "h__");
    EXPECT_TRUE(replaceNonAscii("he", plain));
    EXPECT_TRUE(isPlainAsciiPath("C:\\Temp"));
    EXPECT_FALSE(isPlainAsciiPath("/h\xC3\xA9"));
    std::wstring text = L"a\tb\nc";
    removeControlChars(text);
    EXPECT_EQ(text, L"abc");
}

TEST(WideText, Xml) {
    EXPECT_EQ(xmlEscape(L"a<b & c>d", false), L"a&lt;b &amp; c&gt;d");
    // With true an entity that is already there stays; with false its '&' is escaped again.
    EXPECT_EQ(xmlEscape(L"&lt;", true), L"&lt;");
    EXPECT_EQ(xmlEscape(L"&lt;", false), L"&amp;lt;");
    // Unescaping goes one level deep, so the result is "&lt;" and not "<".
    EXPECT_EQ(xmlUnescape(L"&amp;lt;"), L"&lt;");
}

TEST(WideText, SystemTexts) {
    std::wstring uuid = createUuidString();
    ASSERT_EQ(uuid.size(), 36u);
    // Hyphens belong at these four places and nowhere else, which gives groups of 8, 4, 4, 4 and
    // 12.
    for (size_t i = 0; i < 36; i++) EXPECT_EQ(uuid[i] == L'-', i == 8 || i == 13 || i == 18 || i == 23) << i;
    EXPECT_NE(uuid, createUuidString());
    EXPECT_NE(getErrorMessage(ENOENT), L"");
    EXPECT_EQ(getErrorMessage(99999), L"");
}

TEST(WideText, Folders) {
    struct {
        // The expected folder has a second backslash after the drive, and a relative backslash
        // path gains one in front; slash paths keep their form.
        std::wstring path, folder, name;
    } cases[] = {{L"C:\\a\\b.txt", L"C:\\\\a\\", L"b.txt"},
                 {L"a\\b.txt", L"\\a\\", L"b.txt"},
                 {L"C:\\a\\b", L"C:\\\\a\\", L"b"},
                 {L"/a/b/c", L"/a/b/", L"c"},
                 {L"c", L"", L"c"}};
    for (auto& [path, folder, name] : cases) {
        EXPECT_EQ(getDriveAndFolder(path), folder);
        EXPECT_EQ(getFileName(path), name);
    }

    std::string writable = testing::TempDir();
    // TMP names a folder that does not exist, so the search has to go on to TEMP.
    setenv("TMP", "/no/such/folder", 1);
    setenv("TEMP", writable.c_str(), 1);
    EXPECT_EQ(findWritableTempDir(), writable);
    // With these removed the search gets as far as TMPDIR, and without that to "/tmp".
    for (const char* variable : {"TMP", "TEMP", "USERPROFILE", "windir"}) unsetenv(variable);
    setenv("TMPDIR", writable.c_str(), 1);
    EXPECT_EQ(findWritableTempDir(), writable);
    unsetenv("TMPDIR");
    EXPECT_EQ(findWritableTempDir(), "/tmp");
    // A folder is not a file, so the call must refuse it.
    EXPECT_FALSE(deleteFile(L"/tmp"));
}

} // namespace
