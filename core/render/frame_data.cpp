// Fills in what the host and the plug-ins have left open in a frame's record, and checks its size.

#include "core/render/cameras.h"
#include "core/render/render_session.h"
#include "sdk/params/animated_params.h"

#include <stdexcept>

namespace KUtils {

// Limits of the image's size: pixels are counted in ints, and some places in the image in sixteenths of a
// pixel.
constexpr int64_t mostPixels = 1 << 30;
constexpr int longestSide = 1 << 20;

KELO_API double rayTime(KeloContext& context) {
    const KeloFrameData* frame = context.renderer ? context.renderer->getFrameData() : nullptr;
    return frame ? (1 - context.time) * frame->frameStart + context.time * frame->frameEnd : 0;
}

void completeFrameData(const KeloSequenceData& sequence, KeloFrameData& frame) {
    auto* output = queryInterface<SequenceDataOutputOptions>(const_cast<KeloSequenceData*>(&sequence));
    auto fill = [](auto& value, auto otherwise) {
        if (!(value > 0)) value = otherwise;
    };
    fill(frame.imgWidth, output && output->imgWidth > 0 ? output->imgWidth : 640);
    fill(frame.imgHeight, output && output->imgHeight > 0 ? output->imgHeight : 480);
    fill(frame.bmp_width, frame.imgWidth);
    fill(frame.bmp_height, frame.imgHeight);
    fill(frame.rgn_width, float(frame.imgWidth));
    fill(frame.rgn_height, float(frame.imgHeight));
    fill(frame.devAspect, 1.0f);

    if (int64_t(frame.bmp_width) * frame.bmp_height > mostPixels ||
        std::max({frame.bmp_width, frame.bmp_height, frame.imgWidth, frame.imgHeight}) > longestSide)
        throw std::length_error("The image is too large");

    // what is rendered lies within the bitmap
    auto clip = [](int& start, int& size, int limit) {
        if (size <= 0) {
            start = 0;
            size = limit;
        }
        const int end = int(std::min<int64_t>(int64_t(start) + size, limit));
        start = std::clamp(start, 0, limit);
        size = std::max(end - start, 0);
    };
    clip(frame.r_left, frame.r_width, frame.bmp_width);
    clip(frame.r_top, frame.r_height, frame.bmp_height);
    if (frame.r_width == 0 || frame.r_height == 0) { // the region was drawn in a larger image
        frame.r_left = frame.r_top = 0;
        frame.r_width = frame.bmp_width;
        frame.r_height = frame.bmp_height;
    }

    if (isAlwaysOrthographic(sequence.keloCamera)) frame.projType = frame.infiniteProj = 1;
    frame.pixelAngle = findPixelAngle(sequence.camera.type, frame.fov, frame.zoomFractor);
    frame.offsetX = frame.rgn_left;
    frame.scaleX = frame.rgn_width;
    frame.sizeX = float(frame.bmp_width);
    frame.offsetY = frame.rgn_top;
    frame.scaleY = frame.rgn_height;
    frame.sizeY = float(frame.bmp_height);
    frame.camStart = frame.camEnd = frame.camToWorld;
}

} // namespace KUtils
