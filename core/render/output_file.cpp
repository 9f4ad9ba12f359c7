// The image of a frame on its way to the disk.

#include "core/render/render_session.h"
#include "imageio/codec/image_error.h"
#include "imageio/files/image_files.h"
#include "sdk/progress/abort.h"

#include <kelo/file_number.h>
#include <kelo/pixels.h>

#include <cerrno>
#include <cstring>
#include <string>

namespace KUtils {

namespace {

// Describes the image to a writer of files that hold all render channels: it takes everything from here, and
// nothing from the pixel buffer.
void describeImage(RawImageSettingsInterface& raw, KeloSequenceData& sequence, KeloFrameData& frame) {
    const auto& order = sequence.regionsGenerator;
    // The writer gets the region by its edges, not its size: left 100 and width 200 give 100 to
    // 300.
    const int region[] = {frame.r_left, frame.r_top, frame.r_left + frame.r_width,
                          frame.r_top + frame.r_height, 0};
    raw.setWidth(frame.bmp_width);
    raw.setHeight(frame.bmp_height);
    raw.setPixelAspect(frame.devAspect);
    raw.setRenderRegion(region);
    // With xymeans set, xc and yc are numbers of buckets, so the size follows by division: 1920
    // pixels in 16 buckets give 120. The division drops the remainder, and max keeps a count of
    // zero from dividing by zero. Otherwise xc and yc are the size itself.
    raw.setBucketWidth(order.xymeans ? frame.bmp_width / std::max(order.xc, 1) : order.xc);
    raw.setBucketHeight(order.xymeans ? frame.bmp_height / std::max(order.yc, 1) : order.yc);
    raw.setVariableBucketSize(1);
    raw.setCamera(describeCamera(frame));
    raw.setRegionData(sequence.imageRegion);
    if (auto* channels = queryInterface<SequenceDataOutputChannels>(&sequence))
        raw.setChannels(&channels->channels);
}

} // namespace

// Writes the pose as a 4 by 4 matrix, row after row: three axes, then the position at 12 to 14.
// The last column is 0, 0, 0, 1. The second and third axes change places and one changes its sign,
// so an identity camera gives the rows (1,0,0), (0,0,1), (0,-1,0).
CameraRecord describeCamera(KeloFrameData& frame) {
    const Matrix& axes = frame.camToWorld.m;
    const Vector position(frame.camToWorld.offs + frame.getSceneOffset());
    CameraRecord record{};
    const Vector rows[] = {axes.f[0], axes.f[2], -axes.f[1], position};
    for (int row = 0; row < 4; row++) {
        for (int i = 0; i < 3; i++) record.transform[row * 4 + i] = rows[row][i];
        record.transform[row * 4 + 3] = row == 3;
    }
    auto* lens = queryInterface<FrameDataPhysicalCamera>(&frame);
    record.projection = frame.projType;
    record.aperture = lens ? lens->filmWidth : 36;
    // The frame holds radians, the record degrees: pi / 2 becomes 90.
    record.fov = frame.fov * 180 / pi;
    record.targetDistance = frame.focal_dist;
    record.nearRange = frame.nearRange;
    record.farRange = frame.farRange;
    // Without clipping planes the range is left open, from 0 to 1e30, whatever the frame's clip
    // fields hold.
    record.nearClip = frame.clippingPlanes ? frame.clipNear : 0;
    record.farClip = frame.clippingPlanes ? frame.clipFar : 1e30f;
    record.focalLength = lens ? lens->focalLength : 40;
    record.fNumber = lens ? lens->fNumber : 8;
    return record;
}

// Alpha is saved unless output options exist and forbid it; sequence data without such options
// count as a yes.
bool savesAlpha(KeloSequenceData& sequence) {
    auto* output = queryInterface<SequenceDataOutputOptions>(&sequence);
    return !(output && output->flags & writerNoAlpha);
}

ErrorCode saveExplained(const char* name, const std::function<ErrorCode()>& save) {
    // A call that succeeds need not reset errno, so an old value would pass for the reason of this
    // failure.
    errno = 0;
    ErrorCode error = save();
    // Read at once, before building a message or any other call can overwrite it.
    const int reason = errno;
    if (!error.error()) return error;
    // errno may also stem from a harmless call, such as a look whether the file exists. Only these four mean
    // that writing failed.
    bool isReason = reason == ENOSPC || reason == EDQUOT || reason == EFBIG || reason == EIO;
    // The error may hold several codes, and a zero ends them. When one says that the file could
    // not be opened, whatever errno holds is taken as the reason, for example EACCES for a folder
    // without write permission.
    for (int i = 0; error.getErrorCode(i); i++)
        isReason |= reason && error.getErrorCode(i) == int(ImgErrorCode::open);
    if (isReason)
        return ErrorCode("render", 1, "Cannot save the image \"%s\": %s", name, std::strerror(reason));
    // No reason from the system is known here, so the writer's own error is kept beneath the new
    // message.
    return ErrorCode(error, "render", 1, "Cannot save the image \"%s\"", name);
}

// Called by endFrame after the plug-ins' frameEnd, so that what they do to the image is in the
// file. Without a file name, a writer or an image it returns silently.
void saveFrame(KeloRenderer& renderer) {
    KeloSequenceData& sequence = *renderer.getSequenceData();
    if (sequence.isServer) return; // file names come from the client, and the image is only a part
    KeloFrameData& frame = *renderer.getFrameData();
    auto* output = queryInterface<SequenceDataOutputOptions>(&sequence);
    if (!output || !output->fileName || !*output->fileName || !output->imageWriter || !sequence.imageRegion)
        return;
    std::string name = output->dirName ? output->dirName : "";
    // "out" and "a.png" become "out/a.png"; a folder that ends in either kind of slash stays as it
    // is, and an empty one adds nothing.
    if (!name.empty() && name.back() != '/' && name.back() != '\\') name += '/';
    name += output->fileName;

    const bool wantsWholeRender = output->rawFile || isKLImgFileName(name.c_str());
    auto* raw = queryInterface<RawImageSettingsInterface>(output->imageWriter->getPlugin());
    if (raw && wantsWholeRender) describeImage(*raw, sequence, frame);
    // The flags are changed in a copy, so what is added for this file does not stay in the
    // options.
    int flags = output->flags;
    if (output->rawFile) flags |= writerOneFile;
    if (sequence.flags & cropFilesToAlpha) flags |= writerCropToAlpha;
    if (output->numFrames > 1) { // without numbers the frames would overwrite one another
        flags |= writerFrameNumber;
        if (auto* names = queryInterface<FileNameFormatInterface>(output->imageWriter->getPlugin()))
            names->setFrameDigits(std::max(output->framePadding, 1));
    }
    const ErrorCode error = saveExplained(name.c_str(), [&] {
        return output->imageWriter->save(name.c_str(), output->fileFormat, sequence.imageRegion, flags,
                                         getFileNumber(*output, frame.currentFrame));
    });
    if (!error.error() || !sequence.progress) return;
    sequence.progress->ErrorCodeMsg(error);
    // With the abort set, endFrame saves nothing more and beginFrame returns 0.
    sequence.progress->SetAbort(abortFailed);
}

} // namespace KUtils
