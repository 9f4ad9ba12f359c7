// The textures and lights of this folder as one library.

#include <kelo/library.h>

using namespace KUtils;

// Gathers the plugins of this folder into one library: it declares a function for each, returning
// a reference to its description, and hands all the names to KELO_PLUGIN_LIBRARY. The declarations
// are written by hand, so they must match the definitions in name and return type, or linking
// fails.
KeloPluginDesc &texCompMax(), &texMaxGamma(), &texColorToFloat(), &texFloatToColor(), &texRGBMultiply(),
    &texRGBTint(), &texCombineColorLightMtl(), &texCombineColor(), &texCombineFloat(), &texBezierCurve(),
    &texNormalMapFlip(), &texOutput(), &uvwGenObjectBBox(), &mtlObjBBox(), &texGradient(), &texFalloff(),
    &texNoiseMax(), &texMaskMax(), &texMix(), &texMarbleMax(), &texSwirl(), &texTiles(), &texSpeckle(),
    &texSmoke(), &texStucco(), &texSplat(), &texLayeredMax(), &texOstrelDistortion(), &texOstrelNoise(),
    &texOstrelTile(), &texOstrelWood(), &texOstrelGrad(), &texGradRamp(), &colorCorrect(),
    &colorTextureToMono(), &colorCorrection();
KeloPluginDesc &lightAmbientMax(), &lightDirectMax(), &lightSpotMax(), &lightOmniMax();

// A new plugin needs its name both above and in this list. With the declaration alone the file
// still compiles, but the plugin is not handed over.
KELO_PLUGIN_LIBRARY("MaxTex", "3dsMax-specific shaders", texCompMax, texMaxGamma, texColorToFloat,
                    texFloatToColor, texRGBMultiply, texRGBTint, texCombineColorLightMtl, texCombineColor,
                    texCombineFloat, texBezierCurve, texNormalMapFlip, texOutput, uvwGenObjectBBox,
                    mtlObjBBox, texGradient, texFalloff, texNoiseMax, texMaskMax, texMix, texMarbleMax,
                    texSwirl, texTiles, texSpeckle, texSmoke, texStucco, texSplat, texLayeredMax,
                    texOstrelDistortion, texOstrelNoise, texOstrelTile, texOstrelWood, texOstrelGrad,
                    texGradRamp, colorCorrect, colorTextureToMono, colorCorrection, lightAmbientMax,
                    lightDirectMax, lightSpotMax, lightOmniMax)
