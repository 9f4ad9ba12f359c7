/*
 * Writes a whole render into one file, as KLIMG or as EXR. Both formats go through writeRender(),
 * which feeds the raw settings to a file through the common base class and throws at the first
 * step that fails; catchImgErrors() in the callers makes that the returned error. The KLIMG path
 * builds the file in a NewFile and swaps it in at the end, while the EXR path gives ExrFile the
 * name itself and adds the shared EXR settings.
 */
#include "imageio/writer/save_render_image.h"

#include "imageio/codec/codec_io.h"
#include "imageio/codec/writer_settings.h"
#include "imageio/files/image_files.h"
#include "imageio/formats/exr/exr_file.h"
#include "imageio/klimg/ri_file.h"
#include "sdk/files/paths.h"

using namespace KUtils;

// What both formats are told, in the order that they ask for.
static void writeRender(RIFileBase& file, int header, RawImageSettingsInterface& settings,
                        const char* attributes) {
    // Passes the cause on to the new error, together with the code and text of the step.
    auto check = [](ErrorCode error, int code, const char* text) {
        if (error.error()) throw ErrorCode(error, "SaveKLIMGFile", code, "%s", text);
    };
    check(file.WriteHeader(header), -3, "Error writing header.");
    check(file.WTResolution(settings.getWidth(), settings.getHeight(), settings.getPixelAspect()), -3,
          "Error writing resolution.");
    check(file.WTRenderRegion(settings.getRenderRegion()), -3, "Error writing render region info.");
    check(file.WTTileInfo(settings.getBucketWidth(), settings.getBucketHeight(),
                          settings.getVariableBucketSize()),
          -3, "Error writing tile info.");
    check(file.WTChannelInfo(settings.getChannels()), -4, "Error writing channel list.");
    check(file.WTCameraInfo(settings.getCamera()), -5, "Error writing camera information.");
    check(file.WTExtraAttributes(attributes), -3, "Error writing extra attributes.");
    check(file.WTSceneInfo(settings.getSceneInfo()), -3, "Error writing scene info.");
    // Without a region the file is still closed and counts as written.
    if (KLRegionData* region = settings.getRegionData())
        check(file.WTRegion(region, -1, 0, 0), -4, "Error writing render region to raw image file.");
    check(file.Close(), -3, "Error closing image file.");
}

ErrorCode SaveKLIMGFile(const char* fileName, RawImageSettingsInterface& settings) {
    return catchImgErrors([&] {
        std::unique_ptr<NewFile> place;
        RIFile file;
        ErrorCode error = catchImgErrors([&] { place = std::make_unique<NewFile>(fileName); });
        if (!error.error()) error = file.Create(place->path());
        if (error.error())
            throw ErrorCode(error, "SaveKLIMGFile", -3, "Error creating image file \"%s\".", fileName);
        writeRender(file, settings.getHeaderValue(), settings, "");
        // Reached only if writeRender() did not throw, its Close() included; otherwise the old
        // file stays.
        place->replace();
    });
}

ErrorCode saveEXRRender(const char* fileName, RawImageSettingsInterface& settings, bool cropToAlpha) {
    return catchImgErrors([&] {
        ExrFile file(false);
        file.setCompression(imageWriterSettings.exrCompression);
        file.setCropToAlpha(cropToAlpha);
        file.Create(fileName);
        // The header argument differs by format: EXR gets its bits here, KLIMG the header value of
        // the raw settings. The attribute text has to last for the whole call, which even a
        // temporary in an argument does.
        writeRender(file, imageWriterSettings.exrBits, settings, getExrAttributes().c_str());
    });
}

ErrorCode saveKLImgFrame(const char* fileName, RawImageSettingsInterface& settings, bool addFrame, int frame,
                         int digits) {
    // Refused before a file is created, so a wrong name leaves nothing behind.
    if (!isKLImgFileName(fileName)) return imgError(ImgErrorCode::unsupported);
    const std::string name = addFrame ? insertFrameNumber(fileName, digits, frame, true) : fileName;
    return SaveKLIMGFile(name.c_str(), settings);
}
