// What one unit of the scene is in metres, seconds and photometric power.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsUnitsInfo : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        if (!queryInterface<SequenceDataUnitsInfo>(sequence))
            report(*this, *sequence, "Cannot get EXT_SDATA_UNITSINFO interface.");
    }
};

KeloPluginDesc& settingsUnitsInfo() {
    using Units = SequenceDataUnitsInfo;
    // clang-format off
    static SettingsType<SettingsUnitsInfo> type("SettingsUnitsInfo", 2007041202, {
        {"meters_scale", 1.0f, &Units::meters_scale,
         "The number by which a 3d distance must be multiplied to covert it into meters."},
        {"photometric_scale", 0.001f, &Units::photometric_scale,
         "The number by which the power of photometric lights should be scaled when rendering."},
        {"scene_upDir", Vector(0, 0, 1), &Units::upDir, "The 'up' direction for the scene."},
        {"seconds_scale", 1.0f, &Units::seconds_scale,
         "The number by which a scene time unit must be multiplied to convert it to seconds."}});
    // clang-format on
    return type;
}

} // namespace KUtils
