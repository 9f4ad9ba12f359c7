#pragma once

// The texts of device/ as the library carries them, and how programs are put together from them.

#include <map>
#include <string>
#include <string_view>

namespace KUtils::gpu {

// By its file's name, in any case and with '_' for '.'; empty when there is none.
std::string_view findKernelModule(std::string_view name);

// Puts modules in the place of the lines that include them.
void preprocessIncludes(std::string& text);
std::string loadKernelModule(std::string_view name); // with its includes

// Puts the texts in the place of their tags, which begin with '$'. What was put in is not searched: the names
// in the comments of plug-ins may look like anything.
std::string fillTags(std::string_view text, const std::map<std::string, std::string>& tags);

} // namespace KUtils::gpu
