/*
 * Finds standard folders, expands environment variables, carries out file operations and edits
 * file names. The operations from fileExistsUtf8 to deleteFileUtf8 convert their names through
 * native(), and failures of the file system come back as results, not as exceptions. Functions
 * that fill a buffer mostly build a string first and leave fitting it to copyString.
 */
#include "sdk/files/paths.h"

#include "platform/environment.h"
#include "platform/paths.h"
#include "sdk/text/format.h"
#include "sdk/text/replace.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <string>

namespace fs = std::filesystem;
using KUtils::copyString;

bool getExeFolder(char* buffer, int size) {
    std::string path = platform::executablePath();
    copyString(buffer, std::string(platform::folderOf(path)).c_str(), size);
    return true;
}

bool getModulePath(char* buffer, int size) {
    copyString(buffer, platform::executablePath().c_str(), size);
    return true;
}

int getTempFolder(char* buffer, int size) {
    std::string folder = platform::getEnvironment("TMPDIR").value_or("/tmp");
    if (!folder.ends_with('/')) folder += '/';
    // The terminator is taken off copyString's count, and the floor of 0 keeps a count of 0 from
    // turning into -1.
    return std::max(copyString(buffer, folder.c_str(), size) - 1, 0);
}

FILE* fopenUtf8(const char* name, const char* mode) {
    std::string path = platform::nativePath(name);
    std::error_code ignored;
    if (fs::is_directory(path, ignored)) { // which the system would open for reading
        errno = EISDIR;
        return nullptr;
    }
    return std::fopen(path.c_str(), mode);
}

// Replaces the references of the text only, not those that a value may hold itself.
std::string expandEnvironmentVariables(const std::string& text, bool (*mayTell)(const std::string&)) {
    std::string expanded;
    size_t done = 0;
    for (size_t start; (start = text.find("${", done)) != std::string::npos;) {
        size_t end = text.find('}', start);
        // Without a closing brace the remainder, "${" included, is added unchanged by the return.
        if (end == std::string::npos) break;
        const std::string name = text.substr(start + 2, end - start - 2);
        const std::string value = platform::getEnvironment(name.c_str()).value_or("");
        expanded += text.substr(done, start - done);
        expanded += !mayTell || mayTell(value) ? value : text.substr(start, end + 1 - start);
        // With X set to "1", "a${X}b" has start 1 and end 4: "a" and "1" are added, done becomes
        // 5, and the return adds "b".
        done = end + 1;
    }
    return expanded + text.substr(done);
}

void expandEnvironmentVariables(char* path, int size) {
    const std::string text(path, size_t(KUtils::boundedLength(path, size)));
    copyString(path, expandEnvironmentVariables(text).c_str(), size);
}

namespace KUtils {

static fs::path native(const char* path) { return platform::nativePath(path ? path : ""); }

void changeToFileFolder(const char* file, char* buffer, int size) {
    // Emptied first, so that an empty buffer tells the caller that the current folder was not
    // changed.
    copyString(buffer, "", size);
    if (!file || !*file) return;
    std::string folder(platform::folderOf(platform::fullPath(file)));
    std::error_code error;
    fs::current_path(folder, error);
    if (!error) copyString(buffer, folder.c_str(), size);
}

bool fileExistsUtf8(const char* path) {
    std::error_code error;
    return fs::exists(native(path), error);
}

bool createDirectoriesUtf8(const char* path) {
    std::error_code error;
    // "a/b/" creates a and a/b, but "a/b" creates only a, as b is taken for a file name.
    fs::create_directories(native(path).parent_path(), error);
    return !error;
}

bool copyFileByBlocks(const char* source, const char* target) { return copyFileUtf8(source, target); }

bool copyFileUtf8(const char* source, const char* target) {
    std::error_code error;
    return fs::copy_file(native(source), native(target), fs::copy_options::overwrite_existing, error);
}

bool moveFileUtf8(const char* source, const char* target) {
    std::error_code error;
    // On POSIX systems a rename replaces an existing file without asking, so the target is looked
    // for first.
    if (fs::exists(native(target), error)) return false;
    fs::rename(native(source), native(target), error);
    return !error;
}

bool deleteFileUtf8(const char* path) {
    std::error_code error;
    // fs::remove would also delete an empty folder, hence the check; a file that is not there
    // gives false.
    return !fs::is_directory(native(path), error) && fs::remove(native(path), error);
}

std::string insertBeforeExtension(const std::string& name, const std::string& text, bool dot) {
    // Separators are searched along with the dot, so that the dot in "dir.d/img" is not taken for
    // an extension: the last match is '/', and the text goes to the end. A name such as ".profile"
    // has its dot at 0 and is extended at the end too.
    size_t at = name.find_last_of("./\\");
    if (at == std::string::npos || at == 0 || name[at] != '.') return name + text;
    // No second dot is added where one stands already: "img..png" and "12" give "img.12.png".
    return name.substr(0, at) + (dot && name[at - 1] != '.' ? "." : "") + text + name.substr(at);
}

void insertBeforeExtension(const char* name, const char* text, char* out, int size, bool dot) {
    copyString(out, insertBeforeExtension(name, text, dot).c_str(), size);
}

std::string insertFrameNumber(std::string name, int digits, int frame, bool dot) {
    char number[64] = "";
    if (digits > 0) safeSprintf(number, sizeof number, "%0*i", digits, frame);
    // Digits 4 and frame 7 make "0007": "img#.png" becomes "img0007.png" and is done, while
    // "img.png" goes on to the insertion.
    if (replaceAll(name, "#", number) || digits <= 0) return name;
    return insertBeforeExtension(name, number, dot);
}

void insertFrameNumber(const char* name, int digits, int frame, char* out, int size, bool dot) {
    if (out) copyString(out, name ? insertFrameNumber(name, digits, frame, dot).c_str() : "", size);
}

// Bytes from 0x80 up stay, which keeps multi-byte UTF-8 characters whole. Each byte gives one
// byte, so out needs the length of text plus one.
void sanitizeName(const char* text, char* out) {
    auto plain = [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c & 0x80);
    };
    for (; *text; text++) *out++ = plain(*text) ? *text : '_';
    *out = 0;
}

// Works in place: out never gets ahead of text, so the character looked at next is still the
// original one.
void collapseSlashes(char* text) {
    auto separator = [](char c) { return c == '/' || c == '\\'; };
    char* out = text;
    for (; *text; text++)
        if (!separator(text[0]) || !separator(text[1])) *out++ = *text;
    *out = 0;
}

} // namespace KUtils
