// From the light that arrives to the colours of the image.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsColorMapping() {
    using Mapping = KeloParams::ColorMappingParams;
    // clang-format off
    static SettingsType type("SettingsColorMapping", 2006031300, {
        {"type", 0, &Mapping::type,
         "enum=(0: Linear; 1: Exponential; 2: HSV exponential; 3: Intensity exponential; 4: Gamma "
         "correction; 5: Intensity gamma; 6: Reinhard)"_hint},
        {"affect_background", true, &Mapping::affect_background},
        {"dark_mult", 1.0f, &FrameFields::dark_mult},
        {"bright_mult", 1.0f, &FrameFields::bright_mult},
        {"gamma", 1.0f, &Mapping::gamma},
        {"subpixel_mapping", false, &Mapping::subpixel_mapping},
        {"clamp_output", false, &Mapping::clamp_output},
        {"clamp_level", 1.0f, &Mapping::clamp_level,
         "The level at which colors will be clamped if clamping is on"},
        {"adaptation_only", false, &Mapping::adaptation_only},
        {"linearWorkflow", false, &Mapping::linearWorkflow, "true to enforce linear workflow"},
        {"exposure", Color(1), &FrameDataExposure::exposure, "Additional image exposure"}});
    // clang-format on
    return type;
}

} // namespace KUtils
