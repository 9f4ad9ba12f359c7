/*
 * Cuts text at ';' into paths and collects the results of folder searches. One way of cutting
 * returns all trimmed strings at once; the other walks a view of the caller's text and hands out
 * one entry per call through a single buffer, so each new entry replaces the one before.
 */
#include "sdk/files/path_lists.h"

#include "platform/paths.h"
#include "sdk/text/format.h"

namespace KUtils {

std::vector<std::string> splitPaths(std::string_view text) {
    constexpr const char* spaces = " \t";
    std::vector<std::string> paths;
    while (!text.empty()) {
        const std::string_view entry = text.substr(0, text.find(';'));
        // The separator goes along with the entry; the last entry may have none, so the step is
        // capped at what is left.
        text.remove_prefix(std::min(entry.size() + 1, text.size()));
        const size_t start = entry.find_first_not_of(spaces);
        if (start != entry.npos)
            paths.emplace_back(entry.substr(start, entry.find_last_not_of(spaces) + 1 - start));
    }
    return paths;
}

void PathCollection::setPaths(const char* text) {
    rest = text ? std::string_view(text, size_t(boundedLength(text, 51200))) : std::string_view();
}

const char* PathCollection::first(const char* text) {
    setPaths(text);
    return next();
}

const char* PathCollection::next() {
    std::string_view found = rest.substr(0, rest.find(';'));
    if (found.empty()) return nullptr;
    rest.remove_prefix(std::min(found.size() + 1, rest.size()));
    // A longer entry is cut to 1024 bytes, though rest has already moved past all of it.
    entry = found.substr(0, 1024);
    return entry.c_str();
}

void FileList::find(const char* pattern) {
    freeMem();
    std::string folder = platform::nativePath(platform::folderOf(pattern));
    for (const std::string& name : platform::findFiles(pattern))
        if (!name.starts_with("..")) files.push_back(folder + name);
}

void FileList::freeMem() {
    files.clear();
    cursor = 0;
}

} // namespace KUtils
