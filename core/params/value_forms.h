#pragma once

// What a parameter takes, for people who write scene files.

#include <kelo/param_list.h>

#include <string>

namespace KUtils {

// Its type in a word or two, such as "list of materials".
KELO_API std::string describeType(const KeloParameterListDesc::ParamDecl&);

// How a scene file writes its value, such as [red, green, blue].
KELO_API std::string describeForm(const KeloParameterListDesc::ParamDecl&);

} // namespace KUtils
