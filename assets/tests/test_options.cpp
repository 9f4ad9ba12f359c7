/*
 * Runs stored option records through reading, writing and listing, and checks the result of each
 * step. The sample builders give records whose fields mostly hold their own field number, so a
 * value in an expectation tells which field it came from. A record is read into an options object,
 * which a Document then turns into parameter texts by url, or which is stored again and compared
 * byte for byte. Several tests use one object for many reads, from the newest version down, so a
 * value left over from an earlier read would show up as a failure.
 */
#include "assets/options/all_options.h"
#include "assets/tests/samples.h"

#include <gmock/gmock.h>

using namespace OrlKeloCore;
using testing::ElementsAre;

namespace {

// Reads the record of version 23 and compares the whole parameter text of each asset, in the order
// in which the document lists the urls. A swapped pair of fields therefore shows as two swapped
// numbers: film_width=2 and focal_length=3 would trade places. Words with a question mark are
// flags and show only 0 or 1, so they can't name their field.
TEST(Options, EveryParameterComesFromItsField) {
    AllOptions options;
    ASSERT_TRUE(readsWhole(options, optionsOfVersion(23)));
    // Parameters of the renderer's record show the number of their field.
    const std::pair<std::string, std::string> assets[] = {
        {"SettingsImageSampler",
         "type=2 fixed_subdivs=3 dmc_minSubdivs=4 dmc_maxSubdivs=5 dmc_threshold=6 subdivision_minRate=7 "
         "subdivision_maxRate=8 subdivision_jitter?=1 subdivision_threshold=9 subdivision_edges?=0 "
         "subdivision_normals?=0 subdivision_normals_threshold=14 subdivision_show_samples?=0"},
        {"SettingsImageFilter", "on?=0 type=2 size=29"},
        {"SettingsCamera", "type=17 height=19 dist=21 fov=24 auto_fit?=0 curve=22 override_fov?*=1"},
        {"SettingsCameraDof", "override_focal_dist?*=1 on?=1 aperture=11 center_bias=20 focal_dist=10 "
                              "sides_on?=0 sides_num=22 rotation=12 anisotropy=23 subdivs=19"},
        {"SettingsMotionBlur",
         "on?=1 geom_samples=25 low_samples=34 duration=35 subdivs=28 bias=38 interval_center=36"},
        {"SettingsGI", "on?=0 refract_caustics?=1 reflect_caustics?=0 saturation=42 contrast=43 "
                       "contrast_base=44 primary_engine=45 primary_multiplier=46 secondary_engine=47 "
                       "secondary_multiplier=48 save_maps_per_frame?=0"},
        {"SettingsIrradianceMap",
         "min_rate=52 max_rate=53 subdivs=54 interp_samples=55 calc_interp_samples=56 interp_frames=2 "
         "color_threshold=57 normal_threshold=58 distance_threshold=59 detail_enhancement?=1 "
         "detail_radius=75 detail_subdivs_mult=76 detail_scale=77 randomize_samples?=1 interpolation_mode=61 "
         "lookup_mode=70 mode=62 dont_delete?=0 file=c show_samples?=1 show_calc_phase?=0 "
         "show_direct_light?=1 multiple_views?=0 multipass?=0 check_sample_visibility?=0 auto_save?=1 "
         "auto_save_file=d"},
        {"SettingsPhotonMap",
         "bounces=78 max_photons=80 prefilter?=0 prefilter_samples=82 mode=83 file=g auto_search_distance?=0 "
         "search_distance=79 convex_hull_estimate?=1 dont_delete?=0 auto_save?=1 auto_save_file=h "
         "store_direct_light?=1 multiplier=84 max_density=93 retrace_corners=90 retrace_bounces=91 "
         "show_calc_phase?=0 search_distance_toggle?*=0"},
        {"SettingsLightCache",
         "subdivs=95 sample_size=96 filter_type=97 filter_samples=108 filter_size=98 prefilter?=0 "
         "prefilter_samples=110 depth=99 show_calc_phase?=1 store_direct_light?=0 world_scale=102 mode=103 "
         "file=e dont_delete?=0 auto_save?=1 auto_save_file=f num_passes=112 use_for_glossy_rays?=0 "
         "adaptive_sampling?=0 multiple_views?=0 min_paths_per_sample=16 adaptive_dirs_only?=0"},
        {"SettingsCaustics",
         "on?=1 max_photons=116 search_distance=115 max_density=118 multiplier=117 mode=119 file=i "
         "dont_delete?=1 auto_save?=0 auto_save_file=j show_calc_phase?=0"},
        {"SettingsRaycaster", "maxLevels=124 minLeafSize=125 faceLevelCoef=126 dynMemLimit=127 optLevel=0"},
        {"SettingsRegionsGenerator", "xc=128 yc=129 xymeans=130 seqtype=131 reverse=132"},
        {"SettingsDMCGI", "subdivs=49 depth=50"},
        {"SettingsDMCSampler", "time_dependent?=1 adaptive_amount=136 adaptive_threshold=137 "
                               "adaptive_min_samples=138 subdivs_mult=139 path_sampler_type=2"},
        {"SettingsColorMapping",
         "gamma_correct_rgb?*=1 gamma_correct_ldr_textures?*=0 input_gamma*=66 type=141 affect_background?=1 "
         "dark_mult=58 bright_mult=59 gamma=145 subpixel_mapping?=1 clamp_output?=0 clamp_level=1 "
         "adaptation_only?=0 linearWorkflow?=0"},
        {"SettingsRenderChannels", "zdepth_clamp?=0 zdepth_black=32 zdepth_white=33 channel_names=ZDepth"},
        {"SettingsOptions",
         "geom_displacement?=1 geom_doHidden?=1 light_doLights?=0 light_doDefaultLights?=0 "
         "light_doHiddenLights?=0 light_doShadows?=1 light_onlyGI?=1 gi_dontRenderImage?=1 "
         "mtl_reflectionRefraction?=1 mtl_limitDepth?=0 mtl_maxDepth=154 mtl_doMaps?=0 mtl_filterMaps?=1 "
         "mtl_filterMapsForSecondaryRays?=1 mtl_transpMaxLevels=157 mtl_transpCutoff=158 mtl_override_on?=0 "
         "mtl_glossy?=0 geom_backfaceCull?=0 ray_bias=162 misc_lowThreadPriority?=1 show_progress_window=21 "
         "batch_render=47 mtl_override_color=44,45,46"},
        {"SettingsDefaultDisplacement", "override_on?=0 edgeLength=166 viewDependent?=0 maxSubdivs=168 "
                                        "tightBounds?=0 amount=170 relative?=0"},
        {"SettingsEnvironment",
         "use_bg?=1 bg_color=1,2,3 bg_tex=/SettingsEnvironment/bg_texture/TexAColor bg_mult=28 use_gi?=0 "
         "gi_color=4,5,6 gi_tex= gi_mult=25 use_reflect?=1 reflect_color=53,54,55 reflect_tex= "
         "reflect_mult=59 use_refract?=0 refract_color=56,57,58 "
         "refract_tex=/SettingsEnvironment/refract_texture/TexBulge refract_mult=62"},
        {"SettingsOutput",
         "img_width=13 img_height=12 img_pixelAspect=30 img_imageAspect=31 img_file=a img_rawFile?=1 "
         "frames_per_second=52 rgn_left=42 rgn_width=43 rgn_top=44 rgn_height=45 bmp_width=48 bmp_height=49 "
         "r_left=50 r_width=51 r_top=52 r_height=53 klimg_file*=b override_viewport?*=0 do_animation?*=1 "
         "save_render?*=1 frame_rate*=51 img_imageAspectLocked?*=1 img_pixelAspectLocked?=0"},
        {"CameraPhysical",
         "on?=1 type=1 film_width=2 focal_length=3 zoom_factor=4 distortion=5 f_number=6 lens_shift=7 "
         "shutter_speed=8 shutter_angle=9 shutter_offset=10 latency=11 ISO=12 specify_focus?=1 "
         "focus_distance=13 targeted?=0 target_distance=14 dof_display_threshold=15 exposure?=0 "
         "white_balance=16,17,18 vignetting?=0 blades_enable?=1 blades_num=19 blades_rotation=20 "
         "center_bias=21 anisotropy=22 use_dof?=1 use_moblur?=0 subdivs=23 specify_film_width?*=1 "
         "override_focal_length?*=1"},
        {"SettingsDR", "on?=1 asset_coll?=0 mode=69 folder=k"},
    };
    // The table leaves out the assets below the environment, so they are counted here and skipped
    // in the loop. The count has to be asserted first, because the loop moves through the urls
    // without looking for their end.
    const Document document(options);
    ASSERT_EQ(document.urls.size(), std::size(assets) + 3); // two textures and a generator
    auto url = document.urls.begin();
    for (const auto& [plugin, parameters] : assets) {
        while (url->starts_with("/SettingsEnvironment/")) url++;
        EXPECT_EQ(*url, "/" + plugin);
        EXPECT_EQ(document.parameters.at(*url++), parameters);
    }
}

// Each entry pairs a version with a piece of text that shows from this version on. For example,
// "refract_color=56,57,58" has to be found at version 9 and at 16 to 23, but not at 8, where the
// field isn't stored yet. A new version needs an entry here and a wider range in the loop below.
TEST(Options, EachVersionAddsItsFields) {
    const std::pair<int, const char*> firstShown[] = {{0, "auto_save_file=j"},
                                                      {1, "batch_render=47"},
                                                      {2, "override_focal_dist?*=1"},
                                                      {3, "show_progress_window=21"},
                                                      {4, "zdepth_white=33"},
                                                      {5, "ISO=12"},
                                                      {6, "override_focal_length?*=1"},
                                                      {7, "gamma_correct_rgb?*=1"},
                                                      {8, "frame_rate*=51"},
                                                      {9, "refract_color=56,57,58"},
                                                      {16, "on?=1 asset_coll"},
                                                      {18, "input_gamma*=66"},
                                                      {20, "folder=k"},
                                                      {23, "specify_film_width?*=1"}};
    AllOptions options;
    // Counting down lets each read follow one that filled more fields. If reading didn't put back
    // the defaults first, the values of version 23 would still be found at version 20.
    for (int number = 24; number >= 0; number--) {
        // The numbers 10 to 15 and 24 belong to no version and have to fail. The search below then
        // expects none of the texts, not even the one of version 0, so a failed read may not leave
        // the values of the read before it: 15 comes right after 16, which succeeded.
        const bool exists = number < 10 || (number >= 16 && number <= 23);
        ASSERT_EQ(readsWhole(options, optionsOfVersion(number)), exists) << number;
        std::string all;
        // The texts of all assets are joined, since the search doesn't care which asset shows a
        // parameter. The space keeps the last word of one text apart from the first word of the
        // next.
        for (const auto& [url, parameters] : Document(options).parameters) all += parameters + " ";
        for (const auto& [first, parameter] : firstShown)
            EXPECT_EQ(all.find(parameter) != all.npos, exists && number >= first) << number << parameter;
    }
}

// Stores the options again right after reading them. The bytes have to be the same except in two
// integer fields, which are written with fixed values whatever was read: 133 comes back as 0 and
// 140 as 2.
TEST(Options, AreWrittenAsTheyWereReadButForTwoFields) {
    AllOptions options;
    ASSERT_TRUE(readsWhole(options, optionsOfVersion(23)));
    std::string expected = optionsOfVersion(23).text;
    // The field is found by its value and not by its offset, so the first place with the four
    // bytes of 133 or 140 has to be the field itself. Four bytes replace four, so what follows
    // stays where it was.
    for (auto [stored, written] : {std::pair{133, 0}, {140, 2}})
        expected.replace(expected.find(Bytes(stored).text), 4, Bytes(written).text);
    EXPECT_EQ(storedForm(options), expected);

    // Takes off one byte at a time, so each shorter length is tried, the empty record last: the
    // loop condition sees one byte, the body removes it and reads nothing. A missing final byte
    // has to be refused just like a missing beginning.
    for (Bytes cut = optionsOfVersion(23); !cut.text.empty();) {
        cut.text.pop_back();
        EXPECT_TRUE(refuses(options, cut)) << cut.text.size();
    }
}

TEST(Options, ChannelsAndFileNamesAreBounded) {
    AllOptions options;
    // Stores a count of 4 and the channels 8, 133, 126 and 132, then returns what reading made of
    // them. The record has to be used up to its end even though some channels are dropped.
    const auto channelsOf = [&](int number) {
        EXPECT_TRUE(readsWhole(options, optionsOfVersion(number, Bytes(4, 8, 133, 126, 132))));
        return options.render_channels;
    };
    // The channels 8 and 133 are dropped at all three versions, while 126 and 132 stay. The older
    // versions also put channels in front: 126, 125 and 123 at version 0, 126 and 125 at version
    // 20, none at 21. Duplicates aren't merged, so 126 appears twice.
    EXPECT_THAT(channelsOf(0), ElementsAre(126, 125, 123, 126, 132));
    EXPECT_THAT(channelsOf(20), ElementsAre(126, 125, 126, 132));
    EXPECT_THAT(channelsOf(21), ElementsAre(126, 132));
    // A count of 0x40000000 without any channels after it. Times four bytes this is 2^32, which
    // wraps to 0 in 32 bits, so a check on the size in bytes must not be done in 32-bit
    // arithmetic.
    EXPECT_TRUE(refuses(options, optionsOfVersion(23, Bytes(0x40000000))));

    // Channels set directly don't pass the filter for reading. A number without a name gives an
    // empty entry but keeps its comma, so the four channels become "Atmosphere", "", "SSS2" and
    // "". Channel 133 has a name here although reading drops it.
    options.render_channels = {100, 140, 133, -5};
    EXPECT_THAT(Document(options).parameters.at("/SettingsRenderChannels"),
                testing::EndsWith("=Atmosphere,,SSS2,"));
    // A long name is shortened to 2047 characters on its way through the record. The letter takes
    // two bytes in UTF-8, so the test would fail if the limit counted bytes. The read still has to
    // end exactly at the end of the record.
    options.img_file.assign(3000, L'ä');
    Bytes stored;
    stored.text = storedForm(options);
    ASSERT_TRUE(readsWhole(options, stored));
    EXPECT_EQ(options.img_file, std::wstring(2047, L'ä'));
}

TEST(Options, OlderParametersKeepTheirDefaults) {
    const KUtils::KeloParams defaults;
    OrlithParams params;
    // Version 5 adds detail_radius, version 4 gamma and version 3 subpixel_mapping. Going down,
    // each of them has to fall back to the default of KeloParams as soon as it is no longer
    // stored, instead of keeping 75, 145 or 144 from the round before.
    for (int number = 5; number >= 1; number--) {
        ASSERT_TRUE(readsWhole(params, paramsOfVersion(number)));
        EXPECT_EQ(params.irradianceMap.detail_radius,
                  number == 5 ? 75 : defaults.irradianceMap.detail_radius);
        EXPECT_EQ(params.colorMapping.gamma, number >= 4 ? 145 : defaults.colorMapping.gamma);
        // The field keeps the stored 144 as it is and isn't reduced to 0 or 1.
        EXPECT_EQ(params.colorMapping.subpixel_mapping,
                  number >= 3 ? 144 : defaults.colorMapping.subpixel_mapping);
        EXPECT_EQ(params.colorMapping.type, 141);
        EXPECT_STREQ(params.caustics.file, "123");
    }
    // After a refused read the file name has to be null, not a pointer to the text "123" of the
    // last good read.
    EXPECT_TRUE(refuses(params, paramsOfVersion(6)));
    EXPECT_EQ(params.caustics.file, nullptr);
}

TEST(Options, TheStampsBlockHasSixtyBytesWhateverWasStored) {
    // No byte of the word is zero, so copied bytes can be told from zeros filled in later.
    const Bytes head(1, 2, 3, ""), word(0x01010101);
    // Version 1 stores the block without a length, as 15 words of 4 bytes, which makes 60. Version
    // 2 puts the length in front: of 80 bytes the last 20 are read but dropped, and 4 bytes are
    // filled up with 14 zero words. The short block comes last, so that the ones left in the stamp
    // by the cases before it would be noticed.
    const std::pair<Bytes, Bytes> cases[] = {
        {Bytes(version(1), head, word.times(15)), word.times(15)},
        {Bytes(version(2), head, 80, word.times(20)), word.times(15)},
        {Bytes(version(2), head, 4, word), Bytes(word, Bytes(0).times(14))}};
    OrlithKFBStampInfo stamp;
    for (const auto& [stored, block] : cases) {
        ASSERT_TRUE(readsWhole(stamp, stored));
        // Whatever came in, version 2 with a length of 60 goes out.
        EXPECT_EQ(storedForm(stamp), Bytes(version(2), head, 60, block).text);
    }
}

} // namespace
