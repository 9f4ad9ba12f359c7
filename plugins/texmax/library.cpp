#include <kelo/library.h>

using namespace KUtils;

KeloPluginDesc &texMaxGamma(), &texColorToFloat(), &texFloatToColor(), &texRGBMultiply(), &texRGBTint(),
    &colorTextureToMono();
KeloPluginDesc &lightAmbientMax(), &lightDirectMax(), &lightSpotMax(), &lightOmniMax();

KELO_PLUGIN_LIBRARY("MaxTex", "3dsMax-specific shaders", texMaxGamma, texColorToFloat, texFloatToColor,
                    texRGBMultiply, texRGBTint, colorTextureToMono, lightAmbientMax, lightDirectMax,
                    lightSpotMax, lightOmniMax)
