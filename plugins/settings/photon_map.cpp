// Stored only: indirect light from photons that the lights send out. Every GI engine is the same path tracer.

#include "plugins/common/settings_table.h"

namespace KUtils {

// Declares the photon map's parameters as rows of a table: a name, the field of
// KeloParams::PhotonMapParams that takes the value, a default, a help text and, but for the last
// row, a hint. The struct computes nothing and has no fields of its own, since describe() binds
// the rows to members of the shared parameter struct. settingsPhotonMap() wraps it in a descriptor
// that carries the type's name.
struct SettingsPhotonMap : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    // The enable hints refer to other rows by name, so whoever renames `prefilter`, `mode`,
    // `auto_search_distance`, `auto_save` or `retrace_corners` must change the hints too.
    void describe(SettingsTable table) {
        using Photons = KeloParams::PhotonMapParams;
        table.add("bounces", &Photons::bounces, 10, "Stored only: how often a photon bounces",
                  "displayName=(Bounces)"_hint);
        table.add("max_photons", &Photons::max_photons, 30,
                  "Stored only: how many photons are averaged at a point", "displayName=(Max photons)"_hint);
        table.add("prefilter", &Photons::prefilter, false,
                  "Stored only: true to average the photons before the render",
                  "displayName=(Prefilter)"_hint);
        // `prefilter` is false by default, so the condition `=1` does not hold and this row starts
        // out disabled.
        table.add("prefilter_samples", &Photons::prefilter_samples, 10,
                  "Stored only: how many photons are averaged before the render",
                  "enable=(::prefilter=1), displayName=(Prefilter samples)"_hint);
        table.add("mode", &Photons::mode, 0, "Stored only: where the photons come from",
                  "enum=(0:New map; 1:From file), displayName=(Mode)"_hint);
        table.add("file", &Photons::file, "", "Stored only: the file that photons are read from",
                  "enable=(::mode=1), displayName=(File)"_hint);
        table.add("auto_search_distance", &Photons::auto_search_distance, true,
                  "Stored only: true to choose the search distance by the scene",
                  "dispalyName=(Auto search distance)"_hint);
        // 1e18 is no limit in practice, yet finite: even its square, 1e36, stays below the largest
        // float, about 3.4e38. The condition is turned round here: the row is enabled when the
        // automatic choice is off.
        table.add("search_distance", &Photons::search_distance, 1e18f,
                  "Stored only: how far from a point its photons may lie, in scene units",
                  "enable=(::auto_search_distance!=1), displayName=(Search distance)"_hint);
        table.add("convex_hull_estimate", &Photons::convex_hull_estimate, false,
                  "Stored only: true to measure the area of photons by their convex hull",
                  "displayName=(Convex hull estimate)"_hint);
        table.add("dont_delete", &Photons::dont_delete, true,
                  "Stored only: true to keep the photons after the render",
                  "displayName=(Don't delete)"_hint);
        table.add("auto_save", &Photons::auto_save, false,
                  "Stored only: true to write the photons to a file after the render",
                  "displayName=(Auto save)"_hint);
        table.add("auto_save_file", &Photons::auto_save_file, "",
                  "Stored only: the file that photons are written to", "enable=(::auto_save=1)"_hint);
        table.add("store_direct_light", &Photons::store_direct_light, true,
                  "Stored only: true to keep direct light in the photon map too",
                  "displayName=(Store direct light)"_hint);
        table.add("multiplier", &Photons::multiplier, 1.0f,
                  "Stored only: multiplies the brightness of the photons", "displayName=(Multiplier)"_hint);
        table.add("max_density", &Photons::max_density, 0.0f,
                  "Stored only: the least distance between photons; 0 keeps them all",
                  "displayName=(Max density)"_hint);
        table.add("retrace_corners", &Photons::retrace_corners, 0.0f,
                  "Stored only: how much is traced anew in corners; 0 is nothing",
                  "displayName=(Retrace corners)"_hint);
        // The default 0.0 of `retrace_corners` is not above 0.0, so this row starts out disabled;
        // 0.1 would enable it.
        table.add("retrace_bounces", &Photons::retrace_bounces, 10,
                  "Stored only: how often light bounces that is traced anew",
                  "enable=(::retrace_corners>0.0), displayName=(Retrace bounces)"_hint);
        table.add("show_calc_phase", &Photons::show_calc_phase, false,
                  "Stored only: true to show the photons while they are made");
    }
};

KeloPluginDesc& settingsPhotonMap() {
    // A local static is built at the first call, and later calls return the same object.
    static SettingsType<SettingsPhotonMap> type("SettingsPhotonMap", 2005041200);
    return type;
}

} // namespace KUtils
