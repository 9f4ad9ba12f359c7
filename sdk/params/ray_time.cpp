/*
 * Turns a ray's position within the frame's motion interval into a time, or 0 without frame data.
 */
#include "sdk/params/animated_params.h"

#include <kelo/context.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

double KUtils::rayTime(KeloContext& context) {
    KeloFrameData* frame = context.renderer ? context.renderer->getFrameData() : nullptr;
    // A context.time of 0.25 between 2 and 4 gives 0.75 * 2 + 0.25 * 4 = 2.5.
    return frame ? (1 - context.time) * frame->frameStart + context.time * frame->frameEnd : 0;
}
