// From a place in the image to a ray in the scene, which a moving camera sends from where it is at that time.

#include "core/render/cameras.h"
#include "core/renderer_state.h"

#include <kelo/sequence.h>
#include <kelo/tracing.h>

namespace KUtils {

namespace {

// The ray after the camera's motion is applied. The distances stay as the camera gave them,
// because the motion changes just origin and direction.
struct MovedRay {
    CameraRay ray;
    double minDistance, maxDistance;
};

} // namespace

// Null stands for a camera that holds still, so callers test the pointer instead of the settings.
// A sequence without the camera's own switch follows the general one for motion blur.
KeloCameraSampler* getCameraMotion(const KeloRenderer& renderer) {
    KeloSequenceData* sequence = renderer.getSequenceData();
    if (!sequence->motionBlur.on || !sequence->cameraSampler) return nullptr;
    auto* ofCamera = queryInterface<SequenceDataCameraMotionBlur>(sequence);
    return !ofCamera || ofCamera->camera_motion_blur ? sequence->cameraSampler : nullptr;
}

// Turns the normal to the side that was hit, then takes the camera's motion at the time of the ray
// out of point and normal. Without motion the hit comes back as it is.
SeenHit getSeenHit(const KeloContext& ctx) {
    const SeenHit hit{ctx.hitPoint, ctx.backSide ? -ctx.normal : ctx.normal};
    SeenHit seen = hit;
    if (KeloCameraSampler* motion = getCameraMotion(*ctx.renderer)) {
        motion->transformPointFromTime(&seen.point.x, &hit.point.x, ctx.time);
        motion->transformDirFromTime(&seen.normal.x, &hit.normal.x, ctx.time);
    }
    return seen;
}

// Everything that can fail comes before ctx is touched. A neighbor without a ray, as beyond the
// edge of a panorama, is no failure: its derivatives just keep their initial values.
bool setCameraRay(KeloContext& ctx, KeloRenderer& renderer, const CameraSample& s) {
    KeloSequenceData* sequence = renderer.getSequenceData();
    const KeloFrameData* frame = renderer.getFrameData();
    if (!sequence || !frame || !sequence->keloCamera) return false;
    KeloCameraSampler* motion = getCameraMotion(renderer);

    RayQuery query;
    // The neighbors use the same lens point and time as the ray itself, so that the differences
    // come from the step of one pixel alone.
    auto getRay = [&](double x, double y, MovedRay& out) {
        double imageX = frame->offsetX + frame->scaleX * x / frame->sizeX;
        double imageY = frame->offsetY + frame->scaleY * y / frame->sizeY;
        if (!sequence->keloCamera->getRay(query, imageX, imageY, s.lensU, s.lensV, s.time)) return false;
        std::copy_n(query.origin, 3, out.ray.origin);
        std::copy_n(query.direction, 3, out.ray.direction);
        out.minDistance = query.minDistance;
        out.maxDistance = query.maxDistance;
        // The motion reads from a copy, as its result goes into the same ray.
        if (const CameraRay still = out.ray; motion) motion->transformRayToTime(out.ray, still, s.time);
        return true;
    };
    MovedRay here, right, below;
    if (!getRay(s.x, s.y, here)) return false;
    RayDerivs change;
    const Vector hereDir(here.ray.direction);
    const Vector view = looksAround(sequence->keloCamera->getType()) ? hereDir : -frame->camToWorld.m.f[2];
    // How the ray changes from this pixel to the next one. Both directions are brought to the same depth
    // along the view, that is onto one flat image plane: so the change is exact for large steps too. A
    // panorama has such a plane at each of its pixels.
    auto getChange = [&](const MovedRay& next, Vector& origin, Vector& dir) {
        // Subtracted in double precision and only then made a Vector of floats: far from the
        // scene's origin, floats would lose so small a step.
        origin = Vector(TracePoint(next.ray.origin) - TracePoint(here.ray.origin));
        const Vector nextDir(next.ray.direction);
        const float depth = dot(hereDir, view), nextDepth = dot(nextDir, view);
        // For a view and ray along (0, 0, -1) and a next ray along (0.6, 0, -0.8), the depths are
        // 1 and 0.8, the factor is 1.25 and the change is 0.6 * 1.25 = 0.75, the step on a plane
        // at depth 1. A direction sideways or backwards never meets that plane, so it keeps the
        // factor 1.
        const float sameDepth = depth > 0 && nextDepth > 0 ? depth / nextDepth : 1;
        dir = (nextDir - hereDir * dot(hereDir, nextDir)) * sameDepth;
    };
    if (getRay(s.x + 1, s.y, right)) getChange(right, change.dOdx, change.dDdx);
    if (getRay(s.x, s.y + 1, below)) getChange(below, change.dOdy, change.dDdy);

    const ContextRay ray{TracePoint(here.ray.origin), hereDir};
    ctx.setRay(s.x, s.y, ray, spawnCamera, s.time, here.minDistance, here.maxDistance, &change,
               Color::white());
    // The context gets a pointer into the renderer's vector, not a copy, so the vector must not
    // change while rays use it.
    std::vector<VolumeNode>& around = renderer.getState()->cameraVolumes;
    if (!around.empty()) ctx.volumeList = around.data();
    return true;
}

// The ray goes through the middle of the lens at time 0. The result tells whether it hit
// something, while 0 can also mean that there was no ray.
int KeloPluginRenderer::traceScreenRay(KeloContext& ctx, double x, double y) {
    if (!setCameraRay(ctx, *this, {x, y})) return 0;
    ctx.traceCurrentRay();
    return ctx.hasHit();
}

// Unlike traceScreenRay, this returns 1 as soon as a ray was traced, even if it hit nothing;
// callers have to ask the context for the hit.
int KeloCameraSampler::traceCamera(KeloContext& ctx, double x, double y, double time) {
    if (!ctx.renderer || !setCameraRay(ctx, *ctx.renderer, {x, y, 0, 0, time})) return 0;
    ctx.traceCurrentRay();
    return 1;
}

void KeloCameraSampler::initRayContext(KeloContext& ctx) { ctx.clear(); }
void KeloCameraSampler::renderBegin(KeloRenderer*) {}
void KeloCameraSampler::renderEnd(KeloRenderer*) {}
void KeloCameraSampler::frameBegin(KeloRenderer*) {}
void KeloCameraSampler::frameEnd(KeloRenderer*) {}

} // namespace KUtils
