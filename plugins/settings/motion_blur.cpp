// How long the shutter is open, and how finely motion is sampled.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsMotionBlur : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Blur = KeloParams::MotionBlurParams;
        table.add("on", &Blur::on, false);
        table.add("geom_samples", &Blur::geom_samples, IntDefault(2, mostMotionSamples));
        table.add("low_samples", &Blur::low_samples, 1);
        table.add("duration", &Blur::duration, 1.0f);
        table.add("subdivs", &Blur::subdivs, IntDefault(6, mostSubdivs));
        table.add("bias", &Blur::bias, 0.0f);
        table.add("shutter_efficiency", &SequenceDataShutterEfficiency::value, 1.0f);
        table.add("interval_center", &Blur::interval_center, 0.5f);
        table.add("camera_motion_blur", &SequenceDataCameraMotionBlur::camera_motion_blur, true);
    }

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        sequence->motionBlur.subdivs2 = sequence->motionBlur.subdivs;
    }
};

KeloPluginDesc& settingsMotionBlur() {
    static SettingsType<SettingsMotionBlur> type("SettingsMotionBlur", 2005091901);
    return type;
}

} // namespace KUtils
