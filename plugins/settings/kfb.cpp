// The frame buffer's settings for bloom and glare, as scenes store them. They are handed on but change no
// picture: EffectLens, which makes bloom and glare, has settings of its own.

#include "plugins/common/settings_table.h"

#include <kelo/frame_buffer.h>

namespace KUtils {

// Takes the bloom and glare parameters into inherited fields and hands them on as one
// LensEffectsParams. As the struct is itself a LensEffectsParams, it can be passed and copied
// whole, and no list of single assignments has to keep step with the table. For each sequence the
// fields go two ways that do not depend on each other: to the lens effects of the frame buffer, if
// it has them, and to the sequence's own copy, if it offers one. The fields must be filled before
// either happens.
struct SettingsKFB : SettingsPlugin, LensEffectsParams {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        table.add("bloom_on", bloom_on, false, "Stored only: true to add bloom");
        table.add("bloom_fill_edges", bloom_fill_edges, true,
                  "Stored only: true if the image's border goes on outside of it");
        // Percent, not a share from 0 to 1: the default of 20 means a fifth.
        table.add("bloom_weight", bloom_weight, 20.0f, "Stored only: how strong the bloom is, in percent");
        // Relative to the image, so it holds at different resolutions: 20 means 128 pixels in an
        // image 640 pixels wide and 384 in one of 1920.
        table.add("bloom_size", bloom_size, 20.0f,
                  "Stored only: the width of the bloom, in percent of the image's width");
        table.add("bloom_shape", bloom_shape, 4.0f, "Stored only: how fast the bloom fades");
        table.add("bloom_mode", bloom_mode, 0, "0-image 1-image and buffer  2-buffer");
        // Each mask takes two parameters, a switch and a value. The switch is off by default, so
        // the 3.0 below asks for nothing until a scene turns it on.
        table.add("bloom_mask_intensity_on", bloom_mask_intensity_on, false,
                  "Stored only: true to choose pixels by bloom_mask_intensity");
        table.add("bloom_mask_intensity", bloom_mask_intensity, 3.0f,
                  "Stored only: the brightness above which pixels get bloom");
        table.add("bloom_mask_objid_on", bloom_mask_objid_on, false,
                  "Stored only: true to choose pixels by bloom_mask_objid");
        table.add("bloom_mask_objid", bloom_mask_objid, 0,
                  "Stored only: the id of the objects that get bloom");
        table.add("bloom_mask_mtlid_on", bloom_mask_mtlid_on, false,
                  "Stored only: true to choose pixels by bloom_mask_mtlid");
        table.add("bloom_mask_mtlid", bloom_mask_mtlid, 0,
                  "Stored only: the id of the materials that get bloom");
        table.add("glare_on", glare_on, false, "Stored only: true to add glare");
        table.add("glare_fill_edges", glare_fill_edges, true,
                  "Stored only: true if the image's border goes on outside of it");
        table.add("glare_weight", glare_weight, 50.0f, "Stored only: how strong the glare is, in percent");
        table.add("glare_size", glare_size, 20.0f,
                  "Stored only: the width of the glare, in percent of the image's width");
        table.add("glare_type", glare_type, 0,
                  "0- from image  1 - from render camera  2 - from camera params");
        // Has the same three codes as bloom_mode but is a value of its own, so the two can differ.
        table.add("glare_mode", glare_mode, 0, "0-image 1-image and buffer  2-buffer");
        table.add("glare_image_path", glare_image_path, "",
                  "Stored only: the file with the image of the glare");
        table.add("glare_obstacle_image_path", glare_obstacle_image_path, "",
                  "Stored only: the file that shows what lies before the lens");
        table.add("glare_diffraction_on", glare_diffraction_on, false,
                  "Stored only: true to spread red light wider than blue");
        table.add("glare_use_obstacle_image", glare_use_obstacle_image, false,
                  "Stored only: true to use glare_obstacle_image_path");
        table.add("glare_cam_blades_on", glare_cam_blades_on, true,
                  "Stored only: true for a lens opening with straight sides");
        table.add("glare_cam_num_blades", glare_cam_num_blades, 6,
                  "Stored only: the number of straight sides");
        table.add("glare_cam_rotation", glare_cam_rotation, 0.0f, "Rotation in degrees from 0.0 - 360.0");
        table.add("glare_cam_fnumber", glare_cam_fnumber, 8.0f, "Stored only: the f-number of the lens");
        table.add("glare_mask_intensity_on", glare_mask_intensity_on, false,
                  "Stored only: true to choose pixels by glare_mask_intensity");
        table.add("glare_mask_intensity", glare_mask_intensity, 3.0f,
                  "Stored only: the brightness above which pixels get glare");
        table.add("glare_mask_objid_on", glare_mask_objid_on, false,
                  "Stored only: true to choose pixels by glare_mask_objid");
        table.add("glare_mask_objid", glare_mask_objid, 0,
                  "Stored only: the id of the objects that get glare");
        table.add("glare_mask_mtlid_on", glare_mask_mtlid_on, false,
                  "Stored only: true to choose pixels by glare_mask_mtlid");
        table.add("glare_mask_mtlid", glare_mask_mtlid, 0,
                  "Stored only: the id of the materials that get glare");
        table.add("interactive", interactive, true, "Stored only: true to show changes at once");
    }

    void setupSequence(KeloSequenceData* sequence) override {
        // Goes first because nothing else here fills the fields that are handed on below.
        SettingsPlugin::setupSequence(sequence);
        KeloKFB* frameBuffer = sequence->frameBuffer;
        // Both steps may yield null: the sequence may have no frame buffer, or the frame buffer no
        // lens effects. Then receiver stays as it was.
        if (KeloLensEffectsReceiver* effects = frameBuffer ? frameBuffer->getLensEffects() : nullptr) {
            // Set before setParams, since that call passes this object along with the field.
            receiver = 1;
            effects->setParams(*this);
        }
        // Outside of the block above, so a render without a frame buffer can still get the values.
        if (auto* ofRender = queryInterface<SequenceDataLensEffectsParams>(sequence))
            ofRender->params = *this;
    }
};

KeloPluginDesc& settingsKFB() {
    // Built at the first call and kept until the program ends, so each call returns a reference to
    // the same object.
    static SettingsType<SettingsKFB> type("SettingsKFB", 2012012401);
    return type;
}

} // namespace KUtils
