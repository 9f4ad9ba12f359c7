// Light bounces from a map of samples, dense where the light changes.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsIrradianceMap() {
    using Map = KeloParams::IrradianceMapParams;
    // clang-format off
    static SettingsType type("SettingsIrradianceMap", 2004121301, {
        {"min_rate", -3, &Map::min_rate, "displayName=(Min rate)"_hint},
        {"max_rate", 0, &Map::max_rate, "displayName=(Max rate)"_hint},
        {"subdivs", 50, &Map::subdivs, "displayName=(Subdivs)"_hint},
        {"interp_samples", 20, &Map::interp_samples, "displayName=(Interp. samples)"_hint},
        {"calc_interp_samples", 15, &Map::calc_interp_samples, "displayName=(Calc. interp. samples)"_hint},
        {"interp_frames", 2, &Map::interp_frames, "displayName=(Interp. frames)"_hint},
        {"color_threshold", 0.3f, &Map::color_threshold, "displayName=(Color threshold)"_hint},
        {"normal_threshold", 0.1f, &Map::normal_threshold, "displayName=(Normal threshold)"_hint},
        {"distance_threshold", 0.1f, &Map::distance_threshold, "displayName=(Distance threshold)"_hint},
        {"detail_enhancement", false, &Map::detail_enhancement, "displayName=(Detail enhancement)"_hint},
        {"detail_radius", 60.0f, &Map::detail_radius,
         "displayName=(Detail radius [px]);enable=(::detail_enhancement=1)"_hint},
        {"detail_subdivs_mult", 60.0f, &Map::detail_subdivs_mult,
         "displayName=(Detail subdivs mult);enable=(::detail_enhancement=1)"_hint},
        {"detail_scale", 0, &Map::detail_scale,
         "displayName=(Detail scale);enable=(::detail_enhancement=1);enum=(0:Screen; 1:World)"_hint},
        {"randomize_samples", 1, &Map::randomize_samples, "displayName=(Randomize samples)"_hint},
        {"interpolation_mode", 1, &Map::interpolation_mode,
         "enum=(0:Weighted average; 1:Least-squares fit; 2:Local Delaunay triangulation; "
         "3:Least-squares with Voronoi weights), displayName=(Interpolation mode)"_hint},
        {"lookup_mode", 3, &Map::lookup_mode,
         "enum=(0:Nearest (draft); 1:Quad-balanced (good); 2:Overlapping (very good/fast); "
         "3:Density-based (best)), displayName=(Lookup mode)"_hint},
        {"mode", 0, &Map::mode,
         "enum=(0:Single frame; 1:Multiframe incremental; 2:From file; 3:Add to current map; "
         "4:Incremental add to current map; 5:Bucket mode), displayName=(Mode)"_hint},
        {"dont_delete", true, &Map::dont_delete, "displayName=(Don't delete)"_hint},
        {"file", "", &Map::file, "enable=(::mode=2), displayName=(File)"_hint},
        {"show_samples", false, &Map::show_samples, "displayName=(Show samples)"_hint},
        {"show_calc_phase", true, &Map::show_calc_phase, "displayName=(Show calc phase)"_hint},
        {"show_direct_light", false, &Map::show_direct_light,
         "enable=(::show_calc_phase=1), displayName=(Show direct light)"_hint},
        {"multiple_views", false, &Map::multiple_views, "displayName=(Use camera path)"_hint},
        {"multipass", true, &Map::multipass, "displayName=(Multipass)"_hint},
        {"check_sample_visibility", false, &Map::check_sample_visibility,
         "displayName=(Check sample visibility)"_hint},
        {"auto_save", false, &Map::auto_save, "displayName=(Auto save)"_hint},
        {"auto_save_file", "", &Map::auto_save_file,
         "enable=(::auto_save=1), displayName=(Auto save file)"_hint}});
    // clang-format on
    return type;
}

} // namespace KUtils
