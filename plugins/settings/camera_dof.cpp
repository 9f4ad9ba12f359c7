// Depth of field: the lens, and how often it is sampled.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsCameraDof : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Lens = KeloParams::CameraDofParams;
        table.add("on", &Lens::on, false);
        table.add("aperture", &FrameFields::aperture, 5.0f);
        table.add("center_bias", &Lens::center_bias, 0.0f);
        table.add("focal_dist", &FrameFields::focal_dist, 200.0f);
        table.add("sides_on", &Lens::sides_on, false);
        table.add("sides_num", &Lens::sides_num, 5);
        table.add("rotation", &FrameFields::rotation, 0.0f);
        table.add("anisotropy", &Lens::anisotropy, 0.0f);
        table.add("subdivs", &Lens::subdivs, IntDefault(8, mostSubdivs));
    }
};

KeloPluginDesc& settingsCameraDof() {
    static SettingsType<SettingsCameraDof> type("SettingsCameraDof", 2005092117);
    return type;
}

} // namespace KUtils
