// How finely displaced surfaces are divided if they have no settings of their own.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsDefaultDisplacement : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Displacement = KeloParams::DefaultDisplacementParams;
        table.add("override_on", &Displacement::override_on, true);
        table.add("edgeLength", &Displacement::edgeLength, 4.0f, "Max. height");
        table.add("viewDependent", &Displacement::viewDependent, true);
        table.add("maxSubdivs", &Displacement::maxSubdivs, IntDefault(256, mostSubdivs));
        table.add("tightBounds", &Displacement::tightBounds, true);
        table.add("amount", &Displacement::amount, 1.0f);
        table.add("relative", &Displacement::relative, false);
    }
};

KeloPluginDesc& settingsDefaultDisplacement() {
    static SettingsType<SettingsDefaultDisplacement> type("SettingsDefaultDisplacement", 2006051202);
    return type;
}

} // namespace KUtils
