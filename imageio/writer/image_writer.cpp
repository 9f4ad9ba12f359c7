// The image writer that plug-ins save with. The settings of the formats hold for all writers; what a render
// says about its image, and the rules for file names, are each writer's own.

#include "imageio/codec/writer_settings.h"
#include "imageio/files/channel_files.h"
#include "imageio/files/image_files.h"
#include "imageio/writer/save_render_image.h"
#include "sdk/files/paths.h"
#include "sdk/text/format.h"

#include <cstring>
#include <new>

using namespace KUtils;

namespace {

// An interface as a member of its writer: many have equal operations, so they cannot be its bases.
template<class Base> class Part : public Base {
public:
    // Keeps a reference to the plug-in that holds this part as a member, so the part must not
    // outlive it. The plug-in passes *this while it is still being built, so nothing may be called
    // on it here.
    explicit Part(PluginBase& writer) : writer(writer) {}
    PluginBase* getPlugin() override { return &writer; }

protected:
    // The settings to change: they end with the last writer that changed any.
    ImageWriterSettings& takeOver() {
        // Marks the shared settings as this writer's. If A changes a setting and then B does, the
        // end of A leaves them as they are and the end of B puts back the defaults.
        imageWriterSettings.owner = &writer;
        return imageWriterSettings;
    }

private:
    PluginBase& writer;
};

// clang-format off
struct ExrSettings final : Part<ExrSettingsInterface> {
    using Part::Part;
    void setCompression(int value) override { takeOver().exrCompression = value; }
    void setBits(int value) override { takeOver().exrBits = value; }
    void setAttributes(const CharString& text) override {
        // Another thread may be saving with this text, and a string must not be read while it is
        // assigned. The end of a writer takes the same lock, because its reset replaces the text
        // too.
        const std::lock_guard lock(exrAttributesLock);
        takeOver().exrAttributes = text;
    }
    void setCamera(const ExrCameraBlock& camera) override { takeOver().exrCamera = camera; }
    int getCompression() override { return imageWriterSettings.exrCompression; }
    int getBits() override { return imageWriterSettings.exrBits; }
    const CharString& getAttributes() override { return imageWriterSettings.exrAttributes; }
    const ExrCameraBlock& getCamera() override { return imageWriterSettings.exrCamera; }
};

struct PngSettings final : Part<PngSettingsInterface> {
    using Part::Part;
    void setCompression(int value) override { takeOver().pngCompression = value; }
    void setBits(int value) override { takeOver().pngBits = value; }
    int getCompression() override { return imageWriterSettings.pngCompression; }
    int getBits() override { return imageWriterSettings.pngBits; }
};

struct JpegSettings final : Part<JpegSettingsInterface> {
    using Part::Part;
    void setQuality(int value) override { takeOver().jpegQuality = value; }
    int getQuality() override { return imageWriterSettings.jpegQuality; }
};

struct TiffSettings final : Part<TiffSettingsInterface> {
    using Part::Part;
    void setBits(int value) override { takeOver().tiffBits = value; }
    int getBits() override { return imageWriterSettings.tiffBits; }
    void setInterleaved(int value) override { takeOver().tiffInterleaved = value; }
    int getInterleaved() override { return imageWriterSettings.tiffInterleaved; }
};

struct SgiSettings final : Part<SgiSettingsInterface> {
    using Part::Part;
    void setBits(int value) override { takeOver().sgiBits = value; }
    int getBits() override { return imageWriterSettings.sgiBits; }
};

struct TgaSettings final : Part<TgaSettingsInterface> {
    using Part::Part;
    void setImageType(int value) override { takeOver().tgaImageType = value; }
};

// Describes one render until Writer::save() hands it to saveKLImgFrame() or saveEXRRender(), which
// read it back through the getters. saveImageChannels() is not given it, so these values have no
// effect on files that are written channel by channel.
struct RawSettings final : Part<RawImageSettingsInterface> {
    using Part::Part;
    void setHeaderValue(int value) override { headerValue = value; }
    void setWidth(int value) override { width = value; }
    void setHeight(int value) override { height = value; }
    void setPixelAspect(float value) override { pixelAspect = value; }
    // The size in the parameter is not checked by the compiler, which sees a plain pointer: the
    // caller must have five readable ints there.
    void setRenderRegion(const int region[5]) override { std::copy_n(region, 5, renderRegion); }
    void setBucketWidth(int value) override { bucketWidth = value; }
    void setBucketHeight(int value) override { bucketHeight = value; }
    void setVariableBucketSize(int value) override { variableBucketSize = value; }
    // A null table leaves the list empty. The entries are pointers that are not deleted here, so
    // the callbacks must live until the last save that uses them.
    void setChannels(Table<RegionChannelCallback*>* table) override {
        channels.setCount(0);
        if (table) channels = *table;
    }
    void setCamera(const CameraRecord& value) override { camera = value; }
    // Only the pointer is kept, so the region must stay alive until the save is over. Null is
    // allowed: the file then gets its descriptions but no region.
    void setRegionData(KLRegionData* region) override { regionData = region; }
    int getHeaderValue() override { return headerValue; }
    int getWidth() override { return width; }
    int getHeight() override { return height; }
    float getPixelAspect() override { return pixelAspect; }
    const int* getRenderRegion() override { return renderRegion; }
    int getBucketWidth() override { return bucketWidth; }
    int getBucketHeight() override { return bucketHeight; }
    int getVariableBucketSize() override { return variableBucketSize; }
    // Gives access to the writer's own table, in which save() blanks entries in place.
    Table<RegionChannelCallback*>* getChannels() override { return &channels; }
    const CameraRecord& getCamera() override { return camera; }
    KLRegionData* getRegionData() override { return regionData; }
    void setSceneInfo(const RISceneInfo& info) override { sceneInfo = info; }
    const RISceneInfo& getSceneInfo() override { return sceneInfo; }

private:
    int headerValue = 0, width = 0, height = 0;
    float pixelAspect = 0;
    int renderRegion[5] = {};
    int bucketWidth = 0, bucketHeight = 0, variableBucketSize = 0;
    Table<RegionChannelCallback*> channels;
    CameraRecord camera = {};
    KLRegionData* regionData = nullptr;
    RISceneInfo sceneInfo;
};

// Writer reads the fields directly through its reference, so a change counts from the next save or
// the next name that is asked for.
struct FileNameFormat final : Part<FileNameFormatInterface> {
    using Part::Part;
    void setSeparator(char value) override { separator = value; }
    void setFrameDigits(int value) override { frameDigits = value; }
    void setChannelFolders(bool value) override { channelFolders = value; }
    void setSuffixMainChannel(bool value) override { suffixMainChannel = value; }

    // Stands before the name of a channel, not before the frame number: with '_' and two digits,
    // the depth of d.png in frame 7 goes to d_Z_Depth.07.png.
    char separator = '.';
    int frameDigits = 4;
    bool channelFolders = false, suffixMainChannel = false;
};
// clang-format on

class Writer final : public Part<ImageWriterInterface> {
public:
    Writer(PluginBase& plugin, const FileNameFormat& names, RawSettings& raw)
        : Part(plugin), names(names), raw(raw) {}

    // Picks one of three ways: a KLIMG file, one EXR file with the whole render, or files by
    // channel. The first two ignore the pixels argument and take the region from the raw settings.
    ErrorCode save(const char* name, int format, PixelBufferInterface* pixels, int flags,
                   int frame) override {
        const bool addFrame = flags & writerFrameNumber, isKLImg = isKLImgFileName(name);
        // A KLIMG name is enough for a whole render, while an EXR needs writerOneFile as well.
        // With other formats that flag does not lead to a whole render here.
        const bool isWholeRender = isKLImg || (flags & writerOneFile && isEXR(name, format));
        // Alpha entries become null instead of being removed, so the other channels keep their
        // index. The change stays in the raw settings: a later save that wants alpha needs
        // setChannels() first.
        if (isWholeRender && flags & writerNoAlpha)
            for (RegionChannelCallback*& channel : *raw.getChannels())
                if (channel && channel->getAlias() == channelAlphaElement) channel = nullptr;
        // Must come before the next test, which is true for KLIMG names too and would write them
        // as EXR.
        if (isKLImg) return saveKLImgFrame(name, raw, addFrame, frame, names.frameDigits);
        if (isWholeRender) {
            // Frame 7 with four digits turns b.exr into b.0007.exr.
            const std::string path =
                addFrame ? insertFrameNumber(name, names.frameDigits, frame, true) : name;
            return saveEXRRender(path.c_str(), raw, flags & writerCropToAlpha);
        }
        return saveImageChannels(name, pixels, format, frame, names.separator, names.frameDigits,
                                 names.channelFolders, flags, names.suffixMainChannel);
    }
    bool getOutputFileName(const char* base, int, int flags, int frame, char* out, int size) override {
        std::string name;
        const bool folders = makeChannelFileName(base, {channelTypeColor, "rgba", channelColor},
                                                 names.separator, flags & writerFrameNumber, frame,
                                                 names.frameDigits, &name, names.channelFolders, false);
        copyString(out, name.c_str(), size);
        return folders;
    }
    int getNumFileTypes() override { return imageFileTypeCount; }
    // Returns 0 for an index out of range and leaves the caller's record untouched.
    int getFileType(int index, FileType* type) override {
        if (index < 0 || index >= imageFileTypeCount) return 0;
        // The entry is copied byte by byte, so both types need the same layout. This checks their
        // size alone; the order of the members has to be kept equal by hand.
        static_assert(sizeof *type == sizeof imageFileTypeTable[index]);
        std::memcpy(type, &imageFileTypeTable[index], sizeof *type);
        return 1;
    }

private:
    // A format of -1 means that the name decides; otherwise the number wins, whatever the name
    // ends with. Looking up a sample name saves a fixed index that would break when the table is
    // reordered.
    static bool isEXR(const char* name, int format) {
        return (format == -1 ? findImageFileType(name) : format) == findImageFileType("render.exr");
    }

    const FileNameFormat& names;
    RawSettings& raw;
};

class DefaultImageWriter final : public PluginBase {
public:
    // Assigning the defaults also replaces the attribute text, hence the lock. A writer that
    // changed no setting, or was followed by another that did, resets nothing.
    ~DefaultImageWriter() {
        const std::lock_guard lock(exrAttributesLock);
        if (imageWriterSettings.owner == this) imageWriterSettings = {};
    }
    // Returns members of this object, so asking twice gives the same pointer, and none of them may
    // be used after the plug-in is deleted.
    PluginInterface* newInterface(InterfaceID id) override {
        PluginInterface* const parts[] = {&writer, &exr, &names, &png, &jpeg, &tiff, &sgi, &raw, &tga};
        for (PluginInterface* part : parts)
            if (part->getInterfaceID() == id) return part;
        return PluginBase::newInterface(id);
    }

    // Declared before the writer, which keeps references to both: they are built first and
    // destroyed after it.
    FileNameFormat names{*this};
    RawSettings raw{*this};
    Writer writer{*this, names, raw};

private:
    ExrSettings exr{*this};
    PngSettings png{*this};
    JpegSettings jpeg{*this};
    TiffSettings tiff{*this};
    SgiSettings sgi{*this};
    TgaSettings tga{*this};
};

} // namespace

namespace KUtils {

ImageWriterInterface* newDefaultImageWriter() {
    auto* plugin = new (std::nothrow) DefaultImageWriter;
    return plugin ? &plugin->writer : nullptr;
}

// The writer is a member and was never allocated by itself, so the plug-in around it is what gets
// deleted, and every interface taken from it goes too. Null is allowed.
void deleteDefaultImageWriter(ImageWriterInterface* writer) {
    if (writer) delete writer->getPlugin();
}

} // namespace KUtils
