// Light bounces by brute force: rays over the hemisphere of every point.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsDMCGI() {
    using DmcGI = KeloParams::DmcGIParams;
    // clang-format off
    static SettingsType type("SettingsDMCGI", 2004121302, {
        {"subdivs", 8, &DmcGI::subdivs, "displayName=(Subdivs)"_hint},
        {"depth", 3, &DmcGI::depth, "displayName=(Depth)"_hint}});
    // clang-format on
    return type;
}

} // namespace KUtils
