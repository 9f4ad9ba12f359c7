// How long the shutter is open, and how finely motion is sampled.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsMotionBlur : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        sequence->motionBlur.subdivs2 = sequence->motionBlur.subdivs;
    }
};

KeloPluginDesc& settingsMotionBlur() {
    using Blur = KeloParams::MotionBlurParams;
    // clang-format off
    static SettingsType<SettingsMotionBlur> type("SettingsMotionBlur", 2005091901, {
        {"on", false, &Blur::on},
        {"geom_samples", 2, &Blur::geom_samples},
        {"low_samples", 1, &Blur::low_samples},
        {"duration", 1.0f, &Blur::duration},
        {"subdivs", 6, &Blur::subdivs},
        {"bias", 0.0f, &Blur::bias},
        {"shutter_efficiency", 1.0f, &SequenceDataShutterEfficiency::value},
        {"interval_center", 0.5f, &Blur::interval_center},
        {"camera_motion_blur", true, &SequenceDataCameraMotionBlur::camera_motion_blur}});
    // clang-format on
    return type;
}

} // namespace KUtils
