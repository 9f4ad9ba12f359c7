/*
 * Keeps the settings of a camera as plain members and hands them to the shared storing, comparing
 * and copying code through record(). Writing it as an asset adds nothing to the text.
 */
#pragma once

#include "assets/record/families.h"

namespace OrlKeloCore {

// AllOptions writes the parameters of this camera, together with some of its own.
struct PhysicalCamera : Member<PhysicalCamera, BaseCamera, 0, "CameraPhysical"> {
    PhysicalCamera();
    Record record() override;
    void writeXML(AssetXmlWriter&, const std::wstring&) override {}

    // The initial values double as defaults: reset() builds a fresh camera and takes its values
    // over, field by field.
    int type = 0;
    AnimatedReal focal_length, focus_distance;
    float film_width = 36, zoom_factor = 1, distortion = 0, f_number = 8, lens_shift = 0;
    float shutter_speed = 30, shutter_angle = 180, shutter_offset = 0, latency = 0, ISO = 200;
    int specify_focus = 0, targeted = 0;
    float target_distance = 200, dof_display_threshold = 0;
    int exposure = 1, vignetting = 1;
    Color white_balance = Color::white();
    int blades_enable = 0, blades_num = 5;
    float blades_rotation = 0, center_bias = 0, anisotropy = 0;
    int use_dof = 0, use_moblur = 0, subdivs = 6;
};

} // namespace OrlKeloCore
