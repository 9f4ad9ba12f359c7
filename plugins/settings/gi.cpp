// Whether light bounces between surfaces, and which engines compute the first and the further bounces.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsGI : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using GI = KeloParams::GIParams;
        table.add("on", &GI::on, false, "displayName=(On)"_hint);
        table.add("refract_caustics", &GI::refract_caustics, true,
                  "enable=(::on!=0), displayName=(Refractive Caustics)"_hint);
        table.add("reflect_caustics", &GI::reflect_caustics, false,
                  "enable=(::on!=0), displayName=(Reflective Caustics)"_hint);
        table.add("saturation", &GI::saturation, 1.0f, "enable=(::on!=0), displayName=(Saturation)"_hint);
        table.add("contrast", &GI::contrast, 1.0f, "enable=(::on!=0), displayName=(Contrast)"_hint);
        table.add("contrast_base", &GI::contrast_base, 0.5f,
                  "enable=(::on!=0), displayName=(Contrast Base)"_hint);
        table.add("primary_engine", &GI::primary_engine, 0,
                  "enum=(0:Irradiance Map; 1:Photon Map; 2:Brute force; 3:Light Cache;), "
                  "enable=(::on!=0), displayName=(Primary Engine)"_hint);
        table.add("primary_multiplier", &GI::primary_multiplier, 1.0f,
                  "enable=(::on!=0), displayName=(Primary Multiplier), minValue=(0.0), maxValue=(1.0), "
                  "spinStep=(0.05)"_hint);
        table.add("secondary_engine", &GI::secondary_engine, 2,
                  "enum=(0:None; 1:Photon Map; 2:Brute force; 3:Light Cache;), enable=(::on!=0), "
                  "displayName=(Secondary Engine)"_hint);
        table.add("secondary_multiplier", &GI::secondary_multiplier, 1.0f,
                  "enable=(::on!=0, ::secondary_engine!=0), displayName=(Secondary Multiplier), "
                  "minValue=(0.0), maxValue=(1.0), spinStep=(0.05)"_hint);
        table.add("ray_distance_on", &GI::ray_distance_on, false, "displayName=(Ray Distance On)"_hint);
        table.add("ray_distance", &GI::ray_distance, 100000.0f,
                  "enable=(::ray_distance_on!=0), displayName=(Ray Distance), minValue=(0.0), "
                  "maxValue=(1e9f), spinStep=(1.0)"_hint);
        table.add("ao_on", &GI::ao_on, false, "displayName=(Ambient Occlusion On)"_hint);
        table.add("ao_amount", &GI::ao_amount, 0.8f, "displayName=(Ambient Occlusion Multiplier)"_hint);
        table.add("ao_radius", &GI::ao_radius, 10.0f,
                  "enable=(::ao_on!=0), displayName=(Ambient Occlusion Radius), minValue=(0.0), "
                  "maxValue=(1.0), spinStep=(0.1)"_hint);
        table.add("ao_subdivs", &GI::ao_subdivs, IntDefault(8, mostSubdivs),
                  "enable=(::ao_on!=0), displayName=(Ambient Occlusion Subdivs)"_hint);
    }
};

KeloPluginDesc& settingsGI() {
    static SettingsType<SettingsGI> type("SettingsGI", 2004121221);
    return type;
}

} // namespace KUtils
