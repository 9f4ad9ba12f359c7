// The image of a frame on its way to the disk.

#include "core/render/render_session.h"
#include "imageio/codec/image_error.h"
#include "imageio/files/image_files.h"

#include <kelo/pixels.h>

#include <cerrno>
#include <climits>
#include <cstring>
#include <string>

namespace KUtils {

namespace {

int getFileNumber(const SequenceDataOutputOptions& output, int frame) {
    if (!output.renumberOn) return frame;
    const float number = output.renumberStart + (frame - output.renumberFirstFrame) * output.renumberStep;
    return int(std::clamp<double>(std::floor(number + 0.5f), INT_MIN, INT_MAX));
}

CameraRecord makeCameraRecord(KeloFrameData& frame) {
    CameraRecord record{};
    const TraceTransform& camera = frame.camToWorld;
    const TracePoint position = camera.offs + frame.getSceneOffset();
    for (int axis = 0; axis < 3; axis++)
        for (int i = 0; i < 3; i++) record.transform[axis * 4 + i] = camera.m.f[axis][i];
    for (int i = 0; i < 3; i++) record.transform[12 + i] = float(position[i]);
    record.transform[15] = 1;
    record.projection = frame.projType && frame.infiniteProj;
    record.aperture = frame.aperture;
    record.fov = frame.fov;
    record.targetDistance = frame.focal_dist;
    record.nearRange = frame.nearRange;
    record.farRange = frame.farRange;
    record.nearClip = frame.clippingPlanes ? frame.clipNear : 0;
    record.farClip = frame.clippingPlanes ? frame.clipFar : unlimited;
    if (auto* lens = queryInterface<FrameDataPhysicalCamera>(&frame)) {
        record.focalLength = lens->focalLength;
        record.fNumber = lens->fNumber;
    }
    return record;
}

// Files of the renderer's own format take all from here and nothing from the pixel buffer.
void describeImage(RawImageSettingsInterface& raw, KeloSequenceData& sequence, KeloFrameData& frame) {
    const auto& order = sequence.regionsGenerator;
    const int region[] = {frame.r_left, frame.r_top, frame.r_left + frame.r_width,
                          frame.r_top + frame.r_height, 0};
    raw.setWidth(frame.bmp_width);
    raw.setHeight(frame.bmp_height);
    raw.setPixelAspect(frame.devAspect);
    raw.setRenderRegion(region);
    raw.setBucketWidth(order.xymeans ? frame.bmp_width / std::max(order.xc, 1) : order.xc);
    raw.setBucketHeight(order.xymeans ? frame.bmp_height / std::max(order.yc, 1) : order.yc);
    raw.setVariableBucketSize(1);
    raw.setCamera(makeCameraRecord(frame));
    raw.setRegionData(sequence.imageRegion);
    if (auto* channels = queryInterface<SequenceDataOutputChannels>(&sequence))
        raw.setChannels(&channels->channels);
}

} // namespace

ErrorCode saveExplained(const char* name, const std::function<ErrorCode()>& save) {
    errno = 0;
    ErrorCode error = save();
    const int reason = errno;
    if (!error.error()) return error;
    // Other numbers may be left over from a question that was rightly answered with no.
    bool isReason = reason == ENOSPC || reason == EDQUOT || reason == EFBIG || reason == EIO;
    for (int i = 0; error.getErrorCode(i); i++)
        isReason |= reason && error.getErrorCode(i) == int(ImgErrorCode::open);
    return ErrorCode(error, "render", 1, "Cannot save the image \"%s\"%s%s", name, isReason ? ": " : "",
                     isReason ? std::strerror(reason) : "");
}

void saveFrame(KeloRenderer& renderer) {
    KeloSequenceData& sequence = *renderer.getSequenceData();
    if (sequence.isServer) return; // the names are a stranger's, and the image is only a part
    KeloFrameData& frame = *renderer.getFrameData();
    auto* output = queryInterface<SequenceDataOutputOptions>(&sequence);
    if (!output || !output->fileName || !*output->fileName || !output->imageWriter || !sequence.imageRegion)
        return;
    std::string name = output->dirName ? output->dirName : "";
    if (!name.empty() && name.back() != '/' && name.back() != '\\') name += '/';
    name += output->fileName;

    auto* raw = queryInterface<RawImageSettingsInterface>(output->imageWriter->getPlugin());
    if (raw && isKLImgFileName(name.c_str())) describeImage(*raw, sequence, frame);
    const ErrorCode error = saveExplained(name.c_str(), [&] {
        return output->imageWriter->save(name.c_str(), output->fileFormat, sequence.imageRegion,
                                         output->flags, getFileNumber(*output, frame.currentFrame));
    });
    if (error.error() && sequence.progress) sequence.progress->ErrorCodeMsg(error);
}

} // namespace KUtils
