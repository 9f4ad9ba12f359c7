#include "plugins/common/gpu/gpu_names.h"

#include <algorithm>

namespace KUtils {

namespace {

// Whether C allows the character in a name: ASCII alone, whatever the locale.
bool isIdentifierCharacter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

std::string nameOf(const Plugin& plugin) { return plugin.getName() ? plugin.getName() : ""; }

} // namespace

std::string getGpuIdentifier(std::string_view prefix, const Plugin& plugin) {
    constexpr size_t longest = 31;
    const std::string start = std::string(prefix) + "__", end = "__" + std::to_string(getGpuID(plugin));
    std::string name = nameOf(plugin).substr(0, longest - std::min(longest, start.size() + end.size()));
    std::ranges::replace_if(
        name, [](char c) { return !isIdentifierCharacter(c); }, '_');
    return start + name + end;
}

std::string getGpuComment(const Plugin& plugin) { return toGpuComment(nameOf(plugin)); }

// Replaces what would end or change a comment. Two question marks and a slash are a backslash to a compiler,
// and '<' begins the markers of a descriptor's layers.
std::string toGpuComment(std::string name) {
    auto hasMeaning = [](char c) {
        return uint8_t(c) < ' ' || c == 127 || c == '\\' || c == '?' || c == '<';
    };
    std::ranges::replace_if(name, hasMeaning, '_');
    return name;
}

} // namespace KUtils
