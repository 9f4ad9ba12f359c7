#pragma once

class GUIHandler;

namespace KUtils {

GUIHandler* getGUIHandler(); // null: the core opens no window

} // namespace KUtils
