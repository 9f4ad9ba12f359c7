// Light that mirrors and lenses throw onto other surfaces.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsCaustics : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Caustics = KeloParams::CausticsParams;
        table.add("on", &Caustics::on, true);
        table.add("max_photons", &Caustics::max_photons, 30, "enable=(::on=1)"_hint);
        table.add("search_distance", &Caustics::search_distance, 1e18f, "enable=(::on=1)"_hint);
        table.add("max_density", &Caustics::max_density, 0.0f, "enable=(::on=1)"_hint);
        table.add("multiplier", &Caustics::multiplier, 1.0f, "enable=(::on=1)"_hint);
        table.add("mode", &Caustics::mode, 0, "enable=(::on=1), enum=(0:New map; 1: From file)"_hint);
        table.add("file", &Caustics::file, "", "enable=(::on=1, ::mode=1)"_hint);
        table.add("dont_delete", &Caustics::dont_delete, true, "enable=(::on=1)"_hint);
        table.add("auto_save", &Caustics::auto_save, false, "enable=(::on=1)"_hint);
        table.add("auto_save_file", &Caustics::auto_save_file, "", "enable=(::on=1, ::auto_save=1)"_hint);
        table.add("show_calc_phase", &Caustics::show_calc_phase, false);
    }
};

KeloPluginDesc& settingsCaustics() {
    static SettingsType<SettingsCaustics> type("SettingsCaustics", 2005061700);
    return type;
}

} // namespace KUtils
