// How the trees are built through which rays find the geometry.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsRaycaster() {
    using Raycaster = KeloParams::RaycasterParams;
    // clang-format off
    static SettingsType type("SettingsRaycaster", 2005052801, {
        {"maxLevels", 60, &Raycaster::maxLevels, "Max. tree depth"},
        {"minLeafSize", 0.0f, &Raycaster::minLeafSize, "Min. voxel size"},
        {"faceLevelCoef", 2.0f, &Raycaster::faceLevelCoef,
         "Balance coefficient between depth and faces per voxel"},
        {"dynMemLimit", 500, &Raycaster::dynMemLimit, "Limit for dynamic geometry, in megabytes"},
        {"optLevel", 0, &Raycaster::optLevel, "Optimization level (must be 0)"}});
    // clang-format on
    return type;
}

} // namespace KUtils
