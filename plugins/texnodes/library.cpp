// All nodes, in the order in which the library shows them.

#include <kelo/library.h>

using namespace KUtils;

// Declares the functions that describe the nodes and hands them to the plugin library. Each
// function is defined next to its node and returns a reference to a static description. No header
// declares them, so name and signature here must match the definition exactly, or linking fails.
// The definitions must also stay outside unnamed namespaces, as they are called from here.
KeloPluginDesc &texSurfaceLuminance(), &particleTex(), &texUserScalar(), &texUserColor(), &texNoiseMaya(),
    &texTemperatureToColor(), &mtlStreakFade(), &texVertexColorDirect(), &texMayaConversion(), &texStencil(),
    &texColorAndAlpha(), &texLuminance(), &texMeshVertexColorChannel(), &texMeshVertexColorWithDefault(),
    &texMeshVertexColor(), &texMayaContrast(), &texUVWGenToTexture(), &texCondition2(), &transformToTex(),
    &floatToTex(), &texPlusMinusAverage(), &texDistanceBetween(), &texVectorToColor(), &texVectorProduct(),
    &texSetRange(), &texHSVToRGB(), &texRGBToHSV(), &mayaProjectionTex(), &uvwGenMayaPlace2dTexture(),
    &mayaMtlMatte(), &mayaGamma(), &mayaMultiplyDivide(), &texHairSampler(), &texKeloFurSampler(),
    &texMayaHairTransparency(), &texMayaHairIncandescence(), &texMayaHairColor(), &texMayaFluidTransformed(),
    &texMayaFluidCombined(), &texMayaFluidProcedural(), &texMayaFluid();

// Takes the functions themselves, without calling them in the list. A new node needs an entry here
// as well as a declaration above; with the declaration alone it would compile but not be in the
// library.
KELO_PLUGIN_LIBRARY("MayaTex", "Maya-specific shaders", texSurfaceLuminance, particleTex, texUserScalar,
                    texUserColor, texNoiseMaya, texTemperatureToColor, mtlStreakFade, texVertexColorDirect,
                    texMayaConversion, texStencil, texColorAndAlpha, texLuminance, texMeshVertexColorChannel,
                    texMeshVertexColorWithDefault, texMeshVertexColor, texMayaContrast, texUVWGenToTexture,
                    texCondition2, transformToTex, floatToTex, texPlusMinusAverage, texDistanceBetween,
                    texVectorToColor, texVectorProduct, texSetRange, texHSVToRGB, texRGBToHSV,
                    mayaProjectionTex, uvwGenMayaPlace2dTexture, mayaMtlMatte, mayaGamma, mayaMultiplyDivide,
                    texHairSampler, texKeloFurSampler, texMayaHairTransparency, texMayaHairIncandescence,
                    texMayaHairColor, texMayaFluidTransformed, texMayaFluidCombined, texMayaFluidProcedural,
                    texMayaFluid)
