// Whether light bounces between surfaces, and which engines compute the first and the further bounces.

#include "plugins/common/settings_table.h"

namespace KUtils {

// Holds no values itself: the entries are bound to members of KeloParams::GIParams. The hints
// refer to other parameters by name, as in ::on, so a parameter that is renamed has to be renamed
// in the hints too.
struct SettingsGI : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using GI = KeloParams::GIParams;
        // Off by default, so a scene has to ask for indirect light.
        table.add("on", &GI::on, false, "true to compute indirect light", "displayName=(On)"_hint);
        // The two caustics switches have different defaults: light comes through refractions, but
        // not by reflections, unless the scene says otherwise.
        table.add("refract_caustics", &GI::refract_caustics, true,
                  "true to let indirect light come through refractions",
                  "enable=(::on!=0), displayName=(Refractive Caustics)"_hint);
        table.add("reflect_caustics", &GI::reflect_caustics, false,
                  "true to let indirect light come by reflections",
                  "enable=(::on!=0), displayName=(Reflective Caustics)"_hint);
        table.add("saturation", &GI::saturation, 1.0f,
                  "The saturation of indirect light: 0 is grey, 1 leaves it as it is",
                  "enable=(::on!=0), displayName=(Saturation)"_hint);
        // At the default 1 contrast_base makes no difference, whatever its value.
        table.add("contrast", &GI::contrast, 1.0f,
                  "The contrast of indirect light around contrast_base; 1 leaves it as it is",
                  "enable=(::on!=0), displayName=(Contrast)"_hint);
        table.add("contrast_base", &GI::contrast_base, 0.5f, "The brightness that contrast leaves as it is",
                  "enable=(::on!=0), displayName=(Contrast Base)"_hint);
        table.add("primary_engine", &GI::primary_engine, 0,
                  "Stored only: all engines are the same path tracer",
                  "enum=(0:Irradiance Map; 1:Photon Map; 2:Brute force; 3:Light Cache;), "
                  "enable=(::on!=0), displayName=(Primary Engine)"_hint);
        // Acts once on a path of light, at its first bounce, whereas secondary_multiplier acts
        // again at each bounce after it.
        table.add("primary_multiplier", &GI::primary_multiplier, 1.0f,
                  "Multiplies the light of the first bounce",
                  "enable=(::on!=0), displayName=(Primary Multiplier), minValue=(0.0), maxValue=(1.0), "
                  "spinStep=(0.05)"_hint);
        // The numbers aren't quite those of primary_engine: 0 is None here but Irradiance Map
        // there, while 1 to 3 name the same engines. Only the difference between 0 and the rest
        // matters to the result.
        table.add("secondary_engine", &GI::secondary_engine, 2,
                  "None ends light after its first bounce; all others are the same path tracer",
                  "enum=(0:None; 1:Photon Map; 2:Brute force; 3:Light Cache;), enable=(::on!=0), "
                  "displayName=(Secondary Engine)"_hint);
        // Builds up along a path: at 0.5 the second bounce keeps 0.5 of its light, the third 0.25
        // and the fourth 0.125. At 1 the multiplier takes nothing away.
        table.add("secondary_multiplier", &GI::secondary_multiplier, 1.0f,
                  "Multiplies light at each further bounce",
                  "enable=(::on!=0, ::secondary_engine!=0), displayName=(Secondary Multiplier), "
                  "minValue=(0.0), maxValue=(1.0), spinStep=(0.05)"_hint);
        table.add("ray_distance_on", &GI::ray_distance_on, false, "true to limit how far diffuse rays reach",
                  "displayName=(Ray Distance On)"_hint);
        // Counts only while ray_distance_on is true; by default that is off and the distance has
        // no effect.
        table.add("ray_distance", &GI::ray_distance, 100000.0f, "How far diffuse rays reach, in scene units",
                  "enable=(::ray_distance_on!=0), displayName=(Ray Distance), minValue=(0.0), "
                  "maxValue=(1e9f), spinStep=(1.0)"_hint);
        // Switches the three parameters below; with this off their values change nothing.
        table.add("ao_on", &GI::ao_on, false, "true to darken indirect light where other objects are near",
                  "displayName=(Ambient Occlusion On)"_hint);
        // At the default 0.8 a point with near objects all around keeps 0.2 of its indirect light;
        // at 0 near objects take nothing away.
        table.add("ao_amount", &GI::ao_amount, 0.8f,
                  "How much of the indirect light near objects keep away (0 to 1)",
                  "displayName=(Ambient Occlusion Multiplier)"_hint);
        // In scene units, so a scene modelled at another scale needs another radius for the same
        // look.
        table.add("ao_radius", &GI::ao_radius, 10.0f,
                  "How near an object must be to keep light away, in scene units",
                  "enable=(::ao_on!=0), displayName=(Ambient Occlusion Radius), minValue=(0.0), "
                  "maxValue=(1.0), spinStep=(0.1)"_hint);
        // Squared like other subdivs: 8 means 64 rays, and 16 would mean 256.
        table.add("ao_subdivs", &GI::ao_subdivs, IntDefault(8, mostSubdivs),
                  "The square root of the number of rays that look for near objects",
                  "enable=(::ao_on!=0), displayName=(Ambient Occlusion Subdivs)"_hint);
    }
};

KeloPluginDesc& settingsGI() {
    static SettingsType<SettingsGI> type("SettingsGI", 2004121221);
    return type;
}

} // namespace KUtils
