// The render channels that every camera hit fills, whatever its material.

#include "core/render/cameras.h"

#include <kelo/camera.h>
#include <kelo/fragment.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

namespace KUtils {

namespace {

// How fast the hit moves in the image: x and y in pixels a frame, z along the view. It goes from where the
// camera sees the hit when the shutter opens to where it sees it when the shutter closes.
Vector getScreenVelocity(KeloContext& ctx) {
    const KeloFrameData& frame = *ctx.renderer->getFrameData();
    auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance);
    const Vector way = object ? object->getVelocity(ctx) : Vector();
    TracePoint seen[2];
    KeloCameraSampler* camera = getCameraMotion(*ctx.renderer);
    for (int end = 0; end < 2; end++) {
        const TracePoint place = ctx.hitPoint + way * float(end - ctx.time);
        seen[end] = place;
        if (camera) camera->transformPointFromTime(&seen[end].x, &place.x, end);
    }
    double x0, y0, x1, y1;
    Vector velocity(0, 0, (frame.worldToCam.m * Vector(seen[1] - seen[0])).z);
    if (frame.project(&seen[0].x, x0, y0) && frame.project(&seen[1].x, x1, y1)) {
        velocity.x = float(x1 - x0);
        velocity.y = float(y1 - y0);
    }
    const auto& blur = ctx.renderer->getSequenceData()->motionBlur;
    return blur.on && blur.duration > 0 ? velocity / blur.duration : velocity;
}

} // namespace

void KeloPluginRenderer::setDefaultRenderChannels(KeloContext& ctx) {
    Fragment* fragment = ctx.result.fragment;
    const KeloFrameData* frame = getFrameData();
    if (!fragment || !frame) return;
    if (fragment->getValuePtr(channelNormals)) {
        const Vector normal = normalize0(frame->worldToCam.m * getSeenHit(ctx).normal);
        fragment->setValue(channelNormals, &normal);
    }
    if (fragment->getValuePtr(channelZDepth)) {
        const TracePoint place = getSeenHit(ctx).point;
        const float depth = std::abs(dot(Vector(place - frame->camToWorld.offs), getViewDirection()));
        const float zAndOpacity[2] = {-depth, 1 - ctx.result.transparency.intensity()};
        fragment->setValue(channelZDepth, zAndOpacity);
    }
    if (fragment->getValuePtr(channelNodeID)) {
        auto* object = queryInterface<DefaultKeloShadeData>(ctx.shadeData);
        const int id = object ? object->getObjectID(ctx) : -1;
        fragment->setValue(channelNodeID, &id);
    }
    if (fragment->getValuePtr(channelVelocity)) {
        const Vector velocity = getScreenVelocity(ctx);
        fragment->setValue(channelVelocity, &velocity);
    }
}

} // namespace KUtils
