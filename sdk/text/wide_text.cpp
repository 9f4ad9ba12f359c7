/*
 * Converts between wide and narrow text and does the replacing, comparing and escaping of wide
 * text. One wchar_t is treated as one whole code point. Narrow input is tried as UTF-8 through
 * takeUtf8 and read by the Windows-1252 table if that fails; the UUID and the error messages
 * become wide by the same way. The XML functions rest on replaceAll, and the order of their steps
 * matters.
 */
#include "sdk/text/wide_text.h"

#include "sdk/text/utf8.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <random>
#include <system_error>

using KUtils::badCharacter;

// Windows-1252 differs from Latin-1 in these places; five of them are empty and stand for themselves.
static constexpr char16_t ansi80To9F[32] = {0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                            0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F,
                                            0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                            0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

static wchar_t fromAnsi(unsigned char c) { return c >= 0x80 && c < 0xA0 ? ansi80To9F[c - 0x80] : c; }

static int toAnsi(wchar_t c) { // -1: it has no place
    if (c < 0x80 || (c >= 0xA0 && c <= 0xFF)) return int(c);
    // The empty places find themselves: 0x81 gives 0x81, while 0x20AC gives 0x80. The character
    // 0x80 is not in the table and gives -1.
    auto found = std::ranges::find(ansi80To9F, char32_t(c));
    return found == std::end(ansi80To9F) ? -1 : 0x80 + int(found - ansi80To9F);
}

template<class Text> static Text beforeZero(Text text) {
    return text.substr(0, text.find(typename Text::value_type(0)));
}

std::wstring narrowToWide(std::string_view text) {
    text = beforeZero(text);
    std::wstring wide;
    for (std::string_view rest = text; !rest.empty();) {
        char32_t c = KUtils::takeUtf8(rest);
        if (c == badCharacter) {
            // One bad byte decides for the whole text: what was decoded so far is overwritten, one
            // character per byte. C3 A9 E9 starts as U+00E9 but ends as U+00C3, U+00A9, U+00E9.
            wide.resize(text.size());
            std::ranges::transform(text, wide.begin(), fromAnsi);
            return wide;
        }
        wide += wchar_t(c);
    }
    return wide;
}

std::string wideToUtf8(std::wstring_view text) {
    std::string narrow;
    for (wchar_t c : beforeZero(text)) KUtils::appendUtf8(narrow, char32_t(c));
    return narrow;
}

bool isAnsiRepresentable(std::wstring_view text) {
    return std::ranges::all_of(text, [](wchar_t c) { return toAnsi(c) >= 0; });
}

std::string wideToAnsi(std::wstring_view text) {
    std::string narrow;
    for (wchar_t c : beforeZero(text)) narrow += toAnsi(c) < 0 ? '_' : char(toAnsi(c));
    return narrow;
}

static bool isNonAscii(char c) { return c & 0x80; }

bool replaceNonAscii(std::string_view text, std::string& out) {
    bool plain = isPlainAsciiPath(text);
    out = text;
    std::ranges::replace_if(out, isNonAscii, '_');
    return plain;
}

bool isPlainAsciiPath(std::string_view path) { return std::ranges::none_of(path, isNonAscii); }

void replaceAll(std::wstring& text, std::wstring_view pattern, std::wstring_view replacement) {
    // An empty pattern would match at done for ever.
    if (pattern.empty()) return;
    std::wstring result; // replacing in place would move the rest once for every match
    size_t done = 0;
    // The search goes on behind the match, so a replacement is never searched itself: with aa
    // replaced by b, aaa becomes ba.
    for (size_t at; (at = text.find(pattern, done)) != text.npos; done = at + pattern.size())
        result.append(text, done, at - done).append(replacement);
    if (done > 0) text = std::move(result.append(text, done));
}

void removeControlChars(std::wstring& text) {
    std::erase_if(text, [](wchar_t c) { return c < 0x20 || (c >= 0x7F && c < 0xA0); });
}

static wchar_t lowerCase(wchar_t c) { return c >= L'A' && c <= L'Z' ? c - L'A' + L'a' : c; }

// Uses the same lowerCase as equalIgnoringCase, so two texts are equal there exactly when neither
// is less here.
bool WideLessIgnoringCase::operator()(std::wstring_view a, std::wstring_view b) const {
    return std::ranges::lexicographical_compare(a, b, {}, lowerCase, lowerCase);
}

bool equalIgnoringCase(std::wstring_view a, std::wstring_view b) {
    return std::ranges::equal(a, b, {}, lowerCase, lowerCase);
}

std::wstring xmlUnescape(std::wstring text) {
    replaceAll(text, L"&lt;", L"<");
    replaceAll(text, L"&gt;", L">");
    // Ampersands come last: &amp;lt; must yield &lt;, which a later step for that would turn into
    // a bare bracket.
    replaceAll(text, L"&amp;", L"&");
    return text;
}

std::wstring xmlEscape(std::wstring text, bool unescapeFirst) {
    if (unescapeFirst) text = xmlUnescape(std::move(text));
    // First, or the ampersands that the next two lines add would be escaped again.
    replaceAll(text, L"&", L"&amp;");
    replaceAll(text, L"<", L"&lt;");
    replaceAll(text, L">", L"&gt;");
    return text;
}

std::wstring createUuidString() {
    std::random_device random;
    uint32_t a = random(), b = random(), c = random(), d = random();
    b = (b & 0xFFFF0FFF) | 0x00004000; // version 4: random
    // The top two bits become 10, so the fourth group starts with 8, 9, a or b.
    c = (c & 0x3FFFFFFF) | 0x80000000;
    char text[40];
    std::snprintf(text, sizeof text, "%08x-%04x-%04x-%04x-%04x%08x", a, b >> 16, b & 0xFFFF, c >> 16,
                  c & 0xFFFF, d);
    return narrowToWide(text);
}

std::wstring getErrorMessage(int systemError) {
    std::string text = std::generic_category().message(systemError);
    return text.starts_with("Unknown error") ? std::wstring() : narrowToWide(text);
}

std::wstring getLastErrorMessage() { return getErrorMessage(errno); }
