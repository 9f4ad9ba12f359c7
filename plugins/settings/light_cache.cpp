// Stored only: indirect light from paths that are traced from the camera and kept. Every GI engine is the
// same path tracer.

#include "plugins/common/settings_table.h"

namespace KUtils {

// Declares the light cache's parameters, so that scenes can hold them and their values are passed
// along. The class has no fields: each parameter is tied to a struct member by a pointer to
// member, most of them in LightCacheParams and the two for retracing in a struct of their own.
// What happens for each sequence is left to the base class. The hints hold display names, and
// conditions that refer to other parameters by name, so renaming a parameter means changing those
// strings too.
struct SettingsLightCache : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Cache = KeloParams::LightCacheParams;
        // The number of paths grows with the square: 500 stands for 500 x 500 = 250,000 paths, and
        // 1000 for four times as many.
        table.add("subdivs", &Cache::subdivs, IntDefault(500, mostSubdivs),
                  "Stored only: the square root of the number of paths from the camera",
                  "displayName=(Subdivs)"_hint);
        // What the number means depends on world_scale below. With false, the default, 0.02 is 2
        // percent of the image; with true it is 0.02 scene units.
        table.add("sample_size", &Cache::sample_size, 0.02f,
                  "Stored only: the distance between the samples of the cache",
                  "displayName=(Sample size)"_hint);
        // The value decides which of the next two parameters applies: filter_samples has the
        // condition filter_type=1, filter_size has filter_type=2. With the default of 1 it is
        // filter_samples.
        table.add("filter_type", &Cache::filter_type, 1, "0 - no filter; 1 - nearest; 2 - fixed",
                  "enum=(0:None; 1:Nearest; 2:Fixed), displayName=(Filter type), enable=(::mode!=3)"_hint);
        table.add("filter_samples", &Cache::filter_samples, 5,
                  "Stored only: how many samples are averaged at a point",
                  "enable=(::filter_type=1, ::mode!=3), displayName=(Filter samples)"_hint);
        table.add("filter_size", &Cache::filter_size, 0.06f,
                  "Stored only: how far from a point its samples may lie",
                  "enable=(::filter_type=2, ::mode!=3), displayName=(Filter size)"_hint);
        table.add("prefilter", &Cache::prefilter, false,
                  "Stored only: true to average the samples before the render",
                  "displayName=(Prefilter), enable=(::mode!=3)"_hint);
        table.add("prefilter_samples", &Cache::prefilter_samples, 10,
                  "Stored only: how many samples are averaged before the render",
                  "enable=(::prefilter!=0, ::mode!=3), displayName=(Prefilter samples)"_hint);
        table.add("depth", &Cache::depth, 100, "Stored only: how often a path bounces",
                  "displayName=(Depth)"_hint);
        table.add("show_calc_phase", &Cache::show_calc_phase, true,
                  "Stored only: true to show the paths while they are traced",
                  "displayName=(Show calc. phase), enable=(::mode!=3)"_hint);
        table.add("store_direct_light", &Cache::store_direct_light, true,
                  "Stored only: true to keep direct light in the cache too",
                  "displayName=(Store direct light)"_hint);
        table.add("world_scale", &Cache::world_scale, false,
                  "Stored only: true if sizes are in scene units, false if they are shares of the image",
                  "displayName=(World scale)"_hint);
        // The hints of other parameters rely on these numbers: mode!=3 for the filters, mode=2 for
        // the file. If the modes are renumbered, those conditions must change with them.
        table.add("mode", &Cache::mode, 0, "Stored only: where the samples come from",
                  "enum=(0:Single frame; 1:Fly-through; 2:From File; 3:Progressive path tracing), "
                  "displayName=(Mode)"_hint);
        table.add("file", &Cache::file, "", "Stored only: the file that samples are read from",
                  "enable=(::mode=2), displayName=(File)"_hint);
        table.add("dont_delete", &Cache::dont_delete, true,
                  "Stored only: true to keep the samples after the render",
                  "displayName=(Don't delete)"_hint);
        table.add("auto_save", &Cache::auto_save, true,
                  "Stored only: true to write the samples to a file after the render",
                  "displayName=(Auto save)"_hint);
        // Separate from "file", so samples can be read from one place and written to another.
        table.add("auto_save_file", &Cache::auto_save_file, "",
                  "Stored only: the file that samples are written to",
                  "enable=(::auto_save=1), displayName=(Auto save file)"_hint);
        table.add("num_passes", &Cache::num_passes, 4, "Stored only: in how many passes the cache is made",
                  "displayName=(Number of passes)"_hint);
        table.add("use_for_glossy_rays", &Cache::use_for_glossy_rays, false,
                  "Stored only: true if glossy rays read the cache too",
                  "displayName=(Use for glossy rays)"_hint);
        table.add("adaptive_sampling", &Cache::adaptive_sampling, false,
                  "Stored only: true to send more paths where they bring more light",
                  "displayName=(Adaptive sampling)"_hint);
        table.add("multiple_views", &Cache::multiple_views, false,
                  "Stored only: true to make samples for the whole path of the camera",
                  "displayName=(Use camera path)"_hint);
        // This value and the next go to SequenceDataLightCacheRetraceOptions, not to
        // LightCacheParams like those above.
        table.add("retrace_enabled", &SequenceDataLightCacheRetraceOptions::enabled, false,
                  "true to enable retrace of light cache");
        // A factor, not a length: with a sample_size of 0.02, a threshold of 1.0 means 0.02 and
        // one of 2.0 means 0.04.
        table.add("retrace_threshold", &SequenceDataLightCacheRetraceOptions::threshold, 1.0f,
                  "retrace treshold, relative to the light cache sample size");
    }
};

KeloPluginDesc& settingsLightCache() {
    static SettingsType<SettingsLightCache> type("SettingsLightCache", 2004121303);
    return type;
}

} // namespace KUtils
