#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace platform {

// Names from scenes and settings may hold either separator; every name that we make holds '/'.
std::string nativePath(std::string_view path);
// The folder with its separator, empty when there is none, and what follows it.
std::string_view folderOf(std::string_view path);
std::string_view fileNameOf(std::string_view path);
std::string fullPath(std::string_view path);
bool isBelow(std::string_view path, std::string_view folder); // by their full paths

// The names of the files and folders that match a mask such as "plugins/*.so", sorted, letter case ignored in
// both. '*' stands for any text, '?' for one character, and "*.*" matches names without a dot too.
std::vector<std::string> findFiles(std::string_view mask);

std::string executablePath();

} // namespace platform
