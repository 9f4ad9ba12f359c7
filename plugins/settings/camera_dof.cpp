// Depth of field: the lens, and how often it is sampled.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsCameraDof() {
    using Lens = KeloParams::CameraDofParams;
    // clang-format off
    static SettingsType type("SettingsCameraDof", 2005092117, {
        {"on", false, &Lens::on},
        {"aperture", 5.0f, &FrameFields::aperture},
        {"center_bias", 0.0f, &Lens::center_bias},
        {"focal_dist", 200.0f, &FrameFields::focal_dist},
        {"sides_on", false, &Lens::sides_on},
        {"sides_num", 5, &Lens::sides_num},
        {"rotation", 0.0f, &FrameFields::rotation},
        {"anisotropy", 0.0f, &Lens::anisotropy},
        {"subdivs", 8, &Lens::subdivs}});
    // clang-format on
    return type;
}

} // namespace KUtils
