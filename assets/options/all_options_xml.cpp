// The options as the settings plug-ins take them: their parameters cut across the stored records.

#include "assets/options/all_options.h"
#include "assets/record/asset_xml_writer.h"

namespace OrlKeloCore {

namespace {

// The names stand in the order of the channel ids, starting at 100: place 17 is "ZDepth" for 117
// and place 23 is "Normals" for 123. A name put in the middle would shift the names of the ids
// behind it, so new ones belong at the end.
const char* channelName(int id) {
    static constexpr const char* names[] = {"Atmosphere",
                                            "Diffuse",
                                            "Reflection",
                                            "Refraction",
                                            "Self-illumination",
                                            "Shadow",
                                            "Specular",
                                            "Lighting",
                                            "GI",
                                            "Caustics",
                                            "Raw GI",
                                            "Raw Light",
                                            "Raw Shadow",
                                            "Velocity",
                                            "RenderID",
                                            "Material ID",
                                            "Node ID",
                                            "ZDepth",
                                            "Reflection Filter",
                                            "Raw Reflection",
                                            "Refraction Filter",
                                            "Raw Refraction",
                                            "Real Color",
                                            "Normals",
                                            "Background",
                                            "Alpha",
                                            "RGB color",
                                            "Wire Color",
                                            "Matte Shadow",
                                            "Total Light",
                                            "Raw Total Light",
                                            "Bump Normal",
                                            "Sample Rate",
                                            "SSS2"};
    // The subtraction is unsigned, so an id below 100 wraps round to a huge index. For example, 99
    // gives the largest size_t, and the one comparison below turns away ids on both sides of the
    // table.
    const size_t index = size_t(id) - AllOptions::firstChannel;
    return index < std::size(names) ? names[index] : "";
}

// The records store two of the filters under each other's number.
int pluginFilterType(int stored) {
    // Turns a stored 1 into 2 and a stored 2 into 1; other numbers, such as the default 5, pass
    // unchanged.
    if (stored == 1) return 2;
    return stored == 2 ? 1 : stored;
}

// The records keep switches as ints, and this exports them as flags. It takes a reference, so a
// computed value needs a variable that lives until the fields are written.
Field flag(const char* name, int& value) { return parameter(name, value, As::flag); }

// Like the functions below, lists the parameters of one plug-in for writeXML(). The fields refer
// to the values inside the options, so the options must outlive the list. After reset() the type
// is 2, adaptive subdivision, yet the settings of the other sampler types are exported as well.
Fields imageSampler(AllOptions& o) {
    auto& p = o.params.imageSampler;
    return {
        parameter("type", p.type),
        parameter("fixed_subdivs", p.fixed_subdivs),
        parameter("dmc_minSubdivs", p.dmc_minSubdivs),
        parameter("dmc_maxSubdivs", p.dmc_maxSubdivs),
        parameter("dmc_threshold", p.dmc_threshold),
        parameter("subdivision_minRate", p.subdivision_minRate),
        parameter("subdivision_maxRate", p.subdivision_maxRate),
        flag("subdivision_jitter", p.subdivision_jitter),
        parameter("subdivision_threshold", p.subdivision_threshold),
        flag("subdivision_edges", p.subdivision_edges),
        flag("subdivision_normals", p.subdivision_normals),
        parameter("subdivision_normals_threshold", p.subdivision_normals_threshold),
        flag("subdivision_show_samples", p.subdivision_show_samples),
    };
}

// Only the switch comes from the renderer's record; the size is the option stored beside it. The
// type is passed in by the caller, already translated by pluginFilterType(), because a field can
// only refer to a variable and not to the result of a call. Using image_filter_type directly would
// export 1 and 2 the wrong way round.
Fields imageFilter(AllOptions& o, int& filterType) {
    auto& p = o.params.imageFilter;
    return {
        flag("on", p.on),
        parameter("type", filterType),
        parameter("size", o.image_filter_size),
    };
}

// The plug-in's parameters come from three places: the type from the camera record, the field of
// view from the options and the rest of the geometry from the frame data. The field of view is
// passed on in degrees, as it is stored. override_fov goes along as user data, and the field of
// view is exported whether it is set or not.
Fields cameraSettings(AllOptions& o) {
    auto& p = o.params.camera;
    return {
        parameter("type", p.type),
        parameter("height", o.frame.height),
        parameter("dist", o.frame.dist),
        parameter("fov", o.fov),
        flag("auto_fit", o.frame.auto_fit),
        parameter("curve", o.frame.curve),
        flag("override_fov", o.override_fov).userData(),
    };
}

// overridesFocus is the opposite of the stored no_focal_dist_override, so a stored 1 arrives here
// as false. The caller keeps it in a variable for as long as the list is used. Aperture, focal
// distance and rotation come from the frame data and not from the record that holds the other
// settings, so a change to p alone does not reach them.
Fields cameraDof(AllOptions& o, bool& overridesFocus) {
    auto& p = o.params.cameraDof;
    return {
        parameter("override_focal_dist", overridesFocus).userData(),
        flag("on", p.on),
        parameter("aperture", o.frame.aperture),
        parameter("center_bias", p.center_bias),
        parameter("focal_dist", o.frame.focal_dist),
        flag("sides_on", p.sides_on),
        parameter("sides_num", p.sides_num),
        parameter("rotation", o.frame.rotation),
        parameter("anisotropy", p.anisotropy),
        parameter("subdivs", p.subdivs),
    };
}

// Takes its values from the motion blur record alone, in contrast to the two camera lists above,
// which mix in frame data.
Fields motionBlur(AllOptions& o) {
    auto& p = o.params.motionBlur;
    return {
        flag("on", p.on),
        parameter("geom_samples", p.geom_samples),
        parameter("low_samples", p.low_samples),
        parameter("duration", p.duration),
        parameter("subdivs", p.subdivs),
        parameter("bias", p.bias),
        parameter("interval_center", p.interval_center),
    };
}

// The two engines are exported by their stored numbers, without a translation such as the filter
// type needs. Choosing an engine does not choose what is written: the lists for the irradiance
// map, photon map, light cache and DMC GI are exported in any case.
Fields gi(AllOptions& o) {
    auto& p = o.params.gi;
    return {
        flag("on", p.on),
        flag("refract_caustics", p.refract_caustics),
        flag("reflect_caustics", p.reflect_caustics),
        parameter("saturation", p.saturation),
        parameter("contrast", p.contrast),
        parameter("contrast_base", p.contrast_base),
        parameter("primary_engine", p.primary_engine),
        parameter("primary_multiplier", p.primary_multiplier),
        parameter("secondary_engine", p.secondary_engine),
        parameter("secondary_multiplier", p.secondary_multiplier),
        flag("save_maps_per_frame", p.save_maps_per_frame),
    };
}

// Both file names are the strings of the options, which reading fills, and not members of p. The
// same holds for the photon map, the light cache and the caustics below, so code that changes a
// file name has to change it in the options. The mode and the other enumerated settings go out as
// the numbers that are stored.
Fields irradianceMap(AllOptions& o) {
    auto& p = o.params.irradianceMap;
    return {
        parameter("min_rate", p.min_rate),
        parameter("max_rate", p.max_rate),
        parameter("subdivs", p.subdivs),
        parameter("interp_samples", p.interp_samples),
        parameter("calc_interp_samples", p.calc_interp_samples),
        parameter("interp_frames", p.interp_frames),
        parameter("color_threshold", p.color_threshold),
        parameter("normal_threshold", p.normal_threshold),
        parameter("distance_threshold", p.distance_threshold),
        flag("detail_enhancement", p.detail_enhancement),
        parameter("detail_radius", p.detail_radius),
        parameter("detail_subdivs_mult", p.detail_subdivs_mult),
        parameter("detail_scale", p.detail_scale),
        flag("randomize_samples", p.randomize_samples),
        parameter("interpolation_mode", p.interpolation_mode),
        parameter("lookup_mode", p.lookup_mode),
        parameter("mode", p.mode),
        flag("dont_delete", p.dont_delete),
        parameter("file", o.irradiance_map_file),
        flag("show_samples", p.show_samples),
        flag("show_calc_phase", p.show_calc_phase),
        flag("show_direct_light", p.show_direct_light),
        flag("multiple_views", p.multiple_views),
        flag("multipass", p.multipass),
        flag("check_sample_visibility", p.check_sample_visibility),
        flag("auto_save", p.auto_save),
        parameter("auto_save_file", o.irradiance_map_auto_save_file),
    };
}

// auto_search_distance is exported twice, once as a parameter and once as user data under another
// name. Both refer to the same int, so they cannot disagree; a change to one line leaves the other
// as it is.
Fields photonMap(AllOptions& o) {
    auto& p = o.params.photonMap;
    return {
        parameter("bounces", p.bounces),
        parameter("max_photons", p.max_photons),
        flag("prefilter", p.prefilter),
        parameter("prefilter_samples", p.prefilter_samples),
        parameter("mode", p.mode),
        parameter("file", o.photon_map_file),
        flag("auto_search_distance", p.auto_search_distance),
        parameter("search_distance", p.search_distance),
        flag("convex_hull_estimate", p.convex_hull_estimate),
        flag("dont_delete", p.dont_delete),
        flag("auto_save", p.auto_save),
        parameter("auto_save_file", o.photon_map_auto_save_file),
        flag("store_direct_light", p.store_direct_light),
        parameter("multiplier", p.multiplier),
        parameter("max_density", p.max_density),
        parameter("retrace_corners", p.retrace_corners),
        parameter("retrace_bounces", p.retrace_bounces),
        flag("show_calc_phase", p.show_calc_phase),
        flag("search_distance_toggle", p.auto_search_distance).userData(),
    };
}

// The file names have to come from the options here: reset() sets the corresponding pointers in p
// to null. It also turns adaptive_sampling off, so a new set of options exports that flag as
// false, whatever default the renderer's record has.
Fields lightCache(AllOptions& o) {
    auto& p = o.params.lightCache;
    return {
        parameter("subdivs", p.subdivs),
        parameter("sample_size", p.sample_size),
        parameter("filter_type", p.filter_type),
        parameter("filter_samples", p.filter_samples),
        parameter("filter_size", p.filter_size),
        flag("prefilter", p.prefilter),
        parameter("prefilter_samples", p.prefilter_samples),
        parameter("depth", p.depth),
        flag("show_calc_phase", p.show_calc_phase),
        flag("store_direct_light", p.store_direct_light),
        parameter("world_scale", p.world_scale),
        parameter("mode", p.mode),
        parameter("file", o.light_cache_file),
        flag("dont_delete", p.dont_delete),
        flag("auto_save", p.auto_save),
        parameter("auto_save_file", o.light_cache_auto_save_file),
        parameter("num_passes", p.num_passes),
        flag("use_for_glossy_rays", p.use_for_glossy_rays),
        flag("adaptive_sampling", p.adaptive_sampling),
        flag("multiple_views", p.multiple_views),
        parameter("min_paths_per_sample", p.min_paths_per_sample),
        flag("adaptive_dirs_only", p.adaptive_dirs_only),
    };
}

// For options that were just reset, search_distance is 20, the value that reset() puts over the
// record's own default.
Fields caustics(AllOptions& o) {
    auto& p = o.params.caustics;
    return {
        flag("on", p.on),
        parameter("max_photons", p.max_photons),
        parameter("search_distance", p.search_distance),
        parameter("max_density", p.max_density),
        parameter("multiplier", p.multiplier),
        parameter("mode", p.mode),
        parameter("file", o.caustics_file),
        flag("dont_delete", p.dont_delete),
        flag("auto_save", p.auto_save),
        parameter("auto_save_file", o.caustics_auto_save_file),
        flag("show_calc_phase", p.show_calc_phase),
    };
}

// These are quantities and levels, so they go through parameter() and keep their own types; none
// is exported as a flag.
Fields raycaster(AllOptions& o) {
    auto& p = o.params.raycaster;
    return {
        parameter("maxLevels", p.maxLevels),         parameter("minLeafSize", p.minLeafSize),
        parameter("faceLevelCoef", p.faceLevelCoef), parameter("dynMemLimit", p.dynMemLimit),
        parameter("optLevel", p.optLevel),
    };
}

// reverse goes through parameter() and not flag(), so it is exported in the type in which it is
// stored. Changing the call would change the type that the plug-in receives.
Fields regionsGenerator(AllOptions& o) {
    auto& p = o.params.regionsGenerator;
    return {
        parameter("xc", p.xc),           parameter("yc", p.yc),           parameter("xymeans", p.xymeans),
        parameter("seqtype", p.seqtype), parameter("reverse", p.reverse),
    };
}

// The settings of one of the GI engines. They are separate from the sampler settings in the next
// list, although both plug-ins have a parameter for subdivisions.
Fields dmcGI(AllOptions& o) {
    auto& p = o.params.dmcGI;
    return {
        parameter("subdivs", p.subdivs),
        parameter("depth", p.depth),
    };
}

// After reset() adaptive_threshold is 0.01, which replaces the record's own default. subdivs_mult
// is exported as a setting of its own; the subdivisions in the other lists are not multiplied by
// it here.
Fields dmcSampler(AllOptions& o) {
    auto& p = o.params.dmcSampler;
    return {
        flag("time_dependent", p.time_dependent),
        parameter("adaptive_amount", p.adaptive_amount),
        parameter("adaptive_threshold", p.adaptive_threshold),
        parameter("adaptive_min_samples", p.adaptive_min_samples),
        parameter("subdivs_mult", p.subdivs_mult),
        parameter("path_sampler_type", p.path_sampler_type),
    };
}

// Draws on three places: the first three values are options and go out as user data, the dark and
// bright multipliers come from the frame data, and the rest from the colour mapping record.
// input_gamma and gamma are separate values, and neither is derived from the other.
Fields colorMapping(AllOptions& o) {
    auto& p = o.params.colorMapping;
    return {
        flag("gamma_correct_rgb", o.gamma_correct_rgb).userData(),
        flag("gamma_correct_ldr_textures", o.gamma_correct_ldr_textures).userData(),
        parameter("input_gamma", o.input_gamma).userData(),
        parameter("type", p.type),
        flag("affect_background", p.affect_background),
        parameter("dark_mult", o.frame.dark_mult),
        parameter("bright_mult", o.frame.bright_mult),
        parameter("gamma", p.gamma),
        flag("subpixel_mapping", p.subpixel_mapping),
        flag("clamp_output", p.clamp_output),
        parameter("clamp_level", p.clamp_level),
        flag("adaptation_only", p.adaptation_only),
        flag("linearWorkflow", p.linearWorkflow),
    };
}

// Holds only the depth range. The channel names are a list whose length varies, so writeXML() adds
// them through a function that runs after these parameters.
Fields renderChannels(AllOptions& o) {
    return {
        flag("zdepth_clamp", o.zdepth_clamp),
        parameter("zdepth_black", o.zdepth_black),
        parameter("zdepth_white", o.zdepth_white),
    };
}

// p is the renderer's record of switches inside params, not the whole set of options, which is o.
// The last three values come from o. show_progress_window and batch_render are ints that go
// through parameter(), so they are not turned into flags like the switches above. With the values
// from reset(), mtl_limitDepth is on and mtl_maxDepth is 2.
Fields switches(AllOptions& o) {
    auto& p = o.params.options;
    return {
        flag("geom_displacement", p.geom_displacement),
        flag("geom_doHidden", p.geom_doHidden),
        flag("light_doLights", p.light_doLights),
        flag("light_doDefaultLights", p.light_doDefaultLights),
        flag("light_doHiddenLights", p.light_doHiddenLights),
        flag("light_doShadows", p.light_doShadows),
        flag("light_onlyGI", p.light_onlyGI),
        flag("gi_dontRenderImage", p.gi_dontRenderImage),
        flag("mtl_reflectionRefraction", p.mtl_reflectionRefraction),
        flag("mtl_limitDepth", p.mtl_limitDepth),
        parameter("mtl_maxDepth", p.mtl_maxDepth),
        flag("mtl_doMaps", p.mtl_doMaps),
        flag("mtl_filterMaps", p.mtl_filterMaps),
        flag("mtl_filterMapsForSecondaryRays", p.mtl_filterMapsForSecondaryRays),
        parameter("mtl_transpMaxLevels", p.mtl_transpMaxLevels),
        parameter("mtl_transpCutoff", p.mtl_transpCutoff),
        flag("mtl_override_on", p.mtl_override_on),
        flag("mtl_glossy", p.mtl_glossy),
        flag("geom_backfaceCull", p.geom_backfaceCull),
        parameter("ray_bias", p.ray_bias),
        flag("misc_lowThreadPriority", p.misc_lowThreadPriority),
        parameter("show_progress_window", o.show_progress_window),
        parameter("batch_render", o.batch_render),
        parameter("mtl_override_color", o.mtl_override_color),
    };
}

// Flags and numbers alternate here, and each needs its own call: an int switch passed to
// parameter() would be exported as a number.
Fields defaultDisplacement(AllOptions& o) {
    auto& p = o.params.defaultDisplacement;
    return {
        flag("override_on", p.override_on),     parameter("edgeLength", p.edgeLength),
        flag("viewDependent", p.viewDependent), parameter("maxSubdivs", p.maxSubdivs),
        flag("tightBounds", p.tightBounds),     parameter("amount", p.amount),
        flag("relative", p.relative),
    };
}

// Each of the four groups picks its multiplier by whether a texture is set. With a bg_mult of 3
// and a bg_tex_mult of 0.5, bg_mult is exported as 0.5 with a texture and as 3 without. The choice
// is made when the list is built, so textures have to be set before that. Both arms are float
// members, so the expression yields the member itself and the field can refer to it. The colour is
// exported even when a texture takes its place.
Fields environment(AllOptions& o) {
    return {
        flag("use_bg", o.use_bg),
        parameter("bg_color", o.bg_color),
        parameter("bg_tex", o.bg_texture).under("bg_texture"),
        parameter("bg_mult", o.bg_texture ? o.bg_tex_mult : o.bg_mult),
        flag("use_gi", o.use_gi),
        parameter("gi_color", o.gi_color),
        parameter("gi_tex", o.gi_texture).under("gi_texture"),
        parameter("gi_mult", o.gi_texture ? o.gi_tex_mult : o.gi_mult),
        flag("use_reflect", o.use_reflect),
        parameter("reflect_color", o.reflect_color),
        parameter("reflect_tex", o.reflect_texture).under("reflect_texture"),
        parameter("reflect_mult", o.reflect_texture ? o.reflect_tex_mult : o.reflect_mult),
        flag("use_refract", o.use_refract),
        parameter("refract_color", o.refract_color),
        parameter("refract_tex", o.refract_texture).under("refract_texture"),
        parameter("refract_mult", o.refract_texture ? o.refract_tex_mult : o.refract_mult),
    };
}

// Sizes come from two places: the img_ values are options, while the region and bitmap values are
// frame data. They are exported as stored, and none is computed from another, so code that changes
// the image size has to keep them in step itself. Values marked as user data go out with the asset
// too, two of them under a label given here.
Fields output(AllOptions& o) {
    return {
        parameter("img_width", o.img_width),
        parameter("img_height", o.img_height),
        parameter("img_pixelAspect", o.img_pixelAspect),
        parameter("img_imageAspect", o.img_imageAspect),
        parameter("img_file", o.img_file),
        flag("img_rawFile", o.img_rawFile),
        parameter("frames_per_second", o.frames_per_second),
        parameter("rgn_left", o.frame.rgn_left),
        parameter("rgn_width", o.frame.rgn_width),
        parameter("rgn_top", o.frame.rgn_top),
        parameter("rgn_height", o.frame.rgn_height),
        parameter("bmp_width", o.frame.bmp_width),
        parameter("bmp_height", o.frame.bmp_height),
        parameter("r_left", o.frame.r_left),
        parameter("r_width", o.frame.r_width),
        parameter("r_top", o.frame.r_top),
        parameter("r_height", o.frame.r_height),
        parameter("klimg_file", o.klimg_file).userData("KLImage Output File"),
        flag("override_viewport", o.override_viewport).userData("Override Viewport"),
        flag("do_animation", o.do_animation).userData(),
        flag("save_render", o.save_render).userData(),
        parameter("frame_rate", o.frame_rate).userData(),
        flag("img_imageAspectLocked", o.img_imageAspectLocked).userData(),
        flag("img_pixelAspectLocked", o.img_pixelAspectLocked),
    };
}

// Builds on the field list of the camera's own record, so a field added there with an XML name
// reaches this plug-in without a change here. The three switches around it are options, not part
// of the camera.
Fields cameraPhysical(AllOptions& o) {
    // The Record is a temporary, but its list is taken over, and the fields refer to o.camera,
    // which lives on.
    Fields fields = o.camera.record().fields;
    // Placed at the front so that the switch comes before the camera's parameters; the two user
    // data flags follow them.
    fields.insert(fields.begin(), flag("on", o.camera_on));
    fields.push_back(flag("specify_film_width", o.specify_film_width).userData());
    fields.push_back(flag("override_focal_length", o.override_focal_length).userData());
    return fields;
}

// Distributed rendering has no record in params, so the whole list comes from the options. Records
// before version 16 hold none of these values, and mode and folder exist only from version 20 on.
Fields distributedRendering(AllOptions& o) {
    return {
        flag("on", o.dr_on),
        flag("asset_coll", o.dr_asset_coll),
        parameter("mode", o.dr_mode),
        parameter("folder", o.dr_folder),
    };
}

} // namespace

// Leaves the options unchanged and writes one element after another in the order of the calls
// below. Each plug-in is written whatever its switches say, so a reader finds the same set of
// assets for every scene.
void AllOptions::writeXML(AssetXmlWriter& writer, const std::wstring& prefix) {
    // Writes one plug-in: with the prefix "/a", SettingsGI gets the address "/a/SettingsGI". The
    // optional last function is for parameters that do not fit into a list of fields.
    const auto write = [&](const char* plugin, const Fields& fields, const std::function<void()>& last = {}) {
        const std::wstring url = prefix + L"/" + narrowToWide(plugin);
        writer.beginAssets();
        // Child assets, such as the textures of the environment, are written before the asset
        // itself is opened, so they stand beside it and not inside. Both this call and
        // writeParameters() get the same fields and the same address, so that the references in
        // the parameters match the children.
        writeChildAssets(writer, fields, url);
        writer.writeAsset(url, category(), "", plugin, [&] {
            writeParameters(writer, fields, url);
            // An empty std::function would throw when called, so it is tested first. It runs while
            // the asset is still open, which puts what it writes behind the parameters of the same
            // plug-in.
            if (last) last();
        });
        writer.endAssets();
    };
    // Keeps the order of render_channels and writes an entry for each id, duplicates included. An
    // id without a name gives an empty entry.
    const auto writeChannelNames = [&] {
        writer.beginListParameter("channel_names", "string", "KFB Channels");
        for (int id : render_channels) writer.writeListEntry(channelName(id));
        writer.endListParameter();
    };
    // The fields refer to this variable and the next, so both are declared here and not inside the
    // calls, where they would be gone too early. Being copies, they leave the stored filter number
    // and the stored negative as they are.
    int filterType = pluginFilterType(image_filter_type);
    bool overridesFocus = !no_focal_dist_override;

    // Each list is a temporary that lives until its call returns, which is long enough because
    // write() finishes the asset before it does.
    write("SettingsImageSampler", imageSampler(*this));
    write("SettingsImageFilter", imageFilter(*this, filterType));
    write("SettingsCamera", cameraSettings(*this));
    write("SettingsCameraDof", cameraDof(*this, overridesFocus));
    write("SettingsMotionBlur", motionBlur(*this));
    write("SettingsGI", gi(*this));
    write("SettingsIrradianceMap", irradianceMap(*this));
    write("SettingsPhotonMap", photonMap(*this));
    write("SettingsLightCache", lightCache(*this));
    write("SettingsCaustics", caustics(*this));
    write("SettingsRaycaster", raycaster(*this));
    write("SettingsRegionsGenerator", regionsGenerator(*this));
    write("SettingsDMCGI", dmcGI(*this));
    write("SettingsDMCSampler", dmcSampler(*this));
    write("SettingsColorMapping", colorMapping(*this));
    // The only plug-in that needs the last function.
    write("SettingsRenderChannels", renderChannels(*this), writeChannelNames);
    write("SettingsOptions", switches(*this));
    write("SettingsDefaultDisplacement", defaultDisplacement(*this));
    write("SettingsEnvironment", environment(*this));
    write("SettingsOutput", output(*this));
    write("CameraPhysical", cameraPhysical(*this));
    write("SettingsDR", distributedRendering(*this));
}

} // namespace OrlKeloCore
