/*
 * Builds small JSON scenes of settings plug-ins, starts a render and checks what the plug-ins
 * leave in the sequence data, the frame data, the image writer's formats and the progress text. A
 * test joins instance() strings, hands them to a SettingsRender and calls begin(), which runs
 * beginSequence and then beginFrame. Whatever a test changes beforehand, on the sequence or
 * through setupFrame, has to be in place before that call. Results are read from the returned
 * frame, from the sequence, or through get() and getFormat(). Tests about what outlasts a sequence
 * call endSequence and, for a second run, begin() again on the same renderer.
 */
#include "plugins/common/tests/scene_render.h"

#include <kelo/environment.h>

#include <cstdlib>
#include <cstring>

using namespace KUtils;
using testing::ElementsAre;
using testing::FloatEq;
using testing::HasSubstr;

namespace {

// The type comes without its "Settings" prefix and the parameters without their braces:
// instance("TGA") gives {"type": "SettingsTGA", "params": {}}. Several instances must be joined
// with commas by the caller.
std::string instance(const std::string& type, const std::string& params = "") {
    return R"({"type": "Settings)" + type + R"(", "params": {)" + params + "}}";
}

// Instances of the settings, and a frame that they have set up.
struct SettingsRender : SceneRender {
    explicit SettingsRender(const std::string& instances) : SceneRender({"Settings"}, instances) {}
    // Each call replaces the frame, so a reference returned by an earlier call is dead after the
    // next one. The checks are EXPECT and not ASSERT because ASSERT needs a function that returns
    // void.
    KeloFrameData& begin() {
        EXPECT_TRUE(renderer.beginSequence(&sequence));
        frame = std::make_unique<KeloFrameData>();
        EXPECT_TRUE(renderer.beginFrame(frame.get()));
        return *frame;
    }
    // Dereferences without a check, so it suits only extensions that the sequence is sure to have.
    // Where null is a possible answer, as with the frame stamp, the tests call queryInterface
    // themselves.
    template<class Part> Part& get() { return *queryInterface<Part>(&sequence); }
    // The formats belong to the image writer's plug-in, which is reached through the output
    // options. Both must exist, so this is for use after begin().
    template<class Format> Format& getFormat() {
        return *queryInterface<Format>(get<SequenceDataOutputOptions>().imageWriter->getPlugin());
    }
};

TEST(Settings, LibraryShowsAllThirty) {
    SettingsRender render("");
    struct : EnumPluginDescCallback {
        int process(PluginDesc* desc) override {
            // Descriptors without the plug-in interface are left out of the count.
            if (desc->supportsInterface(KeloPluginInterface::ID)) names.push_back(desc->getName());
            return 1;
        }
        std::vector<std::string> names;
    } all;
    PluginLibDesc* library =
        render.plugins->loadLibrary(KELO_STAGE "/keloplugins/kelo_Settings.so", nullptr, nullptr);
    // If the library does not load, the list stays empty and the count below fails, instead of the
    // test crashing on a null pointer.
    if (library) library->enumPluginDescs(&all);
    EXPECT_EQ(all.names.size(), 30u);
}

// Plug-ins to which the scene gives nothing leave a render as it is without them.
TEST(Settings, DefaultsAreThoseOfTheRender) {
    std::string all;
    for (const char* type :
         {"Camera",  "CameraDof",   "Caustics",      "ColorMapping", "DefaultDisplacement", "GI",
          "Options", "LightCache",  "IrradianceMap", "MotionBlur",   "ImageSampler",        "PhotonMap",
          "DMCGI",   "DMCSampler",  "Raycaster",     "LightTree",    "RegionsGenerator",    "RenderChannels",
          "KFB",     "LightLinker", "UnitsInfo"})
        all += (all.empty() ? "" : ", ") + instance(type);
    SettingsRender render(all);
    // A byte copy of the sequence's KeloParams part, taken before begin(), so that a write by any
    // of the plug-ins listed shows up as a difference.
    std::vector<char> before(sizeof(KeloParams));
    const KeloParams& params = render.sequence;
    std::memcpy(before.data(), static_cast<const void*>(&params), sizeof params);
    render.begin();
    // Goes in steps of four bytes so that a failure gives the offset of the changed field. The
    // comparison is of raw bytes, so a pointer replaced by another to equal text would fail as
    // well.
    for (size_t i = 0; i < sizeof params; i += 4)
        EXPECT_EQ(std::memcmp(reinterpret_cast<const char*>(&params) + i, &before[i], 4), 0)
            << "at byte " << i;
}

TEST(Settings, ValuesReachTheRender) {
    // The parameters of one plug-in can end in different places: those of Options go to the
    // sequence's options and to the GI texture filtering extension, those of ColorMapping to the
    // frame and its exposure extension.
    SettingsRender render(
        instance("GI", R"("on": true, "secondary_engine": 3, "ao_radius": 2.5)") + "," +
        instance("LightCache", R"("file": "a.kllmap", "retrace_enabled": true, "retrace_threshold": 0.25)") +
        "," +
        instance("Options",
                 R"("gi_dontRenderImage": true, "gi_texFilteringMultiplier": 3, "mtl_doMaps": false)") +
        "," +
        instance("MotionBlur", R"("subdivs": 9, "shutter_efficiency": 0.5, "camera_motion_blur": false)") +
        "," + instance("UnitsInfo", R"("meters_scale": 0.0254, "scene_upDir": [0, 1, 0])") + "," +
        instance("ColorMapping", R"("gamma": 2.2, "dark_mult": 3, "exposure": [1, 2, 3])") + "," +
        instance("CameraDof", R"("on": true, "focal_dist": 7)") + "," +
        instance("Camera", R"("type": 5, "dist": 3, "fov": -1)") + "," +
        instance("KFB", R"("glare_image_path": "star.png", "bloom_mode": 2)"));
    const KeloFrameData& frame = render.begin();
    const KeloSequenceData& s = render.sequence;
    // JSON booleans arrive as the integers 1 and 0.
    EXPECT_EQ(s.gi.on, 1);
    EXPECT_EQ(s.gi.secondary_engine, 3);
    EXPECT_EQ(s.gi.ao_radius, 2.5f);
    EXPECT_STREQ(s.lightCache.file, "a.kllmap");
    // A file name that the scene does not give stays a null pointer and does not become an empty
    // string.
    EXPECT_EQ(s.lightCache.auto_save_file, nullptr);
    EXPECT_EQ(s.options.gi_dontRenderImage, 1);
    EXPECT_EQ(s.options.mtl_doMaps, 0);
    EXPECT_EQ(s.motionBlur.subdivs2, 9);
    EXPECT_EQ(s.camera.type, 5);
    EXPECT_EQ(render.get<SequenceDataGITexFiltering>().gi_texFilteringMultiplier, 3);
    EXPECT_EQ(render.get<SequenceDataShutterEfficiency>().value, 0.5f);
    EXPECT_EQ(render.get<SequenceDataCameraMotionBlur>().camera_motion_blur, 0);
    EXPECT_EQ(render.get<SequenceDataUnitsInfo>().meters_scale, 0.0254f);
    EXPECT_EQ(render.get<SequenceDataUnitsInfo>().upDir, Vector(0, 1, 0));
    EXPECT_EQ(frame.dark_mult, 3);
    EXPECT_EQ(queryInterface<FrameDataExposure>(render.frame.get())->exposure, Color(1, 2, 3));
    EXPECT_EQ(frame.focal_dist, 7);
    EXPECT_EQ(frame.dist, 3);
    EXPECT_EQ(frame.fov, 0.7853982f); // a negative one changes nothing
}

TEST(Settings, KeysThatChangeNothingAreToldOnce) {
    const std::string keys = R"({"keys": [[0, 1], [10, 3]]})",
                      red = R"({"keys": [[0, [1,0,0]], [10, [0,0,0]]]})";
    const struct {
        const char* type;
        std::string params;
        // True where no warning is expected. Gamma going from 1 to 3 is warned about, while a
        // single key is not, as it holds one value throughout. The same red keys are warned about
        // on bg_color but not on bg_tex.
        bool change;
    } cases[] = {{"ColorMapping", "\"gamma\": " + keys, false},
                 {"ColorMapping", R"("gamma": {"keys": [[0, 2.2]]})", true},
                 {"Environment", "\"bg_color\": " + red, false},
                 {"Environment", "\"bg_tex\": " + red, true},
                 {"Output", "\"film_offset_x\": " + keys, true}};
    for (const auto& c : cases) {
        SettingsRender render(instance(c.type, c.params));
        render.begin();
        // The second sequence on the same renderer is what could bring the warning up again.
        render.renderer.endSequence();
        render.begin();
        const std::string& told = render.progress.text;
        const size_t warning = told.find("change nothing");
        // The first and the last occurrence being at the same place means that the text holds the
        // warning at most once. Without a warning both searches give npos, so the second check
        // holds there too.
        EXPECT_EQ(warning == std::string::npos, c.change) << c.params;
        EXPECT_EQ(warning, told.rfind("change nothing")) << c.params;
    }
}

TEST(Settings, ProgressiveEngineKeepsTheImage) {
    SettingsRender render(instance("Options"));
    // Set before begin(), as a progressive engine would have it. Options is given no value for
    // this field and must not put its own default over the 2.
    render.sequence.options.gi_dontRenderImage = 2;
    render.begin();
    EXPECT_EQ(render.sequence.options.gi_dontRenderImage, 2);
}

TEST(Settings, ImageSamplerTakesTheSwitchesOfItsType) {
    // All the switches are given to each type, so a result shows which of them that type listens
    // to.
    const std::string switches = R"("fixed_per_pixel_filtering": false, "dmc_per_pixel_filtering": true,
        "dmc_show_samples": true, "subdivision_show_samples": true, "type": )";
    // Indexed by type. Type 0 follows the fixed switch, where false gives 1; type 1 follows the
    // DMC switch, where true gives 2; type 2 has no filtering switch here and gets 1. Samples are
    // shown for type 1 by the DMC switch and for type 2 by the subdivision switch, while type 0
    // has none and stays at 0.
    const int filtering[] = {1, 2, 1}, shown[] = {0, 1, 1};
    for (int type = 0; type < 3; type++) {
        SettingsRender render(instance("ImageSampler", switches + std::to_string(type)));
        render.begin();
        EXPECT_EQ(render.sequence.imageSampler.filtering_mode, filtering[type]) << type;
        EXPECT_EQ(render.sequence.imageSampler.subdivision_show_samples, shown[type]) << type;
    }
}

TEST(Settings, FrameNumberBecomesTime) {
    // In the first case 15 frames have passed since frame_start; at 2 a second they make 7 whole
    // units, and anim_start brings the time to 107. A frame lasts 0.5 there, so a duration of 0.5
    // frames is 0.25, and a centre at 0.25 frames puts the start at the frame's time and the end
    // at 107.25. In the third case frame 3 gives 1 and the default duration of one frame ends at
    // 1.5.
    struct Case {
        const char *output, *blur;
        int number;
        double time, start, end;
    } cases[] = {
        {R"("frame_start": 10, "frames_per_second": 2, "anim_start": 100)",
         R"("duration": 0.5, "interval_center": 0.25)", 25, 107, 107, 107.25},
        {"", "", 7, 7, 7, 8},
        {R"("frames_per_second": 2)", "", 3, 1, 1, 1.5},
        {R"("frames_per_second": 0)", "", 3, 0, 0, 0}, // nothing to count by
    };
    for (const Case& c : cases) {
        SettingsRender render(instance("CurrentFrame", R"("current_frame": )" + std::to_string(c.number)) +
                              "," + instance("MotionBlur", c.blur) + "," + instance("Output", c.output));
        const KeloFrameData& frame = render.begin();
        // The times can be compared exactly because all the expected values are binary fractions.
        EXPECT_THAT((std::vector{frame.t, frame.frameStart, frame.frameEnd}),
                    ElementsAre(c.time, c.start, c.end))
            << c.output;
    }
}

TEST(Settings, OutputNamesFilesAndFrames) {
    // An interval includes both of its ends, so 5 to 7 gives three frames. One that runs
    // backwards, or has other than two numbers, is dropped with a warning while its neighbours
    // stay. The number 2.5 is cut to 2 and a text becomes 0, both with a warning. An interval from
    // 0 to the largest int, like an empty list, leaves the frame list null and is no cause for a
    // warning.
    struct Case {
        std::string frames;
        std::vector<int> expected;
        bool allFit = true;
    } cases[] = {
        {R"([1, {"ints": [5, 7]}, 10])", {1, 5, 6, 7, 10}},
        {R"([1, {"ints": [5, 3]}, 10])", {1, 10}, false},
        {R"([{"ints": [1]}, {"ints": [1, 2, 3]}, 4])", {4}, false}, // no intervals
        {R"([2, 2.5])", {2, 2}, false},
        {R"(["3-5"])", {0}, false},
        {R"([{"ints": [0, 2147483647]}])", {}}, // the render's own
        {"[]", {}},
    };
    // Has to be set before the renders begin, since img_dir names the variable. The 1 replaces a
    // value that the environment may already have.
    setenv("KELO_TEST_FOLDER", "/a/folder/with/a/long/name", 1);
    for (const Case& c : cases) {
        SettingsRender render(instance(
            "Output", R"("img_dir": "${KELO_TEST_FOLDER}/r", "frames": {"list": )" + c.frames + "}"));
        render.begin();
        const auto& output = render.get<SequenceDataOutputOptions>();
        EXPECT_STREQ(output.dirName, "/a/folder/with/a/long/name/r");
        // The frame list may be null, and then numFrames is not looked at and the vector comes out
        // empty.
        EXPECT_EQ(std::vector(output.frames, output.frames + (output.frames ? output.numFrames : 0)),
                  c.expected)
            << c.frames;
        EXPECT_EQ(render.progress.text.find("\"frames\" takes whole numbers") == std::string::npos, c.allFit)
            << c.frames;
    }
}

TEST(Settings, FramesAreRenumberedWhereEachGetsItsOwnNumber) {
    // Frames 0, 4 and 8 times 0.25 give 0, 1 and 2, all different. Frames 0 to 3 times 0.75 give
    // 0, 0.75, 1.5 and 2.25, of which two share a whole number whether cut or rounded. A step of 0
    // gives every frame the same number. Frame 3 listed twice is one frame, so its sharing a
    // number with itself does no harm.
    const struct {
        const char *frames, *step;
        int renumbered;
    } cases[] = {{"[0, 4, 8]", "0.25", 1}, {"[[0, 3]]", "0.75", 0}, {"[0, 1]", "0", 0}, {"[3, 3]", "1", 1}};
    for (const auto& c : cases) {
        SettingsRender render(instance("Output", std::string(R"("anim_renumber_on": true, "frames": )") +
                                                     c.frames + R"(, "anim_renumber_step": )" + c.step));
        render.begin();
        EXPECT_EQ(render.get<SequenceDataOutputOptions>().renumberOn, c.renumbered) << c.frames;
        // The warning is expected exactly where renumbering is refused.
        EXPECT_EQ(render.progress.text.find("the same number") == std::string::npos, c.renumbered)
            << c.frames;
    }
}

TEST(Settings, OutputShapesTheImage) {
    SettingsRender render(instance("Output", R"("img_width": 320, "rgn_width": 100, "film_offset_x": 5,
        "bmp_height": 33, "r_height": 20, "img_noAlpha": true, "img_file_needFrameNumber": true,
        "frame_stamp_enabled": true, "frame_stamp_text": ")" +
                                                 std::string(3000, 'x') + R"(")"));
    // Clears the image size in the frame, so the sizes checked below have to come from the
    // parameters.
    render.setupFrame = [](KeloFrameData& f) { f.imgWidth = f.imgHeight = 0; };
    const KeloFrameData& frame = render.begin();
    // The region's left edge comes from film_offset_x.
    EXPECT_EQ(frame.rgn_left, 5);
    EXPECT_EQ(frame.rgn_width, 100);
    EXPECT_EQ(frame.bmp_height, 33);
    EXPECT_EQ(frame.r_height, 20);
    // The comparison is exact, so a further flag would fail it. The first two answer the
    // parameters above; the third is set although no parameter here asks for it.
    EXPECT_EQ(render.get<SequenceDataOutputOptions>().flags,
              writerNoAlpha | writerFrameNumber | writerNoSeparateAlpha);
    auto* stamp = queryInterface<SequenceDataFrameStamp>(&render.sequence);
    ASSERT_TRUE(stamp);
    // The 3000 characters given are cut to 2048.
    EXPECT_EQ(stamp->text.length(), 2048);
    render.renderer.endSequence();
    // The stamp lasts only as long as the sequence, so the pointer taken above must not be used
    // from here on.
    EXPECT_EQ(queryInterface<SequenceDataFrameStamp>(&render.sequence), nullptr);
}

TEST(Settings, FormatsReachTheImageWriter) {
    SettingsRender render(
        instance("PNG", R"("compression": 3, "bits_per_channel": 16)") + "," +
        instance("JPEG", R"("quality": 50)") + "," + instance("TIFF", R"("interleaved": true)") + "," +
        instance("SGI", R"("bits_per_channel": 16)") + "," + instance("TGA") + "," +
        instance("EXR", R"("compression": 5, "extra_attributes": "owner=me", "auto_data_window": true,
                                             "write_integer_ids": true)") +
        "," + instance("Output"));
    // The camera's position and the scene offset are set apart so that the EXR camera below shows
    // whether they were added together.
    render.setupFrame = [](KeloFrameData& f) {
        f.camToWorld.offs = {1, 2, 3};
        f.sceneOffset[0] = 100;
    };
    render.begin();
    EXPECT_EQ(render.getFormat<PngSettingsInterface>().getCompression(), 3);
    EXPECT_EQ(render.getFormat<PngSettingsInterface>().getBits(), 16);
    EXPECT_EQ(render.getFormat<JpegSettingsInterface>().getQuality(), 50);
    EXPECT_EQ(render.getFormat<TiffSettingsInterface>().getInterleaved(), 1);
    EXPECT_EQ(render.getFormat<SgiSettingsInterface>().getBits(), 16);
    auto& exr = render.getFormat<ExrSettingsInterface>();
    EXPECT_EQ(exr.getCompression(), 5);
    EXPECT_TRUE(exr.getAttributes() == "owner=me");
    // The attributes go to two places, the format interface above and the sequence's own EXR
    // settings.
    EXPECT_STREQ(render.sequence.exr.extraAttributes, "owner=me");
    EXPECT_EQ(render.sequence.exr.half, 1);
    EXPECT_EQ(render.sequence.flags & cropFilesToAlpha, cropFilesToAlpha);
    EXPECT_EQ(render.get<SequenceDataOutputOptions>().flags & writerIntegerIDs, writerIntegerIDs);
    const CameraRecord& camera = exr.getCamera().camera;
    // The transform is four rows of four. The last row is the position: 1 from the camera plus 100
    // from the scene offset gives 101, followed by 2 and 3.
    EXPECT_THAT(camera.transform, ElementsAre(1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0, 101, 2, 3, 1));
    EXPECT_EQ(camera.fov, 45);
    EXPECT_EQ(render.progress.text, "");

    // Ending the sequence must leave the formats as they were set; only the start of the next one
    // may reset them.
    render.renderer.endSequence();
    EXPECT_TRUE(exr.getCamera().valid && exr.getAttributes() == "owner=me") << "the image may be saved now";
    EXPECT_EQ(exr.getBits(), 16);
    // With no plug-ins left in the scene, the second begin() has to bring each format back to its
    // defaults, or one render's settings would leak into the next. EXR bits go from 16, which the
    // plug-in set, to 32.
    render.scene.clear();
    render.begin();
    auto& next = render.getFormat<ExrSettingsInterface>();
    EXPECT_TRUE(!next.getCamera().valid && next.getAttributes().empty());
    EXPECT_EQ(next.getBits(), 32);
    EXPECT_EQ(next.getCompression(), 0);
    EXPECT_EQ(render.getFormat<PngSettingsInterface>().getBits(), 8);
    EXPECT_EQ(render.getFormat<JpegSettingsInterface>().getQuality(), 85);
    EXPECT_EQ(render.getFormat<TiffSettingsInterface>().getInterleaved(), 0);
    EXPECT_EQ(render.getFormat<SgiSettingsInterface>().getBits(), 8);
}

TEST(Settings, MissingExtensionsAreReported) {
    SettingsRender render(instance("UnitsInfo") + "," + instance("Output") + "," + instance("PNG"));
    for (InterfaceID id : {SequenceDataUnitsInfo::ID, SequenceDataOutputOptions::ID})
        render.sequence.removeInterface(render.sequence.newInterface(id));
    render.renderer.beginSequence(&render.sequence);
    // Two missing extensions make three messages, since Output and PNG both need the output
    // options. Each message starts with the name of the plug-in that reports it.
    EXPECT_THAT(render.progress.text,
                HasSubstr("[SettingsUnitsInfo] Cannot get EXT_SDATA_UNITSINFO interface.\n"));
    EXPECT_THAT(render.progress.text,
                HasSubstr("[SettingsOutput] Cannot get EXT_SDATA_OUTPUT_OPTIONS interface.\n"));
    EXPECT_THAT(render.progress.text,
                HasSubstr("[SettingsPNG] Cannot get EXT_SDATA_OUTPUT_OPTIONS interface.\n"));
}

} // namespace
