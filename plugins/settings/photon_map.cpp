// Light bounces from photons that the lights send out.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsPhotonMap() {
    using Photons = KeloParams::PhotonMapParams;
    // clang-format off
    static SettingsType type("SettingsPhotonMap", 2005041200, {
        {"bounces", 10, &Photons::bounces, "displayName=(Bounces)"_hint},
        {"max_photons", 30, &Photons::max_photons, "displayName=(Max photons)"_hint},
        {"prefilter", false, &Photons::prefilter, "displayName=(Prefilter)"_hint},
        {"prefilter_samples", 10, &Photons::prefilter_samples,
         "enable=(::prefilter=1), displayName=(Prefilter samples)"_hint},
        {"mode", 0, &Photons::mode, "enum=(0:New map; 1:From file), displayName=(Mode)"_hint},
        {"file", "", &Photons::file, "enable=(::mode=1), displayName=(File)"_hint},
        {"auto_search_distance", true, &Photons::auto_search_distance,
         "dispalyName=(Auto search distance)"_hint},
        {"search_distance", 1e18f, &Photons::search_distance,
         "enable=(::auto_search_distance!=1), displayName=(Search distance)"_hint},
        {"convex_hull_estimate", false, &Photons::convex_hull_estimate,
         "displayName=(Convex hull estimate)"_hint},
        {"dont_delete", true, &Photons::dont_delete, "displayName=(Don't delete)"_hint},
        {"auto_save", false, &Photons::auto_save, "displayName=(Auto save)"_hint},
        {"auto_save_file", "", &Photons::auto_save_file, "enable=(::auto_save=1)"_hint},
        {"store_direct_light", true, &Photons::store_direct_light, "displayName=(Store direct light)"_hint},
        {"multiplier", 1.0f, &Photons::multiplier, "displayName=(Multiplier)"_hint},
        {"max_density", 0.0f, &Photons::max_density, "displayName=(Max density)"_hint},
        {"retrace_corners", 0.0f, &Photons::retrace_corners, "displayName=(Retrace corners)"_hint},
        {"retrace_bounces", 10, &Photons::retrace_bounces,
         "enable=(::retrace_corners>0.0), displayName=(Retrace bounces)"_hint},
        {"show_calc_phase", false, &Photons::show_calc_phase}});
    // clang-format on
    return type;
}

} // namespace KUtils
