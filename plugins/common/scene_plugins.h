#pragma once

// Plug-ins that another plug-in makes for the time of a render or a frame.

#include <kelo/renderer.h>

namespace KUtils {

PluginManager* getScenePluginManager(KeloRenderer*); // null: the renderer has none

// Makes a plug-in that scene files leave out. Null when there is no such type; the caller deletes it through
// the manager.
Plugin* createScenePlugin(const char* typeName, PluginManager*);

} // namespace KUtils
