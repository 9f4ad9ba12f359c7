// How the light that reaches the camera becomes the colours of the image.

#include "plugins/common/settings_table.h"

namespace KUtils {

// dark_mult, bright_mult and exposure are bound to frame data, the rest to the sequence's
// ColorMappingParams. The base class does the copying, so a new parameter needs only a line in the
// table.
struct SettingsColorMapping : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Mapping = KeloParams::ColorMappingParams;
        table.add("type", &Mapping::type, 0, "How the light of the scene becomes the colors of the image",
                  "enum=(0: Linear; 1: Exponential; 2: HSV exponential; 3: Intensity exponential; "
                  "4: Gamma correction; 5: Intensity gamma; 6: Reinhard)"_hint);
        table.add("affect_background", &Mapping::affect_background, true,
                  "false to leave the background as it is");
        table.add("dark_mult", &FrameFields::dark_mult, 1.0f,
                  "Multiplies dark colors; with gamma types and Reinhard all colors");
        table.add("bright_mult", &FrameFields::bright_mult, 1.0f,
                  "Multiplies bright colors; with gamma types the gamma; with Reinhard 1 is linear, and less "
                  "dims highlights");
        // A gamma of 2 takes 0.25 to 0.25 ^ (1 / 2) = 0.5, and 1 changes nothing.
        table.add("gamma", &Mapping::gamma, 1.0f,
                  "The mapped colors are raised to 1 / gamma, in .exr files too");
        // The order matters once the mapping is not linear. With clamping at 1, samples of 0 and 4
        // give a mean of 0.5 if each is mapped, but 1 if their mean of 2 is mapped.
        table.add("subpixel_mapping", &Mapping::subpixel_mapping, false,
                  "true to map each sample, false to map their mean in a pixel");
        table.add("clamp_output", &Mapping::clamp_output, false,
                  "true to limit the mapped colors to clamp_level");
        // Has no effect by default, as clamp_output is off.
        table.add("clamp_level", &Mapping::clamp_level, 1.0f,
                  "The level at which colors will be clamped if clamping is on");
        table.add("adaptation_only", &Mapping::adaptation_only, false,
                  "true to leave all colors as they are, such as for .exr files with the light of the scene");
        table.add("linearWorkflow", &Mapping::linearWorkflow, false, "true to enforce linear workflow");
        // A colour and not a single number, so each channel can have its own exposure.
        table.add("exposure", &FrameDataExposure::exposure, Color(1), "Additional image exposure");
    }
};

KeloPluginDesc& settingsColorMapping() {
    static SettingsType<SettingsColorMapping> type("SettingsColorMapping", 2006031300);
    return type;
}

} // namespace KUtils
