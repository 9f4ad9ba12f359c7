/*
 * Declares the render settings as one object made of the renderer's own records and the options
 * they have no place for. record() stores both parts in one sequence, while writeXML() regroups
 * them by plug-in. The file names live here as strings that the object owns.
 */
#pragma once

// Every render setting of a scene.

#include "assets/options/core_records.h"
#include "assets/options/physical_camera.h"

namespace OrlKeloCore {

// Options that the renderer's own records have no place for. Members called stored... are kept, but mean
// nothing here.
struct IntegrationOptions {
    // An id less firstChannel is its place in the table of exported names. lastStoredChannel is
    // the highest id that reading accepts.
    enum ChannelId {
        firstChannel = 100,
        normals = 123,
        alpha = 125,
        rgbColor = 126,
        lastStoredChannel = 132
    };

    // Where a texture is set, its own multiplier takes the place of the colour's.
    int use_bg = 0, use_gi = 0, use_reflect = 0, use_refract = 0;
    Color bg_color, gi_color{0.8f, 0.8980392f, 1}, reflect_color, refract_color;
    float bg_mult = 1, gi_mult = 1, reflect_mult = 1, refract_mult = 1;
    TexturePtr bg_texture, gi_texture, reflect_texture, refract_texture;
    float bg_tex_mult = 1, gi_tex_mult = 1, reflect_tex_mult = 1, refract_tex_mult = 1;

    int img_width = 800, img_height = 600, img_pixelAspectLocked = 0, img_imageAspectLocked = 0;
    float img_imageAspect = 1.333f, img_pixelAspect = 1;
    int override_viewport = 0, save_render = 0, img_rawFile = 0;
    std::wstring img_file, klimg_file;
    // In the numbering of the records; the export swaps 1 and 2.
    int image_filter_type = 5;
    float image_filter_size = 1.5f;
    int do_animation = 0, frame_rate = 0;
    float frames_per_second = 30;

    // Starts with the two channels that older records leave out of their lists.
    std::vector<int> render_channels{rgbColor, alpha};
    float zdepth_black = 0, zdepth_white = 1000;
    int zdepth_clamp = 1;

    float fov = 45; // degrees
    // The focus option is stored in the negative: 1 means that the focal distance is not
    // overridden, and the export turns it round.
    int override_fov = 0, no_focal_dist_override = 1;
    int camera_on = 0, override_focal_length = 0, specify_film_width = 0;

    int gamma_correct_rgb = 0, gamma_correct_ldr_textures = 0;
    float input_gamma = 2.2f;
    Color mtl_override_color = Color(0.5f);
    int batch_render = 1, show_progress_window = 1;

    int dr_on = 0, dr_asset_coll = 1, dr_mode = 0;
    std::wstring dr_folder;

    std::wstring irradiance_map_file, irradiance_map_auto_save_file;
    std::wstring light_cache_file, light_cache_auto_save_file;
    std::wstring photon_map_file, photon_map_auto_save_file;
    std::wstring caustics_file, caustics_auto_save_file;

    float storedFloat1 = 0, storedFloat2 = 0;
    int storedInt1 = 1, storedInt2 = 0;
};

// Its IntegrationOptions base can be assigned as a whole, which reset() uses to restore those
// options in one step.
class AllOptions : public OrlithOptionsBase, public IntegrationOptions {
public:
    // A virtual call in a constructor runs this class's own version, so reset() here is the one of
    // AllOptions even for a derived class.
    AllOptions() { reset(); }
    Record record() override;
    void reset() override;
    std::wstring pluginType() const override { return L"AllOptions"; }
    // Writes an "Assets" element for each plug-in.
    void writeXML(AssetXmlWriter&, const std::wstring& prefix) override;

    OrlithParams params;
    OrlithFrameData frame;
    OrlithKFBStampInfo stamp;
    PhysicalCamera camera;

private:
    enum class Channels { first, added, complete };
    // The form matters only for reading: it decides whether an old id is renumbered and whether
    // the list is replaced or extended.
    Field channelIds(Channels form);
};

} // namespace OrlKeloCore
