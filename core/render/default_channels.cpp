// The render channels that every camera hit fills, whatever its material.

#include <kelo/fragment.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

namespace KUtils {

void KeloPluginRenderer::setDefaultRenderChannels(KeloContext& ctx) {
    Fragment* fragment = ctx.result.fragment;
    const KeloFrameData* frame = getFrameData();
    if (!fragment || !frame) return;
    const Matrix& toCamera = frame->worldToCam.m;
    if (fragment->getValuePtr(channelNormals)) {
        Vector normal = normalize0(toCamera * (ctx.backSide ? -ctx.normal : ctx.normal));
        fragment->setValue(channelNormals, &normal);
    }
    if (fragment->getValuePtr(channelZDepth)) {
        const float depth = std::abs(dot(Vector(ctx.hitPoint - frame->camToWorld.offs), getViewDirection()));
        const float zAndOpacity[2] = {-depth, 1 - ctx.result.transparency.intensity()};
        fragment->setValue(channelZDepth, zAndOpacity);
    }
    if (fragment->getValuePtr(channelNodeID)) {
        auto* object = queryInterface<DefaultKeloShadeData>(ctx.shadeData);
        const int id = object ? object->getObjectID(ctx) : -1;
        fragment->setValue(channelNodeID, &id);
    }
    if (fragment->getValuePtr(channelVelocity)) {
        const auto& blur = getSequenceData()->motionBlur;
        auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance);
        Vector move = object ? object->getVelocity(ctx) : Vector();
        if (blur.on && blur.duration > 0) move /= blur.duration;
        const TracePoint from = ctx.hitPoint, to = from + move;
        double x0, y0, x1, y1;
        Vector velocity(0, 0, (toCamera * move).z);
        if (frame->project(&from.x, x0, y0) && frame->project(&to.x, x1, y1)) {
            velocity.x = float(x1 - x0);
            velocity.y = float(y1 - y0);
        }
        fragment->setValue(channelVelocity, &velocity);
    }
}

} // namespace KUtils
