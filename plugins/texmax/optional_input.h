#pragma once

#include "plugins/common/textures/inputs.h"

#include <kelo/plugin.h>

namespace KUtils {

// For an input that declares a default and yet acts otherwise while the scene gives it nothing: empties it
// then. To be called after the parameters were read.
inline void dropDefault(KeloPlugin& plugin, const char* name, ColorInput& input) {
    const KeloParameterListDesc& declared = *plugin.getDesc()->paramListDesc;
    if (input.texture ==
        queryInterface<TextureInterface>(declared.getParamDecl(declared.findParam(name)).def))
        input.texture = nullptr;
}

} // namespace KUtils
