/*
 * Tests strings, error chains, bounded formatting, Unicode conversion, replacement and number
 * texts against exact results. Many cases sit in tables of input and expected output, with values
 * at the limits of a type or a buffer. Where a write past the end or a missing terminator matters,
 * buffers are first filled with '#'. The trace test installs an output hook, and the time test
 * sets the time zone of the process.
 */
#include "platform/debug.h"
#include "platform/environment.h"
#include "sdk/text/char_string.h"
#include "sdk/text/error_code.h"
#include "sdk/text/format.h"
#include "sdk/text/numbers.h"
#include "sdk/text/replace.h"
#include "sdk/text/unicode.h"

#include <cstdlib>
#include <ctime>
#include <gmock/gmock.h>

using namespace KUtils;
using namespace testing;

namespace {

TEST(CharString, IsSharedUntilSomebodyWrites) {
    CharString a = "text", b = a, none;
    // Equal pointers, not just equal text, show that the buffer is shared.
    EXPECT_EQ(a.c_str(), b.c_str());
    b.writable()[0] = 'n';
    EXPECT_STREQ(a.c_str(), "text");
    EXPECT_STREQ(b.c_str(), "next");

    b = a;
    b = b.c_str() + 2; // its own text
    EXPECT_STREQ(b.c_str(), "xt");
    EXPECT_STREQ(a.c_str(), "text");
    b = a;
    // b still shares its buffer with a here, so this resize copies; the two below find b as the
    // sole owner and reallocate.
    b.resize(2, true);
    EXPECT_STREQ(b.c_str(), "te");
    b.resize(100, true);
    // The 100 characters and their terminator exactly fill the new room.
    std::strcpy(b.writable(), std::string(100, 'x').c_str());
    EXPECT_EQ(b.length(), 100);
    b.resize(2, true);
    EXPECT_STREQ(b.c_str(), "xx");

    EXPECT_EQ(none.writable(), nullptr);
    EXPECT_EQ(none.length(), 0);
    a = static_cast<const char*>(nullptr);
    EXPECT_EQ(a.c_str(), nullptr);
    EXPECT_FALSE(a);
}

// Filled with '#' beforehand, so that a terminator that was not written shows up in the result.
std::string textOf(const ErrorCode& error, int size = 1000) {
    std::string text(size_t(size), '#');
    error.getErrorString(text.data(), size);
    return text.c_str();
}

TEST(ErrorCode, IsAChainOfWhatEveryLayerSaid) {
    ErrorCode inner("A::f", 3, "bad %s", "thing");
    ErrorCode outer(inner, "B::g", 5, "failed");
    EXPECT_EQ(textOf(outer), "[B::g] failed\n[A::f] bad thing");
    // The constructor above took over the chain of inner and left it empty.
    EXPECT_EQ(textOf(inner), "No error");
    EXPECT_FALSE(inner.error());
    {
        ErrorCode copy = outer;
        copy.addError(nullptr, 7, "no source");
        EXPECT_EQ(textOf(copy), "no source\n[B::g] failed\n[A::f] bad thing");
        // The codes are 7, 5, 3 from the newest on; index 3 is past the end and gives 0.
        EXPECT_THAT((std::vector{copy.getErrorCode(0), copy.getErrorCode(2), copy.getErrorCode(3)}),
                    ElementsAre(7, 3, 0));
        // inner outlives copy, so the nodes must survive the end of this block through its
        // reference alone.
        inner = copy;
        inner = *&inner;
    }
    // outer does not show the error added to its copy. Size 5 leaves four characters and the
    // terminator.
    EXPECT_EQ(textOf(outer, 5), "[B::");
    EXPECT_EQ(textOf(inner, 12), "no source\n[");
    // A message holds 511 characters, and a source that is empty but not null still gets its
    // brackets.
    EXPECT_EQ(textOf(ErrorCode("", 1, "%s", std::string(600, 'x').c_str())), "[] " + std::string(511, 'x'));
}

TEST(Format, AlwaysTerminatesWithinItsBuffer) {
    char buffer[8];
    struct {
        // Size 7 just fits the six characters and the terminator; size 6 is one short, so it cuts
        // and reports -1.
        int size, result;
        const char* text;
    } cases[] = {{4, -1, "abc"}, {7, 6, "abcdef"}, {6, -1, "abcde"}, {1, -1, ""}};
    for (auto& [size, result, text] : cases) {
        std::fill_n(buffer, 8, '#');
        EXPECT_EQ(safeSprintf(buffer, size, "%s", "abcdef"), result) << size;
        EXPECT_STREQ(buffer, text);
        // No case has a size above 7, so the last byte must stay untouched.
        EXPECT_EQ(buffer[7], '#');
    }
    EXPECT_EQ(safeSprintf(buffer, 0, "x"), 0);
    EXPECT_EQ(copyString(buffer, "abc", 1), 1);
    EXPECT_EQ(copyString(buffer, "abc", 0), 0);
    EXPECT_EQ(copyString(buffer, "abc", 8), 4);
    // Behind "abc" there is room for "defg" and the terminator, and the result counts those five.
    EXPECT_EQ(appendString(buffer, "defghi", 8), 5);
    EXPECT_STREQ(buffer, "abcdefg");

    // Static, because a lambda without captures cannot reach a local variable of the test.
    static std::string traced;
    platform::setDebugOutput([](const char* line) { traced = line; });
    debugPrintf("%s", std::string(600, 'x').c_str());
    platform::setDebugOutput(nullptr);
    EXPECT_EQ(traced, std::string(511, 'x'));
}

TEST(Unicode, KeepsEveryByte) {
    // A byte that is not part of valid UTF-8 is expected as the pair for U+100000 plus the byte,
    // so 0xFF becomes DBC0 DCFF and can be turned back. Real text in that range, such as U+100001,
    // must itself be escaped byte by byte, or it would come back as the single byte 0x01. F4 90 80
    // 80 would be U+110000, beyond the last code point.
    struct {
        const char* bytes;
        std::u16string units;
    } cases[] = {
        {"A\xFF"
         "B",
         u"A\xDBC0\xDCFF"
         u"B"},
        {"\xC0\xAF", u"\xDBC0\xDCC0\xDBC0\xDCAF"}, // a longer form of '/'
        {"\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80", u"\x00E9\x20AC\xD83D\xDE00"},
        {"\xE2\x82", u"\xDBC0\xDCE2\xDBC0\xDC82"}, // cut off
        {"\xF4\x80\x80\x81",
         u"\xDBC0\xDCF4\xDBC0\xDC80\xDBC0\xDC80\xDBC0\xDC81"}, // looks like an escaped byte
        {"\xF4\x90\x80\x80x", u"\xDBC0\xDCF4\xDBC0\xDC90\xDBC0\xDC80\xDBC0\xDC80x"},
        {"\xED\xA0\x80", u"\xD800"}, // half a pair
    };
    for (auto& [bytes, units] : cases) {
        char16_t wide[32];
        char narrow[32];
        // With no buffer the call just measures.
        EXPECT_EQ(utf8ToUtf16(bytes, nullptr, 0), int(units.size()));
        EXPECT_EQ(utf8ToUtf16(bytes, wide, 32), int(units.size()));
        EXPECT_EQ(wide, units);
        EXPECT_EQ(utf16ToUtf8(wide, narrow, 32), int(strlen(bytes)));
        EXPECT_STREQ(narrow, bytes);
    }
    char16_t two[3] = {'#', '#', '#'};
    // After 'a' one unit is left, too little for the pair; the 'z' would fit but must not follow a
    // gap.
    EXPECT_EQ(utf8ToUtf16("a\xF0\x9F\x98\x80z", two, 2), 1); // no half of a pair, and nothing after it
    EXPECT_EQ(two[1], 0);
    EXPECT_EQ(utf8ToUtf16("abc", two, 2), 2);
    EXPECT_EQ(two[2], '#');
    char three[3];
    // The euro sign needs three bytes and one is left, so the text ends after "ab".
    EXPECT_EQ(utf16ToUtf8(u"ab\x20AC", three, 3), 2);
}

TEST(Replace, GoesOnceFromLeftToRight) {
    char text[12];
    // The inserted "##" contains the pattern and must not be searched again.
    EXPECT_EQ(replacePattern(text, 12, "a#b#", "#", "##", false), 1);
    EXPECT_STREQ(text, "a##b##");
    EXPECT_EQ(replacePattern(text, 12, "#a.#b#", "#", "1", true), 1);
    // The first replacement is at the start and the second already follows a dot, so just the
    // third gets one added.
    EXPECT_STREQ(text, "1a.1b.1");
    EXPECT_EQ(replacePattern(text, 12, "same", "", "x", true), 0);
    // Nothing matches, yet the result is 1 because "same" does not fit into 3 bytes.
    EXPECT_EQ(replacePattern(text, 3, "same", "x", "y", true), 1);
    EXPECT_STREQ(text, "sa");
    copyString(text, "aXbXc", 12);
    replaceAllInPlace(text, 12, "X", "12345");
    // The full result has 13 characters, of which 11 fit.
    EXPECT_STREQ(text, "a12345b1234");

    EXPECT_EQ(strCompareN("abc", "abd", 2), 0);
    EXPECT_LT(strCompareN("ab", "abd", 3), 0);
    EXPECT_LT(strCompareN("\xE9", "a", 1), 0);
}

TEST(Numbers, AsText) {
    char text[100];
    // -999 and -1000 lie on either side of the first comma, where the minus must not count as a
    // digit.
    struct {
        int64_t value;
        const char* grouped;
    } groups[] = {{0, "0"},
                  {-999, "-999"},
                  {-1000, "-1,000"},
                  {1234567, "1,234,567"},
                  {INT64_MIN, "-9,223,372,036,854,775,808"}};
    for (auto& [value, grouped] : groups) {
        int64ToGroupedString(value, text);
        EXPECT_STREQ(text, grouped);
    }
    uint64ToString(UINT64_MAX, text);
    EXPECT_STREQ(text, "18446744073709551615");

    struct {
        int value, base;
        const char* text;
    } bases[] = {{0, 2, "0"}, {-255, 10, "-255"}, {-1, 16, "FFFFFFFF"}, {10, 2, "1010"}, {5, 17, ""}};
    for (auto& [value, base, expected] : bases) {
        intToText(value, text, base, 100);
        EXPECT_STREQ(text, expected);
    }
    int64ToText(INT64_MIN, text, 10, 100);
    EXPECT_STREQ(text, "-9223372036854775808");

    // The width includes the sign, so "%04i" turns -42 into "-042". A lone '%' at the end stays as
    // it is.
    struct {
        const char* format;
        const char* text;
    } formats[] = {{"a%04ib", "a-042b"},
                   {"%99d", "         -42"},
                   {"%%%x%", "%%x%"},
                   {"50% of%20all", "50% of%20all"},
                   {"%U", "4294967254"}};
    for (auto& [format, expected] : formats) {
        formatInt(format, -42, text, 100);
        EXPECT_STREQ(text, expected) << format;
    }

    // One sign is allowed, or a minus followed by a plus. INT32_MIN checks that the value is not
    // parsed as a positive number first.
    struct {
        const char* text;
        int value;
    } parsed[] = {
        {" \t12", 12}, {"-+7", -7}, {"+-7", 0}, {"12x", 0}, {"", 0}, {"--1", 0}, {"-2147483648", INT32_MIN}};
    for (auto& [source, value] : parsed) EXPECT_EQ(parseInt(source), value) << source;
    EXPECT_EQ(parseInt64("-9223372036854775808"), INT64_MIN);
}

TEST(Numbers, AsTimes) {
    char text[32];
    formatTime(3'723'400, text);
    EXPECT_STREQ(text, " 1h  2m  3.4s");
    // Fixes local time to UTC, since the expected texts depend on the zone; tzset makes the C
    // library read it.
    platform::setEnvironment("TZ", "UTC");
    tzset();
    formatClockTime(text, 32, 1706965509);
    EXPECT_STREQ(text, "13:05:09");
    formatDate(text, 32, 1706965509);
    EXPECT_STREQ(text, "2024/Feb/3");
    // The year of this time does not fit into the int of tm, so localtime_r fails and the text is
    // empty.
    formatDate(text, 32, INT64_MAX);
    EXPECT_STREQ(text, "");
}

} // namespace
