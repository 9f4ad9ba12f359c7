// How finely displaced surfaces are divided if they have no settings of their own.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsDefaultDisplacement : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    // Each entry is bound to a member of the render's own parameters, so the struct needs no
    // fields and no setupSequence.
    void describe(SettingsTable table) {
        using Displacement = KeloParams::DefaultDisplacementParams;
        table.add("override_on", &Displacement::override_on, true,
                  "true to give the values below to all materials with displacement");
        table.add("edgeLength", &Displacement::edgeLength, 4.0f,
                  "The length of the edges that surfaces are divided down to");
        // Gives edgeLength its unit, so the two belong together: the default 4 means 4 pixels, and
        // with this off the same 4 means 4 scene units.
        table.add("viewDependent", &Displacement::viewDependent, true,
                  "true if edgeLength is in pixels, false if it is in scene units");
        // Limits what edgeLength can ask for: an edge of 2048 pixels at edgeLength 4 would need
        // 512 parts, but gets at most 256 by default.
        table.add("maxSubdivs", &Displacement::maxSubdivs, IntDefault(256, mostSubdivs),
                  "Into how many parts an edge is divided at most");
        table.add("tightBounds", &Displacement::tightBounds, true,
                  "Stored only: true to measure how far the displacement reaches");
        table.add("amount", &Displacement::amount, 1.0f, "Multiplies the height of the displacement");
        table.add("relative", &Displacement::relative, false,
                  "Stored only: true if amount is relative to the size of the object");
    }
};

KeloPluginDesc& settingsDefaultDisplacement() {
    static SettingsType<SettingsDefaultDisplacement> type("SettingsDefaultDisplacement", 2006051202);
    return type;
}

} // namespace KUtils
