// Stored only: indirect light from a map of samples, which lie dense where the light changes. Every GI engine
// is the same path tracer.

#include "plugins/common/settings_table.h"

namespace KUtils {

// Takes the parameters so that scenes that set them can be read and their values kept. They are
// bound to members of KeloParams::IrradianceMapParams, so there are no fields here.
struct SettingsIrradianceMap : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Map = KeloParams::IrradianceMapParams;
        // Each step down halves the resolution, so the default -3 stands for an eighth: 100
        // samples across an image 800 pixels wide.
        table.add("min_rate", &Map::min_rate, -3,
                  "Stored only: the resolution of the first pass; 0 is that of the image, -1 half of it",
                  "displayName=(Min rate)"_hint);
        // With the defaults the range from min_rate to max_rate covers four resolutions: an
        // eighth, a quarter, a half and the whole of the image's.
        table.add("max_rate", &Map::max_rate, 0,
                  "Stored only: the resolution of the last pass; 0 is that of the image, -1 half of it",
                  "displayName=(Max rate)"_hint);
        // A square root, as for other subdivs: 50 stands for 2500 rays for each sample.
        table.add("subdivs", &Map::subdivs, IntDefault(50, mostSubdivs),
                  "Stored only: the square root of the number of rays for each sample",
                  "displayName=(Subdivs)"_hint);
        table.add("interp_samples", &Map::interp_samples, 20,
                  "Stored only: how many samples are averaged at a point",
                  "displayName=(Interp. samples)"_hint);
        // A count apart from interp_samples, which is meant for the finished map; this one is for
        // the time while the map is still being made.
        table.add("calc_interp_samples", &Map::calc_interp_samples, 15,
                  "Stored only: how many samples are averaged while the map is made",
                  "displayName=(Calc. interp. samples)"_hint);
        // Counts frames, not samples, unlike the two parameters before it.
        table.add("interp_frames", &Map::interp_frames, 2,
                  "Stored only: the maps of how many frames are averaged",
                  "displayName=(Interp. frames)"_hint);
        // The first of three separate measures for where samples should lie dense: color, normals
        // and the distance between surfaces. For color and normals, a smaller value stands for
        // more samples.
        table.add("color_threshold", &Map::color_threshold, 0.3f,
                  "Stored only: how far colors may differ before more samples are made",
                  "displayName=(Color threshold)"_hint);
        table.add("normal_threshold", &Map::normal_threshold, 0.1f,
                  "Stored only: how far normals may differ before more samples are made",
                  "displayName=(Normal threshold)"_hint);
        table.add("distance_threshold", &Map::distance_threshold, 0.1f,
                  "Stored only: how near surfaces may be before more samples are made",
                  "displayName=(Distance threshold)"_hint);
        // The hints of the three parameters below test this switch by its name.
        table.add("detail_enhancement", &Map::detail_enhancement, false,
                  "Stored only: true to compute small detail by rays instead of the map",
                  "displayName=(Detail enhancement)"_hint);
        // The number has no unit of its own: detail_scale gives it one. The default 60 stands for
        // pixels with scale 0, but for scene units with scale 1, even though the label always says
        // px.
        table.add("detail_radius", &Map::detail_radius, 60.0f,
                  "Stored only: how far the rays for small detail reach",
                  "displayName=(Detail radius [px]);enable=(::detail_enhancement=1)"_hint);
        table.add("detail_subdivs_mult", &Map::detail_subdivs_mult, 60.0f,
                  "Stored only: multiplies subdivs for small detail",
                  "displayName=(Detail subdivs mult);enable=(::detail_enhancement=1)"_hint);
        // Has to be read together with detail_radius, since changing one without the other changes
        // what the radius means.
        table.add("detail_scale", &Map::detail_scale, 0, "Stored only: the unit of detail_radius",
                  "displayName=(Detail scale);enable=(::detail_enhancement=1);enum=(0:Screen; 1:World)"_hint);
        table.add("randomize_samples", &Map::randomize_samples, 1,
                  "Stored only: 1 to place the samples by chance", "displayName=(Randomize samples)"_hint);
        // The labels hold the meaning of the numbers; the default 1 is the least-squares fit. A
        // new mode belongs at the end, so that the numbers in existing scenes keep their meaning.
        table.add("interpolation_mode", &Map::interpolation_mode, 1, "Stored only: how samples are averaged",
                  "enum=(0:Weighted average; 1:Least-squares fit; 2:Local Delaunay triangulation; "
                  "3:Least-squares with Voronoi weights), displayName=(Interpolation mode)"_hint);
        // Some labels contain brackets themselves, so the end of the enum is found only by
        // matching brackets in pairs, not by taking the first closing one. Brackets in new labels
        // must be balanced too.
        table.add("lookup_mode", &Map::lookup_mode, 3, "Stored only: how the samples near a point are chosen",
                  "enum=(0:Nearest (draft); 1:Quad-balanced (good); 2:Overlapping (very good/fast); "
                  "3:Density-based (best)), displayName=(Lookup mode)"_hint);
        // From file has to stay number 2, because the hint of `file` tests for ::mode=2.
        table.add("mode", &Map::mode, 0, "Stored only: where the map comes from",
                  "enum=(0:Single frame; 1:Multiframe incremental; 2:From file; 3:Add to current map; "
                  "4:Incremental add to current map; 5:Bucket mode), displayName=(Mode)"_hint);
        table.add("dont_delete", &Map::dont_delete, true,
                  "Stored only: true to keep the map after the render", "displayName=(Don't delete)"_hint);
        // The file to read, as opposed to auto_save_file, which names the one to write. Empty by
        // default, which goes with the default mode 0, where the map is made for a single frame.
        table.add("file", &Map::file, "", "Stored only: the file that the map is read from",
                  "enable=(::mode=2), displayName=(File)"_hint);
        table.add("show_samples", &Map::show_samples, false, "Stored only: true to show the samples as dots",
                  "displayName=(Show samples)"_hint);
        // The hint of show_direct_light depends on this switch, which is on by default.
        table.add("show_calc_phase", &Map::show_calc_phase, true,
                  "Stored only: true to show the map while it is made", "displayName=(Show calc phase)"_hint);
        table.add("show_direct_light", &Map::show_direct_light, false,
                  "Stored only: true to show direct light too while the map is made",
                  "enable=(::show_calc_phase=1), displayName=(Show direct light)"_hint);
        // The label speaks of the camera path while the name speaks of views; scenes use the name,
        // so that is the one that can't change.
        table.add("multiple_views", &Map::multiple_views, false,
                  "Stored only: true to make samples for the whole path of the camera",
                  "displayName=(Use camera path)"_hint);
        // On by default, and independent of min_rate and max_rate, which say what the first and
        // last passes are.
        table.add("multipass", &Map::multipass, true,
                  "Stored only: true if each pass uses the samples of all passes before",
                  "displayName=(Multipass)"_hint);
        table.add("check_sample_visibility", &Map::check_sample_visibility, false,
                  "Stored only: true to leave out samples behind other objects",
                  "displayName=(Check sample visibility)"_hint);
        // Goes with auto_save_file, whose hint tests it. It is separate from dont_delete, which is
        // about keeping the map after the render, not about writing a file.
        table.add("auto_save", &Map::auto_save, false,
                  "Stored only: true to write the map to a file after the render",
                  "displayName=(Auto save)"_hint);
        // Empty by default, so a scene that turns on auto_save has to name a file as well.
        table.add("auto_save_file", &Map::auto_save_file, "",
                  "Stored only: the file that the map is written to",
                  "enable=(::auto_save=1), displayName=(Auto save file)"_hint);
    }
};

// Made once, at the first call; later calls return the same description.
KeloPluginDesc& settingsIrradianceMap() {
    static SettingsType<SettingsIrradianceMap> type("SettingsIrradianceMap", 2004121301);
    return type;
}

} // namespace KUtils
