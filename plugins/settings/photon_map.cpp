// Indirect light from photons that the lights send out.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsPhotonMap : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Photons = KeloParams::PhotonMapParams;
        table.add("bounces", &Photons::bounces, 10, "displayName=(Bounces)"_hint);
        table.add("max_photons", &Photons::max_photons, 30, "displayName=(Max photons)"_hint);
        table.add("prefilter", &Photons::prefilter, false, "displayName=(Prefilter)"_hint);
        table.add("prefilter_samples", &Photons::prefilter_samples, 10,
                  "enable=(::prefilter=1), displayName=(Prefilter samples)"_hint);
        table.add("mode", &Photons::mode, 0, "enum=(0:New map; 1:From file), displayName=(Mode)"_hint);
        table.add("file", &Photons::file, "", "enable=(::mode=1), displayName=(File)"_hint);
        table.add("auto_search_distance", &Photons::auto_search_distance, true,
                  "dispalyName=(Auto search distance)"_hint);
        table.add("search_distance", &Photons::search_distance, 1e18f,
                  "enable=(::auto_search_distance!=1), displayName=(Search distance)"_hint);
        table.add("convex_hull_estimate", &Photons::convex_hull_estimate, false,
                  "displayName=(Convex hull estimate)"_hint);
        table.add("dont_delete", &Photons::dont_delete, true, "displayName=(Don't delete)"_hint);
        table.add("auto_save", &Photons::auto_save, false, "displayName=(Auto save)"_hint);
        table.add("auto_save_file", &Photons::auto_save_file, "", "enable=(::auto_save=1)"_hint);
        table.add("store_direct_light", &Photons::store_direct_light, true,
                  "displayName=(Store direct light)"_hint);
        table.add("multiplier", &Photons::multiplier, 1.0f, "displayName=(Multiplier)"_hint);
        table.add("max_density", &Photons::max_density, 0.0f, "displayName=(Max density)"_hint);
        table.add("retrace_corners", &Photons::retrace_corners, 0.0f, "displayName=(Retrace corners)"_hint);
        table.add("retrace_bounces", &Photons::retrace_bounces, 10,
                  "enable=(::retrace_corners>0.0), displayName=(Retrace bounces)"_hint);
        table.add("show_calc_phase", &Photons::show_calc_phase, false);
    }
};

KeloPluginDesc& settingsPhotonMap() {
    static SettingsType<SettingsPhotonMap> type("SettingsPhotonMap", 2005041200);
    return type;
}

} // namespace KUtils
