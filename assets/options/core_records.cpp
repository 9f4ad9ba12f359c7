#include "assets/options/core_records.h"

namespace OrlKeloCore {

namespace {

constexpr int triangulationOrder = 4;     // of the buckets
constexpr int pathSamplerOfAllScenes = 2; // takes the place of the number that a scene has stored

} // namespace

Record OrlithParams::record() {
    Fields fields = {
        field(imageFilter.on),
        field(imageSampler.type),
        field(imageSampler.fixed_subdivs),
        field(imageSampler.dmc_minSubdivs),
        field(imageSampler.dmc_maxSubdivs),
        field(imageSampler.dmc_threshold),
        field(imageSampler.subdivision_minRate),
        field(imageSampler.subdivision_maxRate),
        field(imageSampler.subdivision_threshold),
        field(imageSampler.subdivision_jitter),
        field(imageSampler.subdivision_edges),
        field(imageSampler.u12),
        field(imageSampler.subdivision_normals),
        field(imageSampler.subdivision_normals_threshold),
        field(imageSampler.u15),
        field(imageSampler.u16),
        field(camera.type),
        field(cameraDof.on),
        field(cameraDof.subdivs),
        field(cameraDof.center_bias),
        field(cameraDof.sides_on),
        field(cameraDof.sides_num),
        field(cameraDof.anisotropy),
        field(motionBlur.on),
        field(motionBlur.geom_samples),
        field(motionBlur.u26),
        field(motionBlur.u27),
        field(motionBlur.subdivs),
        field(motionBlur.u29),
        field(motionBlur.u30),
        field(motionBlur.u31),
        field(motionBlur.u32),
        field(motionBlur.u33),
        field(motionBlur.low_samples),
        field(motionBlur.duration),
        field(motionBlur.interval_center),
        field(motionBlur.u37),
        field(motionBlur.bias),
        field(gi.on),
        field(gi.refract_caustics),
        field(gi.reflect_caustics),
        field(gi.saturation),
        field(gi.contrast),
        field(gi.contrast_base),
        field(gi.primary_engine),
        field(gi.primary_multiplier),
        field(gi.secondary_engine),
        field(gi.secondary_multiplier),
        field(dmcGI.subdivs),
        field(dmcGI.depth),
        field(gi.save_maps_per_frame),
        field(irradianceMap.min_rate),
        field(irradianceMap.max_rate),
        field(irradianceMap.subdivs),
        field(irradianceMap.interp_samples),
        field(irradianceMap.calc_interp_samples),
        field(irradianceMap.color_threshold),
        field(irradianceMap.normal_threshold),
        field(irradianceMap.distance_threshold),
        field(irradianceMap.show_samples),
        field(irradianceMap.interpolation_mode),
        field(irradianceMap.mode),
        field(irradianceMap.dont_delete),
        field(irradianceMap.randomize_samples),
        field(irradianceMap.show_calc_phase),
        field(irradianceMap.show_direct_light),
        field(irradianceMap.multipass),
        field(irradianceMap.auto_save),
        text(irradianceMap.auto_save_file),
        field(irradianceMap.lookup_mode),
        field(irradianceMap.check_sample_visibility),
        field(irradianceMap.u72),
        text(irradianceMap.file),
        unused().until(4),
        field(irradianceMap.detail_enhancement).since(5),
        field(irradianceMap.detail_radius).since(5),
        field(irradianceMap.detail_subdivs_mult).since(5),
        field(irradianceMap.detail_scale).since(5),
        field(photonMap.bounces),
        field(photonMap.search_distance),
        field(photonMap.max_photons),
        field(photonMap.prefilter),
        field(photonMap.prefilter_samples),
        field(photonMap.mode),
        field(photonMap.multiplier),
        field(photonMap.auto_search_distance),
        field(photonMap.convex_hull_estimate),
        field(photonMap.dont_delete),
        field(photonMap.auto_save),
        text(photonMap.auto_save_file),
        field(photonMap.retrace_corners),
        field(photonMap.retrace_bounces),
        field(photonMap.store_direct_light),
        field(photonMap.max_density),
        text(photonMap.file),
        field(lightCache.subdivs),
        field(lightCache.sample_size),
        field(lightCache.filter_type),
        field(lightCache.filter_size),
        field(lightCache.depth),
        field(lightCache.show_calc_phase),
        field(lightCache.store_direct_light),
        field(lightCache.world_scale),
        field(lightCache.mode),
        text(lightCache.file),
        field(lightCache.dont_delete),
        field(lightCache.auto_save),
        text(lightCache.auto_save_file),
        field(lightCache.filter_samples),
        field(lightCache.prefilter),
        field(lightCache.prefilter_samples),
        field(lightCache.use_for_glossy_rays),
        field(lightCache.num_passes),
        field(lightCache.adaptive_sampling),
        field(caustics.on),
        field(caustics.search_distance),
        field(caustics.max_photons),
        field(caustics.multiplier),
        field(caustics.max_density),
        field(caustics.mode),
        field(caustics.dont_delete),
        field(caustics.auto_save),
        text(caustics.auto_save_file),
        text(caustics.file),
        field(raycaster.maxLevels),
        field(raycaster.minLeafSize),
        field(raycaster.faceLevelCoef),
        field(raycaster.dynMemLimit),
        field(regionsGenerator.xc),
        field(regionsGenerator.yc),
        field(regionsGenerator.xymeans),
        field(regionsGenerator.seqtype),
        field(regionsGenerator.reverse),
        unused(),
        field(dmcSampler.time_dependent),
        field(dmcSampler.u135),
        field(dmcSampler.adaptive_amount),
        field(dmcSampler.adaptive_threshold),
        field(dmcSampler.adaptive_min_samples),
        field(dmcSampler.subdivs_mult),
        field(dmcSampler.path_sampler_type).since(2),
        whenRead([this] { dmcSampler.path_sampler_type = pathSamplerOfAllScenes; }).since(2),
        field(colorMapping.type),
        field(colorMapping.affect_background),
        field(colorMapping.clamp_output),
        field(colorMapping.subpixel_mapping).since(3),
        field(colorMapping.gamma).since(4),
        field(options.geom_displacement),
        field(options.light_doLights),
        field(options.light_doShadows),
        field(options.light_doDefaultLights),
        field(options.light_onlyGI),
        field(options.light_doHiddenLights),
        field(options.mtl_reflectionRefraction),
        field(options.mtl_limitDepth),
        field(options.mtl_maxDepth),
        field(options.mtl_doMaps),
        field(options.mtl_filterMaps),
        field(options.mtl_transpMaxLevels),
        field(options.mtl_transpCutoff),
        field(options.mtl_glossy),
        field(options.gi_dontRenderImage),
        field(options.mtl_override_on),
        field(options.ray_bias),
        field(options.u163),
        field(options.misc_lowThreadPriority),
        field(defaultDisplacement.override_on),
        field(defaultDisplacement.edgeLength),
        field(defaultDisplacement.viewDependent),
        field(defaultDisplacement.maxSubdivs),
        field(defaultDisplacement.tightBounds),
        field(defaultDisplacement.amount),
        field(defaultDisplacement.relative),
        field(defaultDisplacement.u172),
        field(defaultDisplacement.u173),
    };
    return {Versions(1, 5), std::move(fields)};
}

void OrlithParams::reset() {
    setDefaults();
    regionsGenerator.seqtype = triangulationOrder;
}

Field OrlithParams::text(const char*& member) {
    const auto read = [this, &member](QuickArchive& archive) {
        std::wstring stored;
        archive.readWString(stored);
        if (stored.empty()) return true;
        texts[&member] = wideToUtf8(stored);
        member = texts[&member].c_str();
        return true;
    };
    const auto write = [&member](QuickArchive& archive) {
        archive.writeWString(narrowToWide(member ? member : ""));
        return true;
    };
    return step(read, write);
}

Record OrlithFrameData::record() {
    Fields fields = {
        field(t),
        field(frameStart),
        field(frameEnd),
        field(currentFrame),
        field(worldToCam),
        field(camToWorld),
        field(fov),
        field(nearRange),
        field(farRange),
        field(focal_dist),
        field(aperture),
        field(rotation),
        field(clippingPlanes),
        field(clipNear),
        field(clipFar),
        field(projType),
        field(zoomFractor),
        field(infiniteProj),
        field(height),
        field(auto_fit),
        field(dist),
        field(curve),
        field(orthoAdjustToScene),
        field(ambient),
        field(background),
        field(globalLightLevel),
        field(keloGIBackground),
        field(keloRRBackground),
        field(keloRefractBackground),
        field(rgn_left),
        field(rgn_width),
        field(rgn_top),
        field(rgn_height),
        field(imgWidth),
        field(imgHeight),
        field(bmp_width),
        field(bmp_height),
        field(r_left),
        field(r_width),
        field(r_top),
        field(r_height),
        field(devAspect),
        field(fieldMask),
        field(fieldOrder),
        field(firstField),
        field(dark_mult),
        field(bright_mult),
    };
    return {Versions(1), std::move(fields)};
}

void OrlithFrameData::reset() {
    static_cast<FrameFields&>(*this) = {};
    frameEnd = 1;
    worldToCam = camToWorld = {};
    fov = farRange = clipFar = 0;
    focal_dist = 200;
    aperture = 0.1f;
    height = 400;
    dist = 2;
    curve = 1;
    globalLightLevel = {};
}

Record OrlithKFBStampInfo::record() {
    Fields fields = {
        field(values[0]), field(values[1]),   field(values[2]),
        field(text),      rawBlock().only(1), sizedBlock().since(2),
    };
    return {Versions(1, 2), std::move(fields)};
}

void OrlithKFBStampInfo::reset() {
    values = {};
    text = L"Kelo Core %kelocore | Render Time %rendertime |";
    block = {};
}

Field OrlithKFBStampInfo::rawBlock() {
    return step([this](QuickArchive& archive) {
        archive.readBytes(block.data(), block.size());
        return true;
    });
}

Field OrlithKFBStampInfo::sizedBlock() {
    const auto read = [this](QuickArchive& archive) {
        archive.readSizedBlock(block.data(), uint32_t(block.size()), false);
        return true;
    };
    const auto write = [this](QuickArchive& archive) {
        archive.writeSizedBlock(block.data(), block.size());
        return true;
    };
    return step(read, write);
}

} // namespace OrlKeloCore
