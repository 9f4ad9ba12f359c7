/*
 * Writes the description of a render and its region to a KLIMG file, under a name that may get a
 * frame number first. The data goes to the path that NewFile gives and takes the place of the old
 * file only after a successful close. Any failed step throws an ErrorCode, which skips the rest
 * and which catchImgErrors() turns into the return value.
 */
#include "imageio/writer/save_klimg.h"

#include "imageio/codec/codec_io.h"
#include "imageio/files/image_files.h"
#include "imageio/klimg/ri_file.h"
#include "sdk/files/paths.h"

using namespace KUtils;

ErrorCode SaveKLIMGFile(const char* fileName, RawImageSettingsInterface& settings) {
    constexpr const char* source = "SaveKLIMGFile";
    return catchImgErrors([&] {
        auto check = [](const ErrorCode& error, int code, const char* text) {
            if (error.error()) throw ErrorCode(source, code, "%s", text);
        };
        // Declared before the file so that on an error the file is destroyed first and NewFile
        // after it.
        std::unique_ptr<NewFile> place;
        RIFile file;
        // Caught here so that a failure to make the place gets the same message, with the file
        // name, as a failure of Create().
        ErrorCode error = catchImgErrors([&] { place = std::make_unique<NewFile>(fileName); });
        if (!error.error()) error = file.Create(place->path());
        if (error.error()) throw ErrorCode(error, source, -3, "Error creating image file \"%s\".", fileName);
        check(file.WriteHeader(settings.getHeaderValue()), -3, "Error writing header.");
        check(file.WTResolution(settings.getWidth(), settings.getHeight(), settings.getPixelAspect()), -3,
              "Error writing resolution.");
        check(file.WTRenderRegion(settings.getRenderRegion()), -3, "Error writing render region info.");
        check(file.WTTileInfo(settings.getBucketWidth(), settings.getBucketHeight(),
                              settings.getVariableBucketSize()),
              -3, "Error writing tile info.");
        check(file.WTChannelInfo(settings.getChannels()), -4, "Error writing channel list.");
        check(file.WTCameraInfo(settings.getCamera()), -5, "Error writing camera information.");
        check(file.WTSceneInfo(settings.getSceneInfo()), -3, "Error writing scene info.");
        if (KLRegionData* region = settings.getRegionData())
            check(file.WTRegion(region, -1, 0, 0), -4, "Error writing render region to raw image file.");
        // Buffered data may fail to reach the disk only now, so the old file must not be replaced
        // earlier.
        check(file.Close(), -3, "Error closing image file.");
        place->replace();
    });
}

ErrorCode saveKLImgFrame(const char* fileName, RawImageSettingsInterface& settings, bool addFrame, int frame,
                         int digits) {
    if (!isKLImgFileName(fileName)) return imgError(ImgErrorCode::unsupported);
    const std::string name = addFrame ? insertFrameNumber(fileName, digits, frame, true) : fileName;
    return SaveKLIMGFile(name.c_str(), settings);
}
