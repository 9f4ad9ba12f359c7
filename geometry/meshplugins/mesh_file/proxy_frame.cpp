/*
 * Puts the file's placement into the node's transforms before BaseInstance compiles them.
 */
#include "geometry/meshplugins/mesh_file/proxy_frame.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

void ProxyInstance::compile(KeloRenderer* renderer, const TraceTransform* nodePlacements, const double* when,
                            int count) {
    std::vector<TraceTransform> placed(nodePlacements, nodePlacements + count);
    // The file's placement is on the right because it applies to a point before the node's
    // transform does.
    for (TraceTransform& placement : placed) placement.m = placement.m * proxy.placement;
    const KeloFrameData& frame = *renderer->getFrameData();
    const double interval[2] = {frame.frameStart, frame.frameEnd};
    if (count == 1 && proxy.animated && renderer->getSequenceData()->motionBlur.on) {
        // Both samples have the same transform; only their times differ.
        placed.push_back(placed[0]);
        when = interval;
    }
    BaseInstance::compile(renderer, placed.data(), when, int(placed.size()));
}

} // namespace KUtils
