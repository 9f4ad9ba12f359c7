#include "assets/options/physical_camera.h"

namespace OrlKeloCore {

PhysicalCamera::PhysicalCamera() {
    focal_length.setKey(40, 0);
    focus_distance.setKey(200, 0);
}

Record PhysicalCamera::record() {
    Fields fields = {
        field(type).xml("type"),
        field(film_width).xml("film_width"),
        plainKey(focal_length).only(1),
        field(focal_length).since(2).xml("focal_length"),
        field(zoom_factor).xml("zoom_factor"),
        field(distortion).xml("distortion"),
        field(f_number).xml("f_number"),
        field(lens_shift).xml("lens_shift"),
        field(shutter_speed).xml("shutter_speed"),
        field(shutter_angle).xml("shutter_angle"),
        field(shutter_offset).xml("shutter_offset"),
        field(latency).xml("latency"),
        field(ISO).xml("ISO"),
        field(specify_focus).xml("specify_focus", As::flag),
        plainKey(focus_distance).only(1),
        field(focus_distance).since(2).xml("focus_distance"),
        field(targeted).xml("targeted", As::flag),
        field(target_distance).xml("target_distance"),
        field(dof_display_threshold).xml("dof_display_threshold"),
        field(exposure).xml("exposure", As::flag),
        field(white_balance).xml("white_balance"),
        field(vignetting).xml("vignetting", As::flag),
        field(blades_enable).xml("blades_enable", As::flag),
        field(blades_num).xml("blades_num"),
        field(blades_rotation).xml("blades_rotation"),
        field(center_bias).xml("center_bias"),
        field(anisotropy).xml("anisotropy"),
        field(use_dof).xml("use_dof", As::flag),
        field(use_moblur).xml("use_moblur", As::flag),
        field(subdivs).xml("subdivs"),
    };
    return {Versions(1, 2), std::move(fields)};
}

} // namespace OrlKeloCore
