// Indirect light by brute force: rays over the hemisphere of every point.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsDMCGI : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using DmcGI = KeloParams::DmcGIParams;
        table.add("subdivs", &DmcGI::subdivs, IntDefault(8, mostSubdivs), "displayName=(Subdivs)"_hint);
        table.add("depth", &DmcGI::depth, 3, "displayName=(Depth)"_hint);
    }
};

KeloPluginDesc& settingsDMCGI() {
    static SettingsType<SettingsDMCGI> type("SettingsDMCGI", 2004121302);
    return type;
}

} // namespace KUtils
