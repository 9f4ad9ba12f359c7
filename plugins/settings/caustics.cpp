// Stored only: photons for the light that mirrors and lenses throw onto other surfaces. The path tracer finds
// that light as a part of GI.

#include "plugins/common/settings_table.h"

namespace KUtils {

// A plain table: each parameter is bound to a field of CausticsParams, none to a frame field, and
// the class adds no step of its own to the base class's set-up.
struct SettingsCaustics : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Caustics = KeloParams::CausticsParams;
        table.add("on", &Caustics::on, true, "Stored only: true to compute caustics apart from GI");
        // The enable hint ties this parameter to on without changing what is stored: a value given
        // while on is false is bound all the same.
        table.add("max_photons", &Caustics::max_photons, 30,
                  "Stored only: how many photons are averaged at a point", "enable=(::on=1)"_hint);
        // The default of 1e18 amounts to no limit in a scene of ordinary size.
        table.add("search_distance", &Caustics::search_distance, 1e18f,
                  "Stored only: how far from a point its photons may lie, in scene units",
                  "enable=(::on=1)"_hint);
        // By its description this is a distance and not a density, so a larger value keeps fewer
        // photons.
        table.add("max_density", &Caustics::max_density, 0.0f,
                  "Stored only: the least distance between photons; 0 keeps them all",
                  "enable=(::on=1)"_hint);
        table.add("multiplier", &Caustics::multiplier, 1.0f,
                  "Stored only: multiplies the brightness of caustics", "enable=(::on=1)"_hint);
        table.add("mode", &Caustics::mode, 0, "Stored only: where the photons come from",
                  "enable=(::on=1), enum=(0:New map; 1: From file)"_hint);
        // Its hint names two conditions, on and mode 1, because a new map reads no file.
        table.add("file", &Caustics::file, "", "Stored only: the file that photons are read from",
                  "enable=(::on=1, ::mode=1)"_hint);
        table.add("dont_delete", &Caustics::dont_delete, true,
                  "Stored only: true to keep the photons after the render", "enable=(::on=1)"_hint);
        table.add("auto_save", &Caustics::auto_save, false,
                  "Stored only: true to write the photons to a file after the render",
                  "enable=(::on=1)"_hint);
        // Kept apart from the file parameter, so reading and writing can use different paths.
        table.add("auto_save_file", &Caustics::auto_save_file, "",
                  "Stored only: the file that photons are written to", "enable=(::on=1, ::auto_save=1)"_hint);
        table.add("show_calc_phase", &Caustics::show_calc_phase, false,
                  "Stored only: true to show the photons while they are made");
    }
};

KeloPluginDesc& settingsCaustics() {
    static SettingsType<SettingsCaustics> type("SettingsCaustics", 2005061700);
    return type;
}

} // namespace KUtils
