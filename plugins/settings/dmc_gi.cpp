// Indirect light by brute force: rays over the hemisphere of every point.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsDMCGI : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using DmcGI = KeloParams::DmcGIParams;
        // The cost grows with the square: 8 stands for 64 rays and 16 for 256. A value of 1
        // doesn't mean a single ray, but leaves the number to the render.
        table.add("subdivs", &DmcGI::subdivs, IntDefault(8, mostSubdivs),
                  "The square root of the number of diffuse rays from a point that the camera sees; with 1 "
                  "the render chooses",
                  "displayName=(Subdivs)"_hint);
        // The first bounce isn't counted, so the default 3 lets diffuse light bounce up to four
        // times.
        table.add("depth", &DmcGI::depth, 3, "How often diffuse light bounces on after its first bounce",
                  "displayName=(Depth)"_hint);
    }
};

KeloPluginDesc& settingsDMCGI() {
    static SettingsType<SettingsDMCGI> type("SettingsDMCGI", 2004121302);
    return type;
}

} // namespace KUtils
