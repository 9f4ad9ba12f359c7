#include "sdk/files/path_lists.h"

#include "platform/paths.h"
#include "sdk/text/format.h"

namespace KUtils {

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
