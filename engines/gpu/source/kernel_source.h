#pragma once

// Finds the files of device/, whose texts are built into the library as modules, and puts programs together
// from them.

#include <map>
#include <string>
#include <string_view>

namespace KUtils::gpu {

// Finds a module by its file's name, in any case and with '_' or '.'; empty where there is none.
std::string_view findKernelModule(std::string_view name);

// Replaces the lines that include a module by its text.
void preprocessIncludes(std::string& text);
std::string loadKernelModule(std::string_view name); // with its includes

// Replaces tags, which begin with '$', by their texts. A text that was put in is not searched for tags: the
// names in the comments of plug-ins may look like some.
std::string fillTags(std::string_view text, const std::map<std::string, std::string>& tags);

} // namespace KUtils::gpu
