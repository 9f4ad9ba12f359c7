// Indirect light from a map of samples, which lie dense where the light changes.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsIrradianceMap : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Map = KeloParams::IrradianceMapParams;
        table.add("min_rate", &Map::min_rate, -3, "displayName=(Min rate)"_hint);
        table.add("max_rate", &Map::max_rate, 0, "displayName=(Max rate)"_hint);
        table.add("subdivs", &Map::subdivs, IntDefault(50, mostSubdivs), "displayName=(Subdivs)"_hint);
        table.add("interp_samples", &Map::interp_samples, 20, "displayName=(Interp. samples)"_hint);
        table.add("calc_interp_samples", &Map::calc_interp_samples, 15,
                  "displayName=(Calc. interp. samples)"_hint);
        table.add("interp_frames", &Map::interp_frames, 2, "displayName=(Interp. frames)"_hint);
        table.add("color_threshold", &Map::color_threshold, 0.3f, "displayName=(Color threshold)"_hint);
        table.add("normal_threshold", &Map::normal_threshold, 0.1f, "displayName=(Normal threshold)"_hint);
        table.add("distance_threshold", &Map::distance_threshold, 0.1f,
                  "displayName=(Distance threshold)"_hint);
        table.add("detail_enhancement", &Map::detail_enhancement, false,
                  "displayName=(Detail enhancement)"_hint);
        table.add("detail_radius", &Map::detail_radius, 60.0f,
                  "displayName=(Detail radius [px]);enable=(::detail_enhancement=1)"_hint);
        table.add("detail_subdivs_mult", &Map::detail_subdivs_mult, 60.0f,
                  "displayName=(Detail subdivs mult);enable=(::detail_enhancement=1)"_hint);
        table.add("detail_scale", &Map::detail_scale, 0,
                  "displayName=(Detail scale);enable=(::detail_enhancement=1);enum=(0:Screen; 1:World)"_hint);
        table.add("randomize_samples", &Map::randomize_samples, 1, "displayName=(Randomize samples)"_hint);
        table.add("interpolation_mode", &Map::interpolation_mode, 1,
                  "enum=(0:Weighted average; 1:Least-squares fit; 2:Local Delaunay triangulation; "
                  "3:Least-squares with Voronoi weights), displayName=(Interpolation mode)"_hint);
        table.add("lookup_mode", &Map::lookup_mode, 3,
                  "enum=(0:Nearest (draft); 1:Quad-balanced (good); 2:Overlapping (very good/fast); "
                  "3:Density-based (best)), displayName=(Lookup mode)"_hint);
        table.add("mode", &Map::mode, 0,
                  "enum=(0:Single frame; 1:Multiframe incremental; 2:From file; 3:Add to current map; "
                  "4:Incremental add to current map; 5:Bucket mode), displayName=(Mode)"_hint);
        table.add("dont_delete", &Map::dont_delete, true, "displayName=(Don't delete)"_hint);
        table.add("file", &Map::file, "", "enable=(::mode=2), displayName=(File)"_hint);
        table.add("show_samples", &Map::show_samples, false, "displayName=(Show samples)"_hint);
        table.add("show_calc_phase", &Map::show_calc_phase, true, "displayName=(Show calc phase)"_hint);
        table.add("show_direct_light", &Map::show_direct_light, false,
                  "enable=(::show_calc_phase=1), displayName=(Show direct light)"_hint);
        table.add("multiple_views", &Map::multiple_views, false, "displayName=(Use camera path)"_hint);
        table.add("multipass", &Map::multipass, true, "displayName=(Multipass)"_hint);
        table.add("check_sample_visibility", &Map::check_sample_visibility, false,
                  "displayName=(Check sample visibility)"_hint);
        table.add("auto_save", &Map::auto_save, false, "displayName=(Auto save)"_hint);
        table.add("auto_save_file", &Map::auto_save_file, "",
                  "enable=(::auto_save=1), displayName=(Auto save file)"_hint);
    }
};

KeloPluginDesc& settingsIrradianceMap() {
    static SettingsType<SettingsIrradianceMap> type("SettingsIrradianceMap", 2004121301);
    return type;
}

} // namespace KUtils
