// All settings, in the order in which the library shows them.

#include <kelo/library.h>

namespace KUtils {

// Declares the functions that return the plug-in descriptions and passes the same names to the
// library's macro. Their definitions stand elsewhere in the namespace, so a name that is spelled
// differently here only shows up when the program is linked.
KeloPluginDesc &settingsKFB(), &settingsCurrentFrame(), &settingsUnitsInfo(), &settingsRenderChannels(),
    &settingsRegionsGenerator(), &settingsRaycaster(), &settingsDMCSampler(), &settingsDMCGI(),
    &settingsPhotonMap(), &settingsTGA(), &settingsSGI(), &settingsTIFF(), &settingsJPEG(), &settingsPNG(),
    &settingsEXR(), &settingsOutput(), &settingsOptions(), &settingsMotionBlur(), &settingsLightTree(),
    &settingsLightCache(), &settingsLightLinker(), &settingsIrradianceMap(), &settingsImageSampler(),
    &settingsGI(), &settingsEnvironment(), &settingsDefaultDisplacement(), &settingsColorMapping(),
    &settingsCaustics(), &settingsCameraDof(), &settingsCamera();

// A new plug-in needs an entry here as well as a declaration above. Without the declaration the
// code does not compile; without the entry it compiles, but the plug-in is not listed.
KELO_PLUGIN_LIBRARY("Settings", "Settings for Kelo", settingsKFB, settingsCurrentFrame, settingsUnitsInfo,
                    settingsRenderChannels, settingsRegionsGenerator, settingsRaycaster, settingsDMCSampler,
                    settingsDMCGI, settingsPhotonMap, settingsTGA, settingsSGI, settingsTIFF, settingsJPEG,
                    settingsPNG, settingsEXR, settingsOutput, settingsOptions, settingsMotionBlur,
                    settingsLightTree, settingsLightCache, settingsLightLinker, settingsIrradianceMap,
                    settingsImageSampler, settingsGI, settingsEnvironment, settingsDefaultDisplacement,
                    settingsColorMapping, settingsCaustics, settingsCameraDof, settingsCamera)

} // namespace KUtils
