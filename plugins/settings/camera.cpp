// How the camera projects the scene onto the image.

#include "plugins/common/projection.h"
#include "plugins/common/settings_table.h"

namespace KUtils {

// Most parameters are bound straight to sequence or frame fields, which the base class fills. The
// two setUp overloads do the writing without a look at dont_affect_settings; only the
// setupSequence and setupFrame overrides obey it.
struct SettingsCamera : SettingsPlugin {
    // The constructor's body runs after projection is built, so the interface is complete when it
    // is registered.
    explicit SettingsCamera(KeloPluginDesc* desc) : SettingsPlugin(desc) { addInterface(&projection, 0); }

    void describe(SettingsTable table) {
        table.add("type", &KeloParams::CameraParams::type, 0,
                  "Camera type: 0 - default, 1 - spherical, 2 - cylindrical point, 3 - cylindrical ortho, 4 "
                  "- box, 5 - fish-eye, 6 - warped spherical, 7 - orthogonal, 8 - pinhole");
        table.add("height", &FrameFields::height, 400.0f, "Height of the cylindrical (ortho) camera");
        table.add("dist", &FrameFields::dist, 2.0f,
                  "Applies only to fish-eye camera. Controls distance to the sphere center");
        // Goes to a member and not to the frame, because setUp copies it only under a condition.
        // The default is pi / 4, or 45 degrees.
        table.add("fov", fov, 0.7853982f,
                  "Field of view; if negative, the field of view will not be modified",
                  "units=(radians)"_hint);
        table.add("auto_fit", &FrameFields::auto_fit, true, "The auto-fit option of the fish-eye camera");
        table.add("curve", &FrameFields::curve, 1.0f,
                  "Controls the way the rendered images is warped. Applies only to fish-eye camera");
        table.add("dont_affect_settings", dont_affect_settings, false,
                  "This is here so we can suppress a SettingsCamera node from affecting the main "
                  "KeloRenderer sequence and frame data.");
        table.addUnbound<PluginBase*>(
            "image_planes", KeloPluginInterface::ID,
            "Used only to force a re-export of the image plane geometry in RT rendering");
    }

    void setupSequence(KeloSequenceData* sequence) override {
        // Comes before the test, as dont_affect_settings is itself a parameter, and has to happen
        // even when the node stays out.
        paramList.cacheParams(0, TracePoint());
        if (!dont_affect_settings) setUp(*sequence);
    }
    void setupFrame(KeloFrameData* frame) override {
        if (!dont_affect_settings) setUp(*frame);
    }
    void setUp(KeloSequenceData& sequence) { SettingsPlugin::setupSequence(&sequence); }
    void setUp(KeloFrameData& frame) {
        SettingsPlugin::setupFrame(&frame);
        // The default never reaches the frame: without a fov in the scene the frame keeps its own,
        // although the member holds 0.7853982. A value of 0 is written, -1 is not.
        if (paramList.isSet("fov") && fov >= 0) frame.fov = fov;
    }

    float fov;
    int dont_affect_settings;
    SetupForProjection<SettingsCamera> projection{*this};
};

KeloPluginDesc& settingsCamera() {
    static SettingsType<SettingsCamera> type("SettingsCamera", 2005092101);
    return type;
}

} // namespace KUtils
