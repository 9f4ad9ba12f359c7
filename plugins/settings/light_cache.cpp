// Light bounces from paths that are traced from the camera and kept.

#include "plugins/common/settings_table.h"

namespace KUtils {

KeloPluginDesc& settingsLightCache() {
    using Cache = KeloParams::LightCacheParams;
    // clang-format off
    static SettingsType type("SettingsLightCache", 2004121303, {
        {"subdivs", 500, &Cache::subdivs, "displayName=(Subdivs)"_hint},
        {"sample_size", 0.02f, &Cache::sample_size, "displayName=(Sample size)"_hint},
        {"filter_type", 1, &Cache::filter_type,
         "0 - no filter; 1 - nearest; 2 - fixed",
         "enum=(0:None; 1:Nearest; 2:Fixed), displayName=(Filter type), enable=(::mode!=3)"_hint},
        {"filter_samples", 5, &Cache::filter_samples,
         "enable=(::filter_type=1, ::mode!=3), displayName=(Filter samples)"_hint},
        {"filter_size", 0.06f, &Cache::filter_size,
         "enable=(::filter_type=2, ::mode!=3), displayName=(Filter size)"_hint},
        {"prefilter", false, &Cache::prefilter, "displayName=(Prefilter), enable=(::mode!=3)"_hint},
        {"prefilter_samples", 10, &Cache::prefilter_samples,
         "enable=(::prefilter!=0, ::mode!=3), displayName=(Prefilter samples)"_hint},
        {"depth", 100, &Cache::depth, "displayName=(Depth)"_hint},
        {"show_calc_phase", true, &Cache::show_calc_phase,
         "displayName=(Show calc. phase), enable=(::mode!=3)"_hint},
        {"store_direct_light", true, &Cache::store_direct_light, "displayName=(Store direct light)"_hint},
        {"world_scale", false, &Cache::world_scale, "displayName=(World scale)"_hint},
        {"mode", 0, &Cache::mode,
         "enum=(0:Single frame; 1:Fly-through; 2:From File; 3:Progressive path tracing), "
         "displayName=(Mode)"_hint},
        {"file", "", &Cache::file, "enable=(::mode=2), displayName=(File)"_hint},
        {"dont_delete", true, &Cache::dont_delete, "displayName=(Don't delete)"_hint},
        {"auto_save", true, &Cache::auto_save, "displayName=(Auto save)"_hint},
        {"auto_save_file", "", &Cache::auto_save_file,
         "enable=(::auto_save=1), displayName=(Auto save file)"_hint},
        {"num_passes", 4, &Cache::num_passes, "displayName=(Number of passes)"_hint},
        {"use_for_glossy_rays", false, &Cache::use_for_glossy_rays, "displayName=(Use for glossy rays)"_hint},
        {"adaptive_sampling", false, &Cache::adaptive_sampling, "displayName=(Adaptive sampling)"_hint},
        {"multiple_views", false, &Cache::multiple_views, "displayName=(Use camera path)"_hint},
        {"retrace_enabled", false, &SequenceDataLightCacheRetraceOptions::enabled,
         "true to enable retrace of light cache"},
        {"retrace_threshold", 1.0f, &SequenceDataLightCacheRetraceOptions::threshold,
         "retrace treshold, relative to the light cache sample size"}});
    // clang-format on
    return type;
}

} // namespace KUtils
