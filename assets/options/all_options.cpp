/*
 * Lays out the stored record of the render options, from version 0 to 23, and sets their defaults.
 * The record first nests those of the renderer and then lists the options kept beside them, each
 * with the version that brought it. reset() gives the state from which older records are read, so
 * what they lack keeps a sensible value. File names and channel lists have reading steps of their
 * own.
 */
#include "assets/options/all_options.h"

namespace OrlKeloCore {

namespace {

constexpr int optionsTag = 1;
constexpr int adaptiveSubdivision = 2;
constexpr int oldNormalsChannel = 8;
constexpr size_t maxFileNameLength = 2047;

// Cuts a name to 2047 characters as it is read: one of 3000 loses its last 953.
Field fileName(std::wstring& name) {
    const auto read = [&name](QuickArchive& archive) {
        archive.readWString(name);
        // The minimum keeps short names as they are; resizing to the limit alone would pad them
        // with null characters.
        name.resize(std::min(name.size(), maxFileNameLength));
        return true;
    };
    return field(name).storedBy(read, nullptr);
}

} // namespace

// There are no versions 10 to 15, so the fields of version 16 follow those of version 9. Exactly
// one of the three channel steps applies to a version: the first to 0, the second to 1 through 20,
// the third from 21 on. The list is the stored order, and a new field needs a new version and its
// since().
Record AllOptions::record() {
    Fields fields = {
        nested(params),
        nested(frame),
        nested(stamp),
        nested(camera).since(5),
        field(bg_texture),
        field(gi_texture),
        field(bg_color),
        field(gi_color),
        field(use_gi),
        field(use_bg),
        field(image_filter_type),
        field(img_height),
        field(img_width),
        field(override_fov),
        field(override_viewport),
        field(img_imageAspectLocked),
        field(img_pixelAspectLocked),
        field(img_rawFile),
        field(save_render),
        field(no_focal_dist_override).since(2),
        field(show_progress_window).since(3),
        field(camera_on).since(5),
        field(override_focal_length).since(6),
        field(fov),
        field(gi_mult),
        field(bg_mult),
        field(gi_tex_mult),
        field(bg_tex_mult),
        field(image_filter_size),
        field(img_pixelAspect),
        field(img_imageAspect),
        field(zdepth_black).since(4),
        field(zdepth_white).since(4),
        field(zdepth_clamp).since(4),
        channelIds(Channels::first).only(0),
        channelIds(Channels::added).since(1).until(20),
        channelIds(Channels::complete).since(21),
        fileName(img_file),
        fileName(klimg_file),
        fileName(irradiance_map_file),
        fileName(irradiance_map_auto_save_file),
        fileName(light_cache_file),
        fileName(light_cache_auto_save_file),
        fileName(photon_map_file),
        fileName(photon_map_auto_save_file),
        fileName(caustics_file),
        fileName(caustics_auto_save_file),
        field(mtl_override_color).since(1),
        field(batch_render).since(1),
        field(gamma_correct_rgb).since(7),
        field(gamma_correct_ldr_textures).since(7),
        field(do_animation).since(8),
        field(frame_rate).since(8),
        field(frames_per_second).since(8),
        field(reflect_color).since(9),
        field(refract_color).since(9),
        field(reflect_mult).since(9),
        field(refract_mult).since(9),
        field(reflect_tex_mult).since(9),
        field(refract_tex_mult).since(9),
        field(use_reflect).since(9),
        field(use_refract).since(9),
        field(reflect_texture).since(9),
        field(refract_texture).since(9),
        field(dr_on).since(16),
        field(storedFloat1).since(17),
        field(storedFloat2).since(17),
        field(input_gamma).since(18),
        field(storedInt1).since(19),
        field(dr_asset_coll).since(20),
        field(dr_mode).since(20),
        field(dr_folder).since(20),
        field(storedInt2).since(22),
        field(specify_film_width).since(23),
    };
    return {Versions(0, 9).plus(16, 23), std::move(fields), Start::fromDefaults, optionsTag};
}

void AllOptions::reset() {
    // The cast confines the assignment to the options of this base, which go back to their initial
    // values; the renderer's records are reset one by one below.
    static_cast<IntegrationOptions&>(*this) = {};
    frame.reset();
    stamp.reset();
    camera.reset();
    params.reset();
    // These values differ from the record's own defaults, so they must come after params.reset(),
    // which would overwrite them.
    params.imageFilter.on = 1;
    params.imageSampler.type = adaptiveSubdivision;
    params.caustics.search_distance = 20;
    params.dmcSampler.adaptive_threshold = 0.01f;
    params.lightCache.adaptive_sampling = 0;
    // The names are kept in light_cache_file and light_cache_auto_save_file, which the export
    // reads.
    params.lightCache.file = params.lightCache.auto_save_file = nullptr;
    params.options.mtl_limitDepth = 1;
    params.options.mtl_maxDepth = 2;
}

// Older versions list the channels that come on top of colour and alpha.
Field AllOptions::channelIds(Channels form) {
    const auto read = [this, form](QuickArchive& archive) {
        const auto count = archive.take<uint32_t>();
        // Ten ids need 40 bytes, so 39 left means failure. The test comes before the list is
        // touched, which leaves the channels as they were.
        if (count * sizeof(int32_t) > archive.bytesLeft()) return false;
        // A complete list replaces the starting channels 126 and 125, while older forms add to
        // them. A stored 117 gives {117} here, but {126, 125, 117} in an older form.
        if (form == Channels::complete) render_channels.clear();
        for (uint32_t i = 0; i < count; i++) {
            int id = archive.take<int32_t>();
            // Must come before the range test, which would drop 8 as being below 100.
            if (form == Channels::first && id == oldNormalsChannel) id = normals;
            // Ids outside 100 to 132 are skipped without failing the record.
            if (id >= firstChannel && id <= lastStoredChannel) render_channels.push_back(id);
        }
        return true;
    };
    // Ignores the form and writes every channel, colour and alpha included, which is what the
    // complete form reads back.
    const auto write = [this](QuickArchive& archive) {
        archive.writeUInt(uint32_t(render_channels.size()));
        for (int id : render_channels) archive.writeInt(id);
        return true;
    };
    return step(read, write);
}

} // namespace OrlKeloCore
