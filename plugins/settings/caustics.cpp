// Light that mirrors and lenses throw onto other surfaces.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsCaustics() {
    using Caustics = KeloParams::CausticsParams;
    // clang-format off
    static SettingsType type("SettingsCaustics", 2005061700, {
        {"on", true, &Caustics::on},
        {"max_photons", 30, &Caustics::max_photons, "enable=(::on=1)"_hint},
        {"search_distance", 1e18f, &Caustics::search_distance, "enable=(::on=1)"_hint},
        {"max_density", 0.0f, &Caustics::max_density, "enable=(::on=1)"_hint},
        {"multiplier", 1.0f, &Caustics::multiplier, "enable=(::on=1)"_hint},
        {"mode", 0, &Caustics::mode, "enable=(::on=1), enum=(0:New map; 1: From file)"_hint},
        {"file", "", &Caustics::file, "enable=(::on=1, ::mode=1)"_hint},
        {"dont_delete", true, &Caustics::dont_delete, "enable=(::on=1)"_hint},
        {"auto_save", false, &Caustics::auto_save, "enable=(::on=1)"_hint},
        {"auto_save_file", "", &Caustics::auto_save_file, "enable=(::on=1, ::auto_save=1)"_hint},
        {"show_calc_phase", false, &Caustics::show_calc_phase}});
    // clang-format on
    return type;
}

} // namespace KUtils
