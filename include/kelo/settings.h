/*
 * Holds the parameters of a render as one nested plain-data struct, a sub-struct for each group,
 * with every default written as a member initializer. Choices are kept as plain int, so an
 * enumerator goes in without a cast, but a number outside its enum fits just as well and nothing
 * rejects it on writing. The only logic is the reset to defaults and two helpers that turn the
 * image sampler's fields into sample counts per pixel. There is no locking here, so writing has to
 * be over before other threads read.
 */
#pragma once

// The numbers of a render as scenes store them. Settings plug-ins write them before it begins, and the core
// and plug-ins read them. "Stored only" marks those that nobody reads; members u.. are stored by the
// converters and mean nothing here.

#include "kelo/forward.h"

namespace KUtils {

// Scenes hold these as numbers, so a new enumerator belongs at the end: one inserted earlier would
// shift the meaning of stored values.
enum ImageSamplerType : int { fixedSampler, adaptiveSampler, subdivisionSampler };
// Numbering starts at 1, so a zeroed field names neither mode.
enum FilteringMode : int {
    filterAcrossPixels = 1,
    filterWithinPixels = 2 // a pixel's filter sees only the pixel's own samples
};
enum ColorMappingType : int {
    linearMapping,
    exponentialMapping,
    hsvExponentialMapping,
    intensityExponentialMapping,
    gammaMapping,
    intensityGammaMapping,
    reinhardMapping
};
enum ImageSource : int { imageFromBuckets, withoutImage, imageFromProgressiveEngine };

// Plug-ins reach the members by offsets fixed when they were compiled. Adding, removing or
// reordering a member, even a u.. one, means rebuilding them together with the core.
struct KELO_API KeloParams {
    // Overwrites the object in place from a fresh temporary, so pointers to its sub-structs stay
    // valid and a new member is covered once it has an initializer. File name pointers become null
    // without being freed.
    void setDefaults() { *this = KeloParams(); }

    struct ImageFilterParams {
        int on = 0;
    } imageFilter;

    struct ImageSamplerParams {
        int type = fixedSampler;
        int fixed_subdivs = 1;
        // Counts along one side of a pixel; the helpers below square them, so 1 and 4 mean from 1
        // to 16 samples.
        int dmc_minSubdivs = 1, dmc_maxSubdivs = 4;
        float dmc_threshold = 0.01f;
        // The maximum is an exponent of two for the samples along a pixel's side: 2 gives 4 per
        // side, 16 per pixel. The minimum plays no part in getLeastSamples, which answers 1 for
        // this sampler.
        int subdivision_minRate = -1, subdivision_maxRate = 2;
        float subdivision_threshold = 0.15f;
        int subdivision_jitter = 1, subdivision_edges = 0, u12 = 0, subdivision_normals = 0;
        float subdivision_normals_threshold = 0.1f;
        int u15 = 0;
        float u16 = 0;
        int subdivision_show_samples = 0;
        int filtering_mode = filterAcrossPixels;

        int getLeastSamples() const { // in every pixel
            // Any type other than the first two, even an unknown number, falls through to a side
            // of 1.
            const int side = type == fixedSampler      ? fixed_subdivs
                             : type == adaptiveSampler ? dmc_minSubdivs
                                                       : 1;
            // Clamping before squaring makes zero or negative sides count as 1 and keeps the
            // product within int: at most 1024 * 1024 = 1048576.
            return std::clamp(side, 1, 1024) * std::clamp(side, 1, 1024);
        }
        // A double because the side has no upper limit here: 100000 per side gives 1e10, more than
        // an int holds.
        double getMostSamples() const { // in a pixel
            // std::ldexp(1, n) is 2 to the power n and accepts negative n, where shifting an int
            // would be undefined.
            const double side = type == fixedSampler      ? fixed_subdivs
                                : type == adaptiveSampler ? dmc_maxSubdivs
                                                          : std::ldexp(1, subdivision_maxRate);
            // A rate of -1 gives a side of 0.5 and a square of 0.25, which is raised to one
            // sample.
            return std::max(side * side, 1.0);
        }
    } imageSampler;

    // 0 default, 1 spherical, 2 cylindrical point, 3 cylindrical ortho, 4 box, 5 fish-eye,
    // 6 warped spherical, 7 orthogonal, 8 pinhole
    struct CameraParams {
        int type = 0;
    } camera;

    struct CameraDofParams {
        int on = 0, subdivs = 8;
        float center_bias = 0;
        int sides_on = 0, sides_num = 5;
        float anisotropy = 0;
    } cameraDof;

    struct MotionBlurParams {
        int on = 0, geom_samples = 2, u26 = 0, u27 = 0, subdivs = 6, subdivs2 = 6;
        float u29 = 0;
        int u30 = 0, u31 = 0, u32 = 0;
        float u33 = 0;
        int low_samples = 1; // stored only
        float duration = 1;  // frames
        float interval_center = 0.5f;
        int u37 = 0;
        float bias = 0;
    } motionBlur;

    struct GIParams {
        int on = 0, refract_caustics = 1, reflect_caustics = 0;
        float saturation = 1, contrast = 1, contrast_base = 0.5f;
        int primary_engine = 0; // 0 irradiance map, 1 photon map, 2 brute force, 3 light cache; stored only
        float primary_multiplier = 1;
        // Shares the primary numbering except for 0, so the irradiance map cannot be chosen here;
        // the default 2 is brute force.
        int secondary_engine = 2; // 0 none, else as the primary one
        float secondary_multiplier = 1;
        int save_maps_per_frame = 0, ray_distance_on = 0;
        float ray_distance = 100000;
        int ao_on = 0;
        float ao_amount = 0.8f, ao_radius = 10;
        int ao_subdivs = 8;
    } gi;

    // Not marked as stored only, unlike the four groups after it, so a changed default here can
    // alter renders.
    struct DmcGIParams {
        int subdivs = 8, depth = 3;
    } dmcGI;

    struct IrradianceMapParams { // stored only, as are the three that follow
        int min_rate = -3, max_rate = 0, subdivs = 50, interp_samples = 20, calc_interp_samples = 15,
            interp_frames = 2;
        float color_threshold = 0.3f, normal_threshold = 0.1f, distance_threshold = 0.1f;
        int show_samples = 0, interpolation_mode = 1, mode = 0, dont_delete = 1, randomize_samples = 1;
        int show_calc_phase = 1, show_direct_light = 0, multiple_views = 0, multipass = 1, auto_save = 0;
        // A borrowed pointer, as are the other file names: copying the struct copies only the
        // address, and the text must outlive every copy that is read.
        const char* auto_save_file = nullptr;
        int lookup_mode = 3, check_sample_visibility = 0, u72 = 0;
        const char* file = nullptr;
        int detail_enhancement = 0;
        float detail_radius = 60, detail_subdivs_mult = 60;
        int detail_scale = 0, reserved0 = 0;
    } irradianceMap;

    struct PhotonMapParams {
        int bounces = 10;
        float search_distance = 1e18f;
        int max_photons = 30, prefilter = 0, prefilter_samples = 10, mode = 0;
        float multiplier = 1;
        int auto_search_distance = 1, convex_hull_estimate = 0, dont_delete = 1, auto_save = 0;
        const char* auto_save_file = nullptr;
        float retrace_corners = 0;
        int retrace_bounces = 10, store_direct_light = 1;
        float max_density = 0;
        const char* file = nullptr;
        int show_calc_phase = 0;
    } photonMap;

    struct LightCacheParams {
        int subdivs = 500;
        float sample_size = 0.02f;
        int filter_type = 1;
        float filter_size = 0.06f;
        int depth = 100, show_calc_phase = 1, store_direct_light = 1, world_scale = 0, mode = 0;
        const char* file = nullptr;
        int dont_delete = 1, auto_save = 1;
        // Null by default although auto_save starts at 1, so the flag alone does not promise a
        // name.
        const char* auto_save_file = nullptr;
        int filter_samples = 5, prefilter = 0, prefilter_samples = 10, use_for_glossy_rays = 0,
            num_passes = 4;
        int adaptive_sampling = 0, adaptive_dirs_only = 0, min_paths_per_sample = 16, multiple_views = 0;
    } lightCache;

    struct CausticsParams {
        int on = 1;
        float search_distance = 1e18f;
        int max_photons = 30;
        float multiplier = 1, max_density = 0;
        int mode = 0, dont_delete = 1, auto_save = 0;
        // Each declarator needs its own star; without the second, file would be a single char.
        const char *auto_save_file = nullptr, *file = nullptr;
        int show_calc_phase = 0;
    } caustics;

    struct RaycasterParams {
        int maxLevels = 60; // stored only, as are the next two and optLevel
        float minLeafSize = 0, faceLevelCoef = 2;
        int dynMemLimit = 500; // MB; 0: geometry on demand has no limit
        int optLevel = 0;
    } raycaster;

    struct RegionsGeneratorParams {
        int xc = 48, yc = 48, xymeans = 0, seqtype = 4, reverse = 0;
    } regionsGenerator;

    struct DmcSamplerParams {
        int time_dependent = 0;
        float u135 = 0, adaptive_amount = 0.85f, adaptive_threshold = 0.005f;
        int adaptive_min_samples = 8;
        float subdivs_mult = 1;
        int path_sampler_type = 2; // stored only
    } dmcSampler;

    struct ColorMappingParams {
        int type = linearMapping;
        int affect_background = 1, clamp_output = 0, subpixel_mapping = 0;
        float gamma = 1;
        int adaptation_only = 0;
        float clamp_level = 1;
        int linearWorkflow = 0;
    } colorMapping;

    // Many switches here start at 1, so clearing the memory to zero is no substitute for
    // setDefaults: it would turn off lights, shadows and maps.
    struct OptionsParams {
        int geom_displacement = 1, geom_doHidden = 1;
        int light_doLights = 1, light_doShadows = 1, light_doDefaultLights = 1, light_onlyGI = 0,
            light_doHiddenLights = 1;
        int mtl_reflectionRefraction = 1, mtl_limitDepth = 0, mtl_maxDepth = 5, mtl_doMaps = 1,
            mtl_filterMaps = 1;
        int mtl_filterMapsForSecondaryRays = 1, mtl_transpMaxLevels = 50;
        float mtl_transpCutoff = 0.001f;
        int mtl_glossy = 1;
        // Has three states despite its name: a plain truth test would lump withoutImage (1)
        // together with imageFromProgressiveEngine (2), so compare with the enumerators.
        int gi_dontRenderImage = imageFromBuckets; // ImageSource
        int mtl_override_on = 0;
        float ray_bias = 0;
        int u163 = 0, misc_lowThreadPriority = 0, geom_backfaceCull = 0;
    } options;

    struct DefaultDisplacementParams {
        int override_on = 1;
        float edgeLength = 4;
        int viewDependent = 1, maxSubdivs = 256, tightBounds = 1;
        float amount = 1;
        int relative = 0, u172 = 0, u173 = 0; // relative and tightBounds: stored only
    } defaultDisplacement;
};

} // namespace KUtils
