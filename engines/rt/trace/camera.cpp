/*
 * Makes the camera ray of one sample: it draws a point on the lens if depth of field is on, then
 * has the core set up the ray. For stereo, the place in the image is first mapped from the eye's
 * half to the whole view, and the finished ray is then moved to that eye.
 */
#include "engines/rt/trace/camera.h"

#include "sdk/sampling/frames.h"
#include "sdk/sampling/sampler_tables.h"

#include <kelo/sequence.h>
#include <kelo/tracing.h>

namespace KUtils {

namespace {

constexpr uint32_t lensDimension = 23;

void moveToEye(KeloContext& ray, const RTBundleHeader& bundle, bool isRight) {
    const KeloFrameData& frame = *ray.renderer->getFrameData();
    // Without the camera's own offset, eye.offs is just the way from the camera to the eye. The
    // ray's distance from the centre, as the lens gives it, is turned along with its direction.
    const Transform camera{frame.camToWorld.m, Vector()};
    const float back = isRight ? -bundle.stereoEyeDistance : bundle.stereoEyeDistance;
    const Transform eye = offsetFrameOrigin(camera, back, int(bundle.stereoFocus), frame.focal_dist);
    const Matrix turn = eye.m * frame.worldToCam.m;
    const TracePoint& centre = frame.camToWorld.offs;
    const ContextRay moved{centre + (eye.offs + turn * Vector(ray.rayOrigin - centre)),
                           turn * ray.traceVector};
    const RayDerivs change{turn * ray.dOdx, turn * ray.dOdy, turn * ray.dDdx, turn * ray.dDdy};
    ray.setRay(ray.imageX, ray.imageY, moved, spawnCamera, ray.time, ray.mint, ray.maxt, &change,
               Color::white());
}

} // namespace

bool setSampleRay(KeloContext& ray, const RTSample& sample) {
    KeloRenderer& renderer = *ray.renderer;
    CameraSample place{sample.x, sample.y};
    if (renderer.getSequenceData()->cameraDof.on)
        std::tie(place.lensU, place.lensV) =
            getSamplerValuePair(sample.seed, uint32_t(sample.index), lensDimension, 0);
    ray.sampleSeed = sample.seed;
    ray.sampleIndex = uint32_t(sample.index);
    if (!sample.bundle->stereoMode) return setCameraRay(ray, renderer, place);

    // Side by side, each eye has the whole view at half its size.
    const KeloFrameData& frame = *renderer.getFrameData();
    const bool isRight = int(sample.x) >= frame.bmp_width / 2;
    place.x = 2 * sample.x - (isRight ? frame.bmp_width : 0);
    // In an image of 1920 by 1080, (1440, 540) is in the right half and becomes (960, 540), the
    // middle of the view. Rows 270 to 810 cover its full height.
    place.y = 2 * sample.y - frame.bmp_height / 2.0;
    if (!setCameraRay(ray, renderer, place)) return false;
    moveToEye(ray, *sample.bundle, isRight);
    return true;
}

} // namespace KUtils
