// The memory for geometry on demand. All else is stored only: the core's trees choose their own limits.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsRaycaster : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Raycaster = KeloParams::RaycasterParams;
        table.add("maxLevels", &Raycaster::maxLevels, 60, "Max. tree depth");
        table.add("minLeafSize", &Raycaster::minLeafSize, 0.0f, "Min. voxel size");
        table.add("faceLevelCoef", &Raycaster::faceLevelCoef, 2.0f,
                  "Balance coefficient between depth and faces per voxel");
        table.add("dynMemLimit", &Raycaster::dynMemLimit, 500, "Limit for dynamic geometry, in megabytes");
        table.add("optLevel", &Raycaster::optLevel, 0, "Optimization level (must be 0)");
    }
};

KeloPluginDesc& settingsRaycaster() {
    static SettingsType<SettingsRaycaster> type("SettingsRaycaster", 2005052801);
    return type;
}

} // namespace KUtils
