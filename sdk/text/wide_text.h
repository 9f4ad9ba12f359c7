#pragma once

// Wide texts and their narrow forms. A narrow text is UTF-8; old files also hold Windows-1252. Conversions
// end at the first zero character.

#include <string>
#include <string_view>

std::wstring narrowToWide(std::string_view text); // UTF-8 when it is valid UTF-8, else Windows-1252
std::string wideToUtf8(std::wstring_view text);

bool isAnsiRepresentable(std::wstring_view text); // in Windows-1252
std::string wideToAnsi(std::wstring_view text);   // '_' for what has no place there
// '_' for every byte of a character beyond ASCII; true when there was none.
bool replaceNonAscii(std::string_view text, std::string& out);
bool isPlainAsciiPath(std::string_view path);

void replaceAll(std::wstring& text, std::wstring_view pattern, std::wstring_view replacement);
void removeControlChars(std::wstring& text);

// Only A to Z count as having a case: the order of stored names must not depend on the locale.
struct WideLessIgnoringCase {
    bool operator()(std::wstring_view a, std::wstring_view b) const;
};
bool equalIgnoringCase(std::wstring_view a, std::wstring_view b);

// For texts between tags; quotation marks stay. unescapeFirst keeps what is escaped already.
std::wstring xmlEscape(std::wstring text, bool unescapeFirst);
std::wstring xmlUnescape(std::wstring text);

std::wstring createUuidString(); // 36 lower-case characters
std::wstring getErrorMessage(int systemError);
std::wstring getLastErrorMessage();
