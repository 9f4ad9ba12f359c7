// Depth of field: the lens, and how often it is sampled.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsCameraDof : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Lens = KeloParams::CameraDofParams;
        table.add("on", &Lens::on, false);
        table.add("aperture", &FrameFields::aperture, 5.0f, "The radius of the lens, in the scene's units");
        table.add("center_bias", &Lens::center_bias, 0.0f);
        table.add("focal_dist", &FrameFields::focal_dist, 200.0f, "How far away things are sharp");
        table.add("sides_on", &Lens::sides_on, false);
        table.add("sides_num", &Lens::sides_num, 5);
        table.add("rotation", &FrameFields::rotation, 0.0f);
        table.add("anisotropy", &Lens::anisotropy, 0.0f);
        table.add("subdivs", &Lens::subdivs, IntDefault(8, mostSubdivs));
    }

    // The defaults are for centimetres. In metres such a lens blurs all things away.
    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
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
