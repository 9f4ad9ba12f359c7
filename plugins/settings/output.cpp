// The size of the image, the frames, and the files that they go to.

#include "plugins/common/installed.h"
#include "plugins/common/settings_table.h"
#include "sdk/files/paths.h"

#include <kelo/pixels.h>

namespace KUtils {

struct SettingsOutput : SettingsPlugin {
    using SettingsPlugin::SettingsPlugin;

    void setupSequence(KeloSequenceData* sequence) override {
        SettingsPlugin::setupSequence(sequence);
        if (auto* output = queryInterface<SequenceDataOutputOptions>(sequence))
            setUp(*sequence, *output);
        else
            report(*this, *sequence, "Cannot get EXT_SDATA_OUTPUT_OPTIONS interface.");

        auto* stamp = queryInterface<SequenceDataFrameStamp>(sequence);
        if (!stamp) installedStamp.add(*sequence, *(stamp = &ownStamp));
        stamp->text = std::string(frame_stamp_text.orEmpty()).substr(0, 2048).c_str();
        stamp->enabled = frame_stamp_enabled;
    }
    void renderEnd(KeloRenderer*) override { installedStamp.remove(); }

    void setupFrame(KeloFrameData* frame) override {
        const bool noBitmapWidth = frame->bmp_width == 0, noBitmapHeight = frame->bmp_height == 0;
        setupFrameAt(*frame, frame->t);
        frame->devAspect = img_pixelAspect;
        frame->rgn_left += film_offset_x;
        frame->rgn_top += film_offset_y;
        if (auto* film = queryInterface<FrameDataFilmOffset>(frame)) {
            film->x = film_offset_x;
            film->y = film_offset_y;
        }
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
        output.pixelAspect = img_pixelAspect;
        output.setFileName(expandEnvironmentVariables(std::string(img_file.orEmpty())).c_str());
        output.setDirName(expandEnvironmentVariables(std::string(img_dir.orEmpty())).c_str());
        output.renumberOn = anim_renumber_on != 0;

        auto setFlag = [&](int flag, bool on) {
            output.flags = on ? output.flags | flag : output.flags & ~flag;
        };
        setFlag(writerFrameNumber, img_file_needFrameNumber);
        setFlag(writerNoSeparateAlpha, !img_separateAlpha);
        setFlag(writerNoRGB, img_dontSaveRgbChannel);
        if (img_noAlpha) setFlag(writerNoAlpha, true); // another plug-in may have set it, too

        if (const std::vector<int> frames = readFrames(sequence); !frames.empty())
            output.setFrames(frames.data(), int(frames.size()));

        PluginBase* writer = output.imageWriter ? output.imageWriter->getPlugin() : nullptr;
        if (auto* names = queryInterface<FileNameFormatInterface>(writer)) {
            names->setFrameDigits(output.framePadding);
            names->setSeparator(relements_divider.empty() ? '.' : *relements_divider.c_str());
            names->setChannelFolders(relements_separateFolders);
            names->setSuffixMainChannel(relements_separate_rgba);
        }
    }

    // Numbers, and intervals as lists of their first and last frame.
    std::vector<int> readFrames(const KeloSequenceData& sequence) {
        constexpr size_t most = 1 << 20;
        std::vector<int> frames;
        KeloPluginParameter* given = paramList.getParam("frames");
        for (int i = 0, count = given ? given->getCount(0) : 0; i < count; i++) {
            if (given->getType(i, 0) != paramtype_list) {
                frames.push_back(given->getInt(i, 0));
                continue;
            }
            const ListHandle interval = given->openList(i);
            if (given->getCount(0) == 2) {
                const int64_t first = given->getInt(0, 0), last = given->getInt(1, 0);
                for (int64_t f = first; f <= last && frames.size() <= most; f++) frames.push_back(int(f));
            }
            given->closeList(interval);
            if (frames.size() > most) {
                report(*this, sequence, "Too many frames.");
                return std::vector<int>();
            }
        }
        return frames;
    }

    struct FrameStamp : SequenceDataFrameStamp {
        PluginBase* getPlugin() override { return nullptr; }
    } ownStamp;
    InstalledInterface installedStamp; // where the render had no stamp
};

KeloPluginDesc& settingsOutput() {
    using Output = SequenceDataOutputOptions;
    // clang-format off
    static SettingsType<SettingsOutput> type("SettingsOutput", 2005052502, {
        {"img_width", 640, &SettingsOutput::img_width,
         "Output image width", "displayName=(Image width)"_hint},
        {"img_height", 480, &SettingsOutput::img_height,
         "Output image height", "displayName=(Image height)"_hint},
        {"img_pixelAspect", 1.0f, &SettingsOutput::img_pixelAspect,
         "Output image pixel aspect", "displayName=(Pixel aspect)"_hint},
        {"img_file", "", &SettingsOutput::img_file, "Output image file", "displayName=(File name)"_hint},
        {"img_dir", "", &SettingsOutput::img_dir, "Output image dir", "displayName=(Dir name)"_hint},
        {"img_file_needFrameNumber", false, &SettingsOutput::img_file_needFrameNumber,
         "If true, the frame number is added to the image file name"},
        {"img_separateAlpha", false, &SettingsOutput::img_separateAlpha,
         "If true, the alpha channel will be written to a separate file"},
        {"img_noAlpha", false, &SettingsOutput::img_noAlpha,
         "If true, the alpha channel will not be written the final image"},
        {"img_dontSaveRgbChannel", false, &SettingsOutput::img_dontSaveRgbChannel,
         "If true, the RGB channel will not be saved to disk"},
        {"img_rawFile", false, &Output::rawFile,
         "If true, Kelo will render to a tiled file format (.klimg or .exr). This is automatically "
         "turned on for file formats that only support tiled writing (like .klimg)"},
        {"img_rawFileKFB", 1, &Output::rawFileKFB,
         "If writing to a tiled file format, specifies whether a memory KFB window should be "
         "displayed (0 - no memory KFB, 1 - full memory KFB, 2 - preview)"},
        {"anim_start", 0.0, &SequenceFields::animStart,
         "Start of animation range in time units", "displayName=(Start animation)"_hint},
        {"anim_end", 1.0, &SequenceFields::animEnd,
         "End of animation range in time units", "displayName=(End animation)"_hint},
        {"anim_frame_padding", 4, &Output::framePadding,
         "Animation Frame Name Padding", "displayName=(Frame Padding)"_hint},
        {"anim_renumber_on", false, &SettingsOutput::anim_renumber_on, "If true, frame renumbering is used"},
        {"anim_renumber_start", 0.0f, &Output::renumberStart,
         "Start number for renumber frames", "displayName=(Renumber start number)"_hint},
        {"anim_renumber_step", 1.0f, &Output::renumberStep,
         "Renumber frames step", "displayName=(Renumber frames step)"_hint},
        {"anim_ren_frame_start", 0.0f, &Output::renumberFirstFrame,
         "First frame of animation range", "displayName=(First frame of animation range)"_hint},
        {"frame_start", 0, &Output::frameStart,
         "The frame number at the start of the animation range", "displayName=(Frame start)"_hint},
        {"frames_per_second", 1.0f, &Output::framesPerSecond,
         "Number of frames per unit time", "displayName=(Frames per unit time)"_hint},
        {"frames", ListParam(),
         "List of frames to be rendered. May contain intervals in the form of lists with start and "
         "end frame"},
        {"rgn_left", 0.0f, ifGiven(&FrameFields::rgn_left),
         "Image output region left coord", "displayName=(Image output region left coord)"_hint},
        {"rgn_width", 640.0f, ifGiven(&FrameFields::rgn_width),
         "Image output region width", "displayName=(Image output region width)"_hint},
        {"rgn_top", 0.0f, ifGiven(&FrameFields::rgn_top),
         "Image output region top coord", "displayName=(Image output region top coord)"_hint},
        {"rgn_height", 480.0f, ifGiven(&FrameFields::rgn_height),
         "Image output region height", "displayName=(Image output region height)"_hint},
        {"bmp_width", 640, ifGiven(&FrameFields::bmp_width),
         "Output bitmap width", "displayName=(Bitmap width)"_hint},
        {"bmp_height", 480, ifGiven(&FrameFields::bmp_height),
         "Output bitmap height", "displayName=(Bitmap height)"_hint},
        {"r_left", 0, ifGiven(&FrameFields::r_left),
         "Bitmap output region left coord", "displayName=(Bitmap output region left coord)"_hint},
        {"r_width", 640, ifGiven(&FrameFields::r_width),
         "Bitmap output region width", "displayName=(Bitmap output region width)"_hint},
        {"r_top", 0, ifGiven(&FrameFields::r_top),
         "Bitmap output region top coord", "displayName=(Bitmap output region top coord)"_hint},
        {"r_height", 480, ifGiven(&FrameFields::r_height),
         "Bitmap output region height", "displayName=(Bitmap output region height)"_hint},
        {"frame_stamp_enabled", false, &SettingsOutput::frame_stamp_enabled,
         "true to enable the KFB frame stamp"},
        {"frame_stamp_text", "", &SettingsOutput::frame_stamp_text, "Frame stamp text"},
        {"relements_separateFolders", false, &SettingsOutput::relements_separateFolders,
         "true to save render elements in separate folders"},
        {"relements_separate_rgba", false, &SettingsOutput::relements_separate_rgba,
         "true to save the main RGBA elment in a separate folder too, if relements_separateFolders "
         "is specified"},
        {"relements_divider", ".", &SettingsOutput::relements_divider, "Render elements name separator"},
        {"film_offset_x", 0.0f, &SettingsOutput::film_offset_x, "Horizontal film offset"},
        {"film_offset_y", 0.0f, &SettingsOutput::film_offset_y, "Vertical film offset"}});
    // clang-format on
    return type;
}

} // namespace KUtils
