// What one unit of the scene is in metres, seconds and photometric power.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsUnitsInfo : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Units = SequenceDataUnitsInfo;
        // The table is given members of the sequence's extension and not of this struct, so the
        // values are held there and the plug-in needs no fields. With a scale of 0.0254, for
        // example, 100 units are 2.54 metres.
        table.add("meters_scale", &Units::meters_scale, 1.0f,
                  "The number by which a 3d distance must be multiplied to covert it into meters.");
        table.add("photometric_scale", &Units::photometric_scale, 0.001f,
                  "The number by which the power of photometric lights should be scaled when rendering.");
        table.add("scene_upDir", &Units::upDir, Vector(0, 0, 1), "The 'up' direction for the scene.");
        table.add("seconds_scale", &Units::seconds_scale, 1.0f,
                  "The number by which a scene time unit must be multiplied to convert it to seconds.");
    }

    void setupSequence(KeloSequenceData* sequence) override {
        // The base class does the passing on of values, so an override that left out this call
        // would lose them.
        SettingsPlugin::setupSequence(sequence);
        // Without the extension the values have nowhere to go, which is reported and does not stop
        // the render.
        if (!queryInterface<SequenceDataUnitsInfo>(sequence))
            report(*this, *sequence, "Cannot get EXT_SDATA_UNITSINFO interface.");
    }
};

KeloPluginDesc& settingsUnitsInfo() {
    static SettingsType<SettingsUnitsInfo> type("SettingsUnitsInfo", 2007041202);
    return type;
}

} // namespace KUtils
