#include <kelo/library.h>

using namespace KUtils;

KeloPluginDesc &texMaxGamma(), &texColorToFloat(), &texFloatToColor(), &texRGBMultiply(), &texRGBTint(),
    &colorTextureToMono();

// The four lights come last.
KELO_PLUGIN_LIBRARY("MaxTex", "3dsMax-specific shaders", texMaxGamma, texColorToFloat, texFloatToColor,
                    texRGBMultiply, texRGBTint, colorTextureToMono)
