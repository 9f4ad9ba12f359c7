// Whether light bounces between surfaces, and which engines compute the first and the further bounces.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsGI() {
    using GI = KeloParams::GIParams;
    // clang-format off
    static SettingsType type("SettingsGI", 2004121221, {
        {"on", false, &GI::on, "displayName=(On)"_hint},
        {"refract_caustics", true, &GI::refract_caustics,
         "enable=(::on!=0), displayName=(Refractive Caustics)"_hint},
        {"reflect_caustics", false, &GI::reflect_caustics,
         "enable=(::on!=0), displayName=(Reflective Caustics)"_hint},
        {"saturation", 1.0f, &GI::saturation, "enable=(::on!=0), displayName=(Saturation)"_hint},
        {"contrast", 1.0f, &GI::contrast, "enable=(::on!=0), displayName=(Contrast)"_hint},
        {"contrast_base", 0.5f, &GI::contrast_base, "enable=(::on!=0), displayName=(Contrast Base)"_hint},
        {"primary_engine", 0, &GI::primary_engine,
         "enum=(0:Irradiance Map; 1:Photon Map; 2:Brute force; 3:Light Cache;), enable=(::on!=0), "
         "displayName=(Primary Engine)"_hint},
        {"primary_multiplier", 1.0f, &GI::primary_multiplier,
         "enable=(::on!=0), displayName=(Primary Multiplier), minValue=(0.0), maxValue=(1.0), "
         "spinStep=(0.05)"_hint},
        {"secondary_engine", 2, &GI::secondary_engine,
         "enum=(0:None; 1:Photon Map; 2:Brute force; 3:Light Cache;), enable=(::on!=0), "
         "displayName=(Secondary Engine)"_hint},
        {"secondary_multiplier", 1.0f, &GI::secondary_multiplier,
         "enable=(::on!=0, ::secondary_engine!=0), displayName=(Secondary Multiplier), "
         "minValue=(0.0), maxValue=(1.0), spinStep=(0.05)"_hint},
        {"ray_distance_on", false, &GI::ray_distance_on, "displayName=(Ray Distance On)"_hint},
        {"ray_distance", 100000.0f, &GI::ray_distance,
         "enable=(::ray_distance_on!=0), displayName=(Ray Distance), minValue=(0.0), "
         "maxValue=(1e9f), spinStep=(1.0)"_hint},
        {"ao_on", false, &GI::ao_on, "displayName=(Ambient Occlusion On)"_hint},
        {"ao_amount", 0.8f, &GI::ao_amount, "displayName=(Ambient Occlusion Multiplier)"_hint},
        {"ao_radius", 10.0f, &GI::ao_radius,
         "enable=(::ao_on!=0), displayName=(Ambient Occlusion Radius), minValue=(0.0), "
         "maxValue=(1.0), spinStep=(0.1)"_hint},
        {"ao_subdivs", 8, &GI::ao_subdivs,
         "enable=(::ao_on!=0), displayName=(Ambient Occlusion Subdivs)"_hint}});
    // clang-format on
    return type;
}

} // namespace KUtils
