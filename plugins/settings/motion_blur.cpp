// How long the shutter is open, and how finely motion is sampled.

#include "plugins/common/settings_table.h"

namespace KUtils {

// Ties the motion blur parameters to members of the sequence's settings, two of them in structs of
// their own. The base class stores the values for each sequence, and setupSequence then copies one
// of them to a second member.
struct SettingsMotionBlur : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Blur = KeloParams::MotionBlurParams;
        table.add("on", &Blur::on, false, "true to blur what moves while the shutter is open");
        table.add("geom_samples", &Blur::geom_samples, IntDefault(2, mostMotionSamples),
                  "At how many moments of the open shutter the scene tells where moving objects are");
        table.add("low_samples", &Blur::low_samples, 1,
                  "Stored only: a second, lower number of motion samples");
        table.add("duration", &Blur::duration, 1.0f, "How long the shutter is open, in frames");
        // Counts as a square: 6 means at least 6 x 6 = 36 samples for a pixel.
        table.add("subdivs", &Blur::subdivs, IntDefault(6, mostSubdivs),
                  "With motion blur on, each pixel takes at least the square of this number of samples");
        table.add("bias", &Blur::bias, 0.0f,
                  "Which part of the motion shows most: 0 all alike, above 0 its end, below 0 its beginning");
        table.add("shutter_efficiency", &SequenceDataShutterEfficiency::value, 1.0f,
                  "1 for a shutter that opens and closes at once; the lower, the longer both take (0 to 1)");
        // Gives the open span together with duration: around 0.5, a duration of 1 runs from 0 to
        // 1, and one of 0.5 from 0.25 to 0.75.
        table.add("interval_center", &Blur::interval_center, 0.5f,
                  "The middle of the open shutter, in frames from the frame's own time");
        table.add("camera_motion_blur", &SequenceDataCameraMotionBlur::camera_motion_blur, true,
                  "true if the motion of the camera blurs the picture too");
    }

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        // Must follow the base call, which stores the scene's subdivs in the sequence; before it,
        // subdivs2 would get the old number.
        sequence->motionBlur.subdivs2 = sequence->motionBlur.subdivs;
    }
};

KeloPluginDesc& settingsMotionBlur() {
    static SettingsType<SettingsMotionBlur> type("SettingsMotionBlur", 2005091901);
    return type;
}

} // namespace KUtils
