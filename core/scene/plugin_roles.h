#pragma once

// Which part a plug-in plays when a render is set up.

#include <kelo/engine.h>
#include <kelo/setup.h>

namespace KUtils {

enum SetupType : PluginID {
    settingsUnitsInfo = 2007041202,
    settingsCurrentFrame = 2012021701,
    settingsCamera = 2005092101,
    settingsCameraDof = 2005092117,
    settingsEXR = 2007111502,
    cameraDefault = 2012052901,
    rtEngine = RTEngineInterface::pluginType,
};

inline bool isSettings(Plugin& plugin) {
    return queryInterface<RenderSettingsInterface>(&plugin) || queryInterface<RenderViewExtension>(&plugin);
}

// Whether the plug-in says where the camera stands and looks. The EXR settings have the same interface, but
// only read the view through it.
inline bool isRenderView(Plugin& plugin) {
    return plugin.getPluginID() != settingsEXR && queryInterface<RenderViewExtension>(&plugin);
}

// Whether the plug-in writes the camera's settings. Such plug-ins overwrite what those before them have
// written.
inline bool isCamera(Plugin& plugin) {
    const PluginID type = plugin.getPluginID();
    return isRenderView(plugin) || type == settingsCamera || type == settingsCameraDof ||
           type == cameraDefault;
}

} // namespace KUtils
