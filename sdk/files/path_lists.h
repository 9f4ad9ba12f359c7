#pragma once

// Lists of paths: those that a text separates by ';', and those that a search in a folder gives.

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace KUtils {

// The entries of a list that a user has written: without empty ones and the spaces around them.
std::vector<std::string> splitPaths(std::string_view text);

// An empty entry ends the list: "a;b;;c" gives a and b.
class PathCollection {
public:
    void setPaths(const char* text); // read in place: it has to stay
    const char* first(const char* text);
    const char* next(); // null at the end

private:
    std::string_view rest;
    std::string entry;
};

// What matches a pattern such as "folder/*.so", files and folders alike, sorted; with the pattern's folder.
class FileList {
public:
    void find(const char* pattern);
    int count() const { return int(files.size()); }
    const char* getFile(int i) const { return i >= 0 && i < count() ? files[size_t(i)].c_str() : nullptr; }
    const char* next() { return cursor < count() ? getFile(cursor++) : nullptr; }
    void freeMem();

private:
    std::vector<std::string> files;
    int cursor = 0;
};

} // namespace KUtils
