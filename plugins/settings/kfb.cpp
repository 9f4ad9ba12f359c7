// Bloom and glare that the frame buffer lays over its image.

#include "plugins/common/settings_table.h"

#include <kelo/framebuffer.h>

namespace KUtils {

struct SettingsKFB : SettingsPlugin, LensEffectsParams {
    using SettingsPlugin::SettingsPlugin;

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        KeloKFB* frameBuffer = sequence->frameBuffer;
        if (KeloLensEffectsReceiver* effects = frameBuffer ? frameBuffer->getLensEffects() : nullptr) {
            receiver = 1;
            effects->setParams(*this);
        }
        if (auto* ofRender = queryInterface<SequenceDataLensEffectsParams>(sequence))
            ofRender->params = *this;
    }
};

KeloPluginDesc& settingsKFB() {
    using Effects = LensEffectsParams;
    // clang-format off
    static SettingsType<SettingsKFB> type("SettingsKFB", 2012012401, {
        {"bloom_on", false, &Effects::bloom_on},
        {"bloom_fill_edges", true, &Effects::bloom_fill_edges},
        {"bloom_weight", 20.0f, &Effects::bloom_weight},
        {"bloom_size", 20.0f, &Effects::bloom_size},
        {"bloom_shape", 4.0f, &Effects::bloom_shape},
        {"bloom_mode", 0, &Effects::bloom_mode, "0-image 1-image and buffer  2-buffer"},
        {"bloom_mask_intensity_on", false, &Effects::bloom_mask_intensity_on},
        {"bloom_mask_intensity", 3.0f, &Effects::bloom_mask_intensity},
        {"bloom_mask_objid_on", false, &Effects::bloom_mask_objid_on},
        {"bloom_mask_objid", 0, &Effects::bloom_mask_objid},
        {"bloom_mask_mtlid_on", false, &Effects::bloom_mask_mtlid_on},
        {"bloom_mask_mtlid", 0, &Effects::bloom_mask_mtlid},
        {"glare_on", false, &Effects::glare_on},
        {"glare_fill_edges", true, &Effects::glare_fill_edges},
        {"glare_weight", 50.0f, &Effects::glare_weight},
        {"glare_size", 20.0f, &Effects::glare_size},
        {"glare_type", 0, &Effects::glare_type,
         "0- from image  1 - from render camera  2 - from camera params"},
        {"glare_mode", 0, &Effects::glare_mode, "0-image 1-image and buffer  2-buffer"},
        {"glare_image_path", "", &Effects::glare_image_path},
        {"glare_obstacle_image_path", "", &Effects::glare_obstacle_image_path},
        {"glare_diffraction_on", false, &Effects::glare_diffraction_on},
        {"glare_use_obstacle_image", false, &Effects::glare_use_obstacle_image},
        {"glare_cam_blades_on", true, &Effects::glare_cam_blades_on},
        {"glare_cam_num_blades", 6, &Effects::glare_cam_num_blades},
        {"glare_cam_rotation", 0.0f, &Effects::glare_cam_rotation, "Rotation in degrees from 0.0 - 360.0"},
        {"glare_cam_fnumber", 8.0f, &Effects::glare_cam_fnumber},
        {"glare_mask_intensity_on", false, &Effects::glare_mask_intensity_on},
        {"glare_mask_intensity", 3.0f, &Effects::glare_mask_intensity},
        {"glare_mask_objid_on", false, &Effects::glare_mask_objid_on},
        {"glare_mask_objid", 0, &Effects::glare_mask_objid},
        {"glare_mask_mtlid_on", false, &Effects::glare_mask_mtlid_on},
        {"glare_mask_mtlid", 0, &Effects::glare_mask_mtlid},
        {"interactive", true, &Effects::interactive}});
    // clang-format on
    return type;
}

} // namespace KUtils
