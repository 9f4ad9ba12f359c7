// The size of the image, the frames, and the files that they go to.

#include "plugins/common/installed.h"
#include "plugins/common/settings_table.h"
#include "sdk/files/paths.h"

#include <kelo/file_number.h>
#include <kelo/pixels.h>

#include <set>

namespace KUtils {

// Passes the scene's output settings to the render in two stages. For each sequence, setupSequence
// lets the base class fill the fields; setUp then hands on size, file names, flags and the frame
// list, and tells the image writer how to build names. A frame stamp is filled as well, and lent
// to the sequence if it has none, until renderEnd takes it back. For each frame, setupFrame
// applies the values for that time, then shifts the region by the film offset and sets the image
// size where the caller left it open.
struct SettingsOutput : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void describe(SettingsTable table) {
        using Output = SequenceDataOutputOptions;
        table.add("img_width", img_width, 640, "Output image width", "displayName=(Image width)"_hint);
        table.add("img_height", img_height, 480, "Output image height", "displayName=(Image height)"_hint);
        table.add("img_pixelAspect", img_pixelAspect, 1.0f, "Output image pixel aspect",
                  "displayName=(Pixel aspect)"_hint);
        table.add("img_file", img_file, "", "Output image file", "displayName=(File name)"_hint);
        table.add("img_dir", img_dir, "", "Output image dir", "displayName=(Dir name)"_hint);
        table.add(
            "img_file_needFrameNumber", img_file_needFrameNumber, false,
            "If true, the frame number is added to the image file name, or takes the place of each # in it");
        table.add("img_separateAlpha", img_separateAlpha, false,
                  "If true, the alpha channel will be written to a separate file");
        table.add("img_noAlpha", img_noAlpha, false,
                  "If true, the alpha channel will not be written the final image");
        table.add("img_dontSaveRgbChannel", img_dontSaveRgbChannel, false,
                  "If true, the RGB channel will not be saved to disk");
        table.add("img_rawFile", &Output::rawFile, false,
                  "If true, Kelo will render to a tiled file format (.klimg or .exr). This is automatically "
                  "turned on for file formats that only support tiled writing (like .klimg)");
        table.add("img_rawFileKFB", &Output::rawFileKFB, 1,
                  "If writing to a tiled file format, specifies whether a memory KFB window should be "
                  "displayed (0 - no memory KFB, 1 - full memory KFB, 2 - preview)");
        table.add("anim_start", &SequenceFields::animStart, 0.0, "Start of animation range in time units",
                  "displayName=(Start animation)"_hint);
        table.add("anim_end", &SequenceFields::animEnd, 1.0, "End of animation range in time units",
                  "displayName=(End animation)"_hint);
        // The number of digits, which setUp passes to the writer: with 4, frame 7 becomes 0007.
        table.add("anim_frame_padding", &Output::framePadding, IntDefault(4, 32),
                  "Animation Frame Name Padding", "displayName=(Frame Padding)"_hint);
        table.add("anim_renumber_on", anim_renumber_on, false, "If true, frame renumbering is used");
        table.add("anim_renumber_start", &Output::renumberStart, 0.0f, "Start number for renumber frames",
                  "displayName=(Renumber start number)"_hint);
        table.add("anim_renumber_step", &Output::renumberStep, 1.0f, "Renumber frames step",
                  "displayName=(Renumber frames step)"_hint);
        table.add("anim_ren_frame_start", &Output::renumberFirstFrame, 0.0f, "First frame of animation range",
                  "displayName=(First frame of animation range)"_hint);
        // Links time to frame numbers: with 100 here and 25 frames per unit of time, the frame one
        // unit after the start is 125.
        table.add("frame_start", &Output::frameStart, 0,
                  "The frame number at the start of the animation range", "displayName=(Frame start)"_hint);
        table.add("frames_per_second", &Output::framesPerSecond, 1.0f, "Number of frames per unit time",
                  "displayName=(Frames per unit time)"_hint);
        // Has no field, because its entries are of mixed kinds; readFrames gets them from
        // paramList.
        table.addList("frames", paramtype_list,
                      "List of frames to be rendered. May contain intervals in the form of lists with start "
                      "and end frame");
        // The region and bitmap values use addIfGiven, since a frame can come with its own from
        // the caller and these should replace them only if the scene states them.
        table.addIfGiven("rgn_left", &FrameFields::rgn_left, 0.0f, "Image output region left coord",
                         "displayName=(Image output region left coord)"_hint);
        table.addIfGiven("rgn_width", &FrameFields::rgn_width, 640.0f, "Image output region width",
                         "displayName=(Image output region width)"_hint);
        table.addIfGiven("rgn_top", &FrameFields::rgn_top, 0.0f, "Image output region top coord",
                         "displayName=(Image output region top coord)"_hint);
        table.addIfGiven("rgn_height", &FrameFields::rgn_height, 480.0f, "Image output region height",
                         "displayName=(Image output region height)"_hint);
        table.addIfGiven("bmp_width", &FrameFields::bmp_width, 640, "Output bitmap width",
                         "displayName=(Bitmap width)"_hint);
        table.addIfGiven("bmp_height", &FrameFields::bmp_height, 480, "Output bitmap height",
                         "displayName=(Bitmap height)"_hint);
        table.addIfGiven("r_left", &FrameFields::r_left, 0, "Bitmap output region left coord",
                         "displayName=(Bitmap output region left coord)"_hint);
        table.addIfGiven("r_width", &FrameFields::r_width, 640, "Bitmap output region width",
                         "displayName=(Bitmap output region width)"_hint);
        table.addIfGiven("r_top", &FrameFields::r_top, 0, "Bitmap output region top coord",
                         "displayName=(Bitmap output region top coord)"_hint);
        table.addIfGiven("r_height", &FrameFields::r_height, 480, "Bitmap output region height",
                         "displayName=(Bitmap output region height)"_hint);
        table.add("frame_stamp_enabled", frame_stamp_enabled, false, "true to enable the KFB frame stamp");
        table.add("frame_stamp_text", frame_stamp_text, "", "Frame stamp text");
        table.add("relements_separateFolders", relements_separateFolders, false,
                  "true to save render elements in separate folders");
        table.add("relements_separate_rgba", relements_separate_rgba, false,
                  "true to save the main RGBA elment in a separate folder too, if relements_separateFolders "
                  "is specified");
        table.add("relements_divider", relements_divider, ".", "Render elements name separator");
        table.add("film_offset_x", film_offset_x, 0.0f, "Horizontal film offset in pixels");
        table.add("film_offset_y", film_offset_y, 0.0f, "Vertical film offset in pixels");
    }

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        // Without the interface there is nowhere to put the options. That is reported, and the
        // frame stamp below is still set up.
        if (auto* output = queryInterface<SequenceDataOutputOptions>(sequence))
            setUp(*sequence, *output);
        else
            report(*this, *sequence, "Cannot get EXT_SDATA_OUTPUT_OPTIONS interface.");

        auto* stamp = queryInterface<SequenceDataFrameStamp>(sequence);
        // A stamp that the sequence already has is used as it is. Otherwise ownStamp is added, and
        // the assignment inside the call makes the pointer valid for the lines below.
        if (!stamp) installedStamp.add(*sequence, *(stamp = &ownStamp));
        // Cuts the text to 2048 bytes, not characters, so a longer one loses its end.
        stamp->text = std::string(frame_stamp_text.orEmpty()).substr(0, 2048).c_str();
        stamp->enabled = frame_stamp_enabled;
    }
    // ownStamp is a member of this plug-in, so the sequence must not go on using it after the
    // render.
    void renderEnd(KeloRenderer*) override { installedStamp.remove(); }

    bool heedsKeys(KeloParameterType) const override { return true; } // in setupFrame
    void setupFrame(KeloFrameData* frame) override {
        // Noted before setupFrameAt, which may fill both from the scene's bmp_width and
        // bmp_height. Zero here means that the caller gave no bitmap size.
        const bool noBitmapWidth = frame->bmp_width == 0, noBitmapHeight = frame->bmp_height == 0;
        setupFrameAt(*frame, frame->t);
        frame->devAspect = img_pixelAspect;
        // Added after setupFrameAt, so that the offset comes on top of a region from the scene: a
        // rgn_left of 100 and an offset of 2.5 make 102.5.
        frame->rgn_left += film_offset_x;
        frame->rgn_top += film_offset_y;
        if (auto* film = queryInterface<FrameDataFilmOffset>(frame)) {
            film->x = film_offset_x;
            film->y = film_offset_y;
        }
        // The scene decides the width only if the caller gave no bitmap width and img_width is
        // really set; the default of 640 alone does not change the frame. The height is decided on
        // its own in the same way.
        if (noBitmapWidth && paramList.isSet("img_width")) frame->imgWidth = img_width;
        if (noBitmapHeight && paramList.isSet("img_height")) frame->imgHeight = img_height;
    }

    int img_width, img_height;
    float img_pixelAspect;
    CharString img_file, img_dir;
    int img_file_needFrameNumber, img_separateAlpha, img_noAlpha, img_dontSaveRgbChannel;
    int anim_renumber_on;
    int frame_stamp_enabled;
    CharString frame_stamp_text;
    int relements_separateFolders, relements_separate_rgba;
    CharString relements_divider;
    float film_offset_x, film_offset_y;

private:
    void setUp(const KeloSequenceData& sequence, SequenceDataOutputOptions& output) {
        output.imgWidth = img_width;
        output.imgHeight = img_height;
        // Only warns, as the values have already been passed on. One bad side is enough: 640 x 0
        // brings the message.
        if (sequence.progress && (img_width <= 0 || img_height <= 0))
            sequence.progress->WarningMsg(
                "The image cannot be %i x %i pixels: img_width is 640 and img_height 480 "
                "unless they are above 0\n",
                img_width, img_height);
        output.pixelAspect = img_pixelAspect;
        // Expanded on the way out, so img_file and img_dir themselves keep the variables as the
        // scene wrote them.
        output.setFileName(expandEnvironmentVariables(std::string(img_file.orEmpty())).c_str());
        output.setDirName(expandEnvironmentVariables(std::string(img_dir.orEmpty())).c_str());
        output.renumberOn = anim_renumber_on != 0;

        // Changes the bits of one flag and leaves the others alone. With flags at 5 and a flag of
        // 4, off gives 1 and on leaves 5.
        auto setFlag = [&](int flag, bool on) {
            output.flags = on ? output.flags | flag : output.flags & ~flag;
        };
        setFlag(writerFrameNumber, img_file_needFrameNumber);
        // The flag says the opposite of the parameter, hence the negation: by default
        // img_separateAlpha is false and the flag is set.
        setFlag(writerNoSeparateAlpha, !img_separateAlpha);
        setFlag(writerNoRGB, img_dontSaveRgbChannel);
        if (img_noAlpha) setFlag(writerNoAlpha, true); // another plug-in may have set it, too

        // An empty result, from a scene without "frames" or with too many of them, leaves the list
        // that output already has.
        if (const std::vector<int> frames = readFrames(sequence); !frames.empty())
            output.setFrames(frames.data(), int(frames.size()));
        // Must follow setFrames, because the check goes through the frames in output. Frames with
        // the same number would get the same file name.
        if (output.renumberOn && !hasNumberForEachFrame(output)) {
            output.renumberOn = false;
            if (sequence.progress)
                sequence.progress->WarningMsg(
                    "An anim_renumber_step of %g gives several frames the same number: their files keep "
                    "the frames' own numbers\n",
                    output.renumberStep);
        }

        PluginBase* writer = output.imageWriter ? output.imageWriter->getPlugin() : nullptr;
        if (auto* names = queryInterface<FileNameFormatInterface>(writer)) {
            names->setFrameDigits(output.framePadding);
            // Only the first character counts, so "_x" gives an underscore. An empty divider falls
            // back to the dot.
            names->setSeparator(relements_divider.empty() ? '.' : *relements_divider.c_str());
            names->setChannelFolders(relements_separateFolders);
            names->setSuffixMainChannel(relements_separate_rgba);
        }
    }

    static bool hasNumberForEachFrame(const SequenceDataOutputOptions& output) {
        // A set, so that a frame listed twice is not taken for a clash. Without a frame list the
        // range is empty, both sizes are 0 and the answer is true.
        const std::set<int> frames(output.frames, output.frames + (output.frames ? output.numFrames : 0));
        std::set<int> numbers;
        for (const int frame : frames) numbers.insert(getFileNumber(output, frame));
        // If frames 1, 2 and 3 got the numbers 0, 0 and 1, there would be two numbers for three
        // frames, and the answer is false.
        return numbers.size() == frames.size();
    }

    // "frames" holds numbers, and intervals as lists of their first and last frame.
    std::vector<int> readFrames(const KeloSequenceData& sequence) {
        // This is 1,048,576. A limit is needed because an entry as short as [0, 2000000000] would
        // otherwise ask for two billion numbers in memory.
        constexpr size_t most = 1 << 20;
        std::vector<int> frames;
        bool allFit = true;
        KeloPluginParameter* given = paramList.getParam("frames");
        // A missing parameter counts as no entries, and a negative count is taken by its size.
        for (int i = 0, count = given ? std::abs(given->getCount(0)) : 0; i < count; i++) {
            if (given->getType(i, 0) != paramtype_list) {
                frames.push_back(given->getInt(i, 0));
                // Turns false for text and for fractions: 2.5 read as an int no longer equals 2.5.
                // The number stays in the list all the same; only the warning follows.
                allFit &=
                    given->getType(i, 0) != paramtype_string && given->getFloat(i, 0) == float(frames.back());
                continue;
            }
            const ListHandle interval = given->openList(i);
            // Kept to see later whether the interval added anything. [5, 3] adds nothing, nor does
            // a list without exactly two entries, and both lead to the warning.
            const size_t before = frames.size();
            if (given->getCount(0) == 2) {
                const int64_t first = given->getInt(0, 0), last = given->getInt(1, 0);
                // Counts in 64 bits, so that f++ cannot overflow when last is the greatest int.
                // The <= lets the list grow one past the limit, which is how the check below
                // notices it.
                for (int64_t f = first; f <= last && frames.size() <= most; f++) frames.push_back(int(f));
            }
            // Closed before the checks, so that the return for too many frames does not leave the
            // list open.
            given->closeList(interval);
            allFit &= frames.size() > before;
            if (frames.size() > most) {
                report(*this, sequence, "Too many frames.");
                return std::vector<int>();
            }
        }
        if (!allFit && sequence.progress)
            sequence.progress->WarningMsg(
                "\"frames\" takes whole numbers and intervals as [FIRST, LAST]: some of it does not fit\n");
        return frames;
    }

    // Gives the interface a body that this plug-in can own; getPlugin returns null, so it names no
    // plug-in behind it.
    struct FrameStamp : SequenceDataFrameStamp {
        PluginBase* getPlugin() override { return nullptr; }
    } ownStamp;
    InstalledInterface installedStamp; // holds ownStamp, if the render had no stamp
};

KeloPluginDesc& settingsOutput() {
    static SettingsType<SettingsOutput> type("SettingsOutput", 2005052502);
    return type;
}

} // namespace KUtils
