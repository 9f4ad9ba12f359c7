#pragma once

#include "plugins/common/textures/inputs.h"

#include <kelo/plugin.h>

namespace KUtils {

// Empties an input that still holds its parameter's default, for textures that act differently while the
// scene gives them nothing. To be called in frameBegin, after the parameters were read.
inline void dropDefault(KeloPlugin& plugin, const char* name, ColorInput& input) {
    const KeloParameterListDesc& declared = *plugin.getDesc()->paramListDesc;
    if (input.texture ==
        queryInterface<TextureInterface>(declared.getParamDecl(declared.findParam(name)).def))
        input.texture = nullptr;
}

} // namespace KUtils
