// Depth of field: the lens, and how often it is sampled.

#include "plugins/common/settings_table.h"

namespace KUtils {

// Values bound to Lens belong to the sequence, while aperture, focal distance and rotation are
// bound to the frame's fields. The base class copies both kinds, and this class only adds a
// warning.
struct SettingsCameraDof : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Lens = KeloParams::CameraDofParams;
        table.add("on", &Lens::on, false, "true to blur what lies out of focus");
        table.add("aperture", &FrameFields::aperture, 5.0f, "The radius of the lens opening, in scene units");
        table.add("center_bias", &Lens::center_bias, 0.0f,
                  "Where on the lens the light falls: 0 evenly, above 0 more near the rim, below 0 more in "
                  "the middle");
        table.add("focal_dist", &FrameFields::focal_dist, 200.0f,
                  "The distance that is in focus, in scene units");
        table.add("sides_on", &Lens::sides_on, false,
                  "true for a lens opening with straight sides, false for a round one");
        table.add("sides_num", &Lens::sides_num, 5, "The number of straight sides, at least 3");
        table.add("rotation", &FrameFields::rotation, 0.0f, "The rotation of the lens opening, in radians");
        table.add("anisotropy", &Lens::anisotropy, 0.0f,
                  "Narrows the lens opening, from -1 (a horizontal line) over 0 to 1 (a vertical line)");
        // The number is squared: the default of 8 means at least 64 samples in a pixel.
        table.add("subdivs", &Lens::subdivs, IntDefault(8, mostSubdivs),
                  "With depth of field on, each pixel takes at least the square of this number of samples");
    }

    // The defaults are for centimetres. In metres such a lens blurs all things away.
    void setupSequence(KeloSequenceData* sequence) override {
        // Has to run first, since it puts the scene's value into cameraDof.on, which the check
        // below reads.
        SettingsPlugin::setupSequence(sequence);
        // Warns once a sequence, and only if both values are absent; either one is enough to
        // silence it. isSet asks whether the scene gives a value, not what it is, so an explicit
        // aperture of 5 brings no warning. progress may be null.
        if (sequence->cameraDof.on && sequence->progress && !paramList.isSet("aperture") &&
            !paramList.isSet("focal_dist"))
            sequence->progress->WarningMsg(
                "SettingsCameraDof has neither \"aperture\" nor \"focal_dist\": unless the RenderView has "
                "them, the "
                "lens has a radius of 5 and is sharp at 200, in the scene's units\n");
    }
};

KeloPluginDesc& settingsCameraDof() {
    static SettingsType<SettingsCameraDof> type("SettingsCameraDof", 2005092117);
    return type;
}

} // namespace KUtils
