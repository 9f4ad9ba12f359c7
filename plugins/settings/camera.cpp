// The projection.

#include "plugins/common/projection.h"
#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsCamera : SettingsPlugin {
    explicit SettingsCamera(KeloPluginDesc* desc) : SettingsPlugin(desc) { addInterface(&projection, 0); }

    void setupSequence(KeloSequenceData* sequence) override {
        paramList.cacheParams(0, TracePoint());
        if (!dont_affect_settings) setUp(*sequence);
    }
    void setupFrame(KeloFrameData* frame) override {
        if (!dont_affect_settings) setUp(*frame);
    }
    void setUp(KeloSequenceData& sequence) { SettingsPlugin::setupSequence(&sequence); }
    void setUp(KeloFrameData& frame) {
        SettingsPlugin::setupFrame(&frame);
        if (paramList.isSet("fov") && fov >= 0) frame.fov = fov;
    }

    float fov;
    int dont_affect_settings;
    SetupForProjection<SettingsCamera> projection{*this};
};

KeloPluginDesc& settingsCamera() {
    // clang-format off
    static SettingsType<SettingsCamera> type("SettingsCamera", 2005092101, {
        {"type", 0, &KeloParams::CameraParams::type,
         "Camera type: 0 - default, 1 - spherical, 2 - cylindrical point, 3 - cylindrical ortho, 4 "
         "- box, 5 - fish-eye, 6 - warped spherical, 7 - orthogonal, 8 - pinhole"},
        {"height", 400.0f, &FrameFields::height, "Height of the cylindrical (ortho) camera"},
        {"dist", 2.0f, &FrameFields::dist,
         "Applies only to fish-eye camera. Controls distance to the sphere center"},
        {"fov", 0.7853982f, &SettingsCamera::fov,
         "Field of view; if negative, the field of view will not be modified"},
        {"auto_fit", true, &FrameFields::auto_fit, "The auto-fit option of the fish-eye camera"},
        {"curve", 1.0f, &FrameFields::curve,
         "Controls the way the rendered images is warped. Applies only to fish-eye camera"},
        {"dont_affect_settings", false, &SettingsCamera::dont_affect_settings,
         "This is here so we can suppress a SettingsCamera node from affecting the main "
         "KeloRenderer sequence and frame data."},
        {"image_planes", PluginParam{KeloPluginInterface::ID},
         "Used only to force a re-export of the image plane geometry in RT rendering"}});
    // clang-format on
    return type;
}

} // namespace KUtils
