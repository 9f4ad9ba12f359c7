// How OpenEXR files are written, and the camera that their headers name.

#include "plugins/settings/image_format.h"

#include <kelo/renderer.h>

namespace KUtils {

// Gives its values out twice: to the sequence's own exr settings and flags, and to the image
// writer's settings for the format. The first happens even if the writer doesn't know the format.
struct SettingsEXR : RenderViewBase {
    using RenderViewBase::RenderViewBase;

    void describe(SettingsTable table) {
        table.add("compression", compression, 3,
                  "Compression for OpenEXR output (0 - default, 1 - no compression, 2 - RLE, 3 - ZIPS, 4 - "
                  "ZIP, 5 - PIZ, 6 - pxr24)");
        table.add("bits_per_channel", bits_per_channel, 16, "Bits per channel (16 or 32)");
        table.add("extra_attributes", extra_attributes, "", "Extra attributes to write in the header");
        table.add("auto_data_window", auto_data_window, false,
                  "true to enable auto data window based on the alpha channel when writing scanline-based "
                  "multichannel OpenEXR files");
        table.add("write_integer_ids", write_integer_ids, false,
                  "true to write integer elemnt ids when using Image Format exr");
    }
    PluginBase* getPlugin() override { return this; }

    void setupSequence(KeloSequenceData* sequence) override {
        // Has to come first, as the lines below use the fields that the parameters are read into.
        paramList.cacheParams(0, TracePoint());
        sequence->exr.compression = compression;
        // Only exactly 16 gives half floats; any other number counts as full floats here, while
        // the writer's format gets the number itself.
        sequence->exr.half = bits_per_channel == 16;
        writeAttributes(*sequence);
        if (auto_data_window) sequence->flags |= cropFilesToAlpha;
        auto* output = queryInterface<SequenceDataOutputOptions>(sequence);
        if (output && write_integer_ids) output->flags |= writerIntegerIDs;

        // Reports by itself why there is no format, so a null needs no further message here.
        format = findFormat<ExrSettingsInterface>(*this, *sequence);
        if (!format) return;
        format->setCompression(compression);
        format->setBits(bits_per_channel);
        format->setAttributes(extra_attributes);
    }
    // Gives out the attributes again, so that they may differ from frame to frame; compression and
    // bits stay as setupSequence set them.
    void frameBegin(KeloRenderer* renderer) override {
        RenderViewBase::frameBegin(renderer);
        writeAttributes(*renderer->getSequenceData());
        if (format) format->setAttributes(extra_attributes);
    }
    void setupFrame(KeloFrameData* frame) override {
        if (format) format->setCamera({1, describeCamera(*frame)});
    }
    void renderEnd(KeloRenderer*) override { format = nullptr; }

    int compression, bits_per_channel;
    CharString extra_attributes;
    int auto_data_window, write_integer_ids;

private:
    // The sequence gets a bare pointer to the characters, not a copy. It therefore points into
    // `written`, which changes only here, and is set again after each change because the
    // assignment may move the characters. Empty attributes become null.
    void writeAttributes(KeloSequenceData& sequence) {
        written = extra_attributes;
        sequence.exr.extraAttributes = written.empty() ? nullptr : written.c_str();
    }

    CharString written; // what sequence.exr.extraAttributes points to
    // Belongs to the image writer. Null if the writer doesn't know the format and again after
    // renderEnd, so each use outside setupSequence tests it.
    ExrSettingsInterface* format = nullptr;
};

KeloPluginDesc& settingsEXR() {
    static SettingsType<SettingsEXR> type("SettingsEXR", 2007111502);
    return type;
}

} // namespace KUtils
