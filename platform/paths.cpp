/*
 * Turns paths with either separator into Linux paths and answers questions about them. The small
 * helpers only cut or copy text, while fullPath, findFiles and executablePath ask the file system
 * and take its failures in an error_code. isBelow compares two results of fullPath, and findFiles
 * splits its argument into a folder to walk and a mask that matches tests against each name.
 */
#include "platform/paths.h"

#include <algorithm>
#include <filesystem>
#include <strings.h>

namespace platform {

namespace fs = std::filesystem;

std::string nativePath(std::string_view path) {
    std::string native(path);
    std::replace(native.begin(), native.end(), '\\', '/');
    return native;
}

// Without a separator npos + 1 wraps to 0, so "c.so" has an empty folder and is wholly file name.
// Both results point into the caller's text.
std::string_view folderOf(std::string_view path) { return path.substr(0, path.find_last_of("/\\") + 1); }

std::string_view fileNameOf(std::string_view path) { return path.substr(path.find_last_of("/\\") + 1); }

// Symbolic links matter only in a path with "..": there it is resolved through the links that exist.
std::string fullPath(std::string_view path) {
    std::error_code error;
    fs::path full = fs::absolute(nativePath(path), error);
    if (std::find(full.begin(), full.end(), "..") == full.end()) return full.lexically_normal();
    fs::path resolved = fs::weakly_canonical(full, error);
    return error ? full : resolved;
}

bool isBelow(std::string_view path, std::string_view folder) {
    std::string place = fullPath(folder);
    // Without this slash "/ab/c" would count as below "/a".
    if (!place.ends_with('/')) place += '/';
    const std::string full = fullPath(path);
    return full.starts_with(place) && full.find("/../") == full.npos; // what could not be resolved
}

static bool matches(const char* mask, const char* name) {
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; };
    auto continues = [](char c) { return (c & 0xC0) == 0x80; }; // inside a UTF-8 character
    const char *star = nullptr, *resume = nullptr;
    while (*name) {
        if (*mask == '*') {
            star = ++mask;
            resume = name;
        } else if (*mask == '?') {
            mask++;
            while (continues(*++name)) {
            }
        } else if (lower(*mask) == lower(*name)) {
            mask++;
            name++;
        } else if (star) {
            // The last star takes one character more and the mask starts again behind it. For
            // "*.so" and "a.so.so" the first ".so" fits too early; the retries move on to the
            // second.
            mask = star;
            name = ++resume;
        } else {
            return false;
        }
    }
    while (*mask == '*') mask++;
    return !*mask;
}

std::vector<std::string> findFiles(std::string_view path) {
    std::string folder = nativePath(folderOf(path)), mask(fileNameOf(path));
    if (mask == "*.*") mask = "*";
    std::vector<std::string> names;
    std::error_code error;
    fs::directory_iterator entry(folder.empty() ? "." : folder, error), end;
    for (; !error && entry != end; entry.increment(error)) {
        std::string name = entry->path().filename();
        if (matches(mask.c_str(), name.c_str())) names.push_back(std::move(name));
    }
    std::sort(names.begin(), names.end(), [](const std::string& a, const std::string& b) {
        // Names that differ only in letter case fall back to byte order, so the result does not
        // depend on the order of the directory.
        int order = strcasecmp(a.c_str(), b.c_str());
        return order ? order < 0 : a < b;
    });
    return names;
}

std::string executablePath() {
    std::error_code error;
    return fs::read_symlink("/proc/self/exe", error);
}

} // namespace platform
