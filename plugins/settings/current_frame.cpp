// Which frame of the animation is rendered: gives its number a time and a motion interval.

#include "plugins/common/settings_table.h"

namespace KUtils {

// setupFrame gets nothing but the frame, so setupSequence keeps the sequence for it; renderEnd
// drops that pointer, which isn't owned here.
struct SettingsCurrentFrame : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) { table.add("current_frame", current_frame, 0, "current frame"); }

    void setupSequence(KeloSequenceData* s) override {
        SettingsPlugin::setupSequence(s);
        sequence = s;
    }
    void renderEnd(KeloRenderer*) override { sequence = nullptr; }

    void setupFrame(KeloFrameData* frame) override {
        auto* output = queryInterface<SequenceDataOutputOptions>(sequence);
        if (!output || !(output->framesPerSecond > 0)) return;
        const double rate = output->framesPerSecond, length = 1 / rate;
        const double inAnimation = (double(current_frame) - output->frameStart) / rate;
        // With 24 frames per second and both starts at 0, frame 36 lies at 36 / 24 = 1.5 and gets
        // t = 1. The 1e-6 keeps a quotient that rounding left just under a whole number from
        // falling to the unit before.
        frame->t = std::floor(inAnimation + sequence->animStart + 1e-6); // whole units of time

        // Center and duration are in frame lengths. At 25 frames per second, t = 1 and 0.5 for
        // both, a frame lasts 0.04, so the interval is 0.02 long around 1.02: from 1.01 to 1.03.
        const double centre = frame->t + length * sequence->motionBlur.interval_center;
        const double open = length * sequence->motionBlur.duration;
        frame->frameStart = centre - open / 2;
        frame->frameEnd = centre + open / 2;
    }

    int current_frame;

private:
    KeloSequenceData* sequence = nullptr;
};

KeloPluginDesc& settingsCurrentFrame() {
    static SettingsType<SettingsCurrentFrame> type("SettingsCurrentFrame", 2012021701);
    return type;
}

} // namespace KUtils
