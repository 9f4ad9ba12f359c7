// Indirect light from paths that are traced from the camera and kept.

#include "plugins/common/settings_table.h"

namespace KUtils {

struct SettingsLightCache : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Cache = KeloParams::LightCacheParams;
        table.add("subdivs", &Cache::subdivs, IntDefault(500, mostSubdivs), "displayName=(Subdivs)"_hint);
        table.add("sample_size", &Cache::sample_size, 0.02f, "displayName=(Sample size)"_hint);
        table.add("filter_type", &Cache::filter_type, 1, "0 - no filter; 1 - nearest; 2 - fixed",
                  "enum=(0:None; 1:Nearest; 2:Fixed), displayName=(Filter type), enable=(::mode!=3)"_hint);
        table.add("filter_samples", &Cache::filter_samples, 5,
                  "enable=(::filter_type=1, ::mode!=3), displayName=(Filter samples)"_hint);
        table.add("filter_size", &Cache::filter_size, 0.06f,
                  "enable=(::filter_type=2, ::mode!=3), displayName=(Filter size)"_hint);
        table.add("prefilter", &Cache::prefilter, false, "displayName=(Prefilter), enable=(::mode!=3)"_hint);
        table.add("prefilter_samples", &Cache::prefilter_samples, 10,
                  "enable=(::prefilter!=0, ::mode!=3), displayName=(Prefilter samples)"_hint);
        table.add("depth", &Cache::depth, 100, "displayName=(Depth)"_hint);
        table.add("show_calc_phase", &Cache::show_calc_phase, true,
                  "displayName=(Show calc. phase), enable=(::mode!=3)"_hint);
        table.add("store_direct_light", &Cache::store_direct_light, true,
                  "displayName=(Store direct light)"_hint);
        table.add("world_scale", &Cache::world_scale, false, "displayName=(World scale)"_hint);
        table.add("mode", &Cache::mode, 0,
                  "enum=(0:Single frame; 1:Fly-through; 2:From File; 3:Progressive path tracing), "
                  "displayName=(Mode)"_hint);
        table.add("file", &Cache::file, "", "enable=(::mode=2), displayName=(File)"_hint);
        table.add("dont_delete", &Cache::dont_delete, true, "displayName=(Don't delete)"_hint);
        table.add("auto_save", &Cache::auto_save, true, "displayName=(Auto save)"_hint);
        table.add("auto_save_file", &Cache::auto_save_file, "",
                  "enable=(::auto_save=1), displayName=(Auto save file)"_hint);
        table.add("num_passes", &Cache::num_passes, 4, "displayName=(Number of passes)"_hint);
        table.add("use_for_glossy_rays", &Cache::use_for_glossy_rays, false,
                  "displayName=(Use for glossy rays)"_hint);
        table.add("adaptive_sampling", &Cache::adaptive_sampling, false,
                  "displayName=(Adaptive sampling)"_hint);
        table.add("multiple_views", &Cache::multiple_views, false, "displayName=(Use camera path)"_hint);
        table.add("retrace_enabled", &SequenceDataLightCacheRetraceOptions::enabled, false,
                  "true to enable retrace of light cache");
        table.add("retrace_threshold", &SequenceDataLightCacheRetraceOptions::threshold, 1.0f,
                  "retrace treshold, relative to the light cache sample size");
    }
};

KeloPluginDesc& settingsLightCache() {
    static SettingsType<SettingsLightCache> type("SettingsLightCache", 2004121303);
    return type;
}

} // namespace KUtils
