#pragma once

// What the sources of shading share about a ray.

#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <functional>

namespace KUtils {

// Null in contexts that no renderer made.
inline const KeloSequenceData* sequenceOf(const KeloContext& ctx) {
    return ctx.renderer ? ctx.renderer->getSequenceData() : nullptr;
}

// Of those that reach the hit's object.
void forEachUnboundedLight(KeloContext&, const std::function<void(LightInterface&)>&);

// Shades a hit where a path that takes one way only may go on in a loop. False: any other hit.
bool followPath(KeloContext&);

void releaseHit(KeloContext&);     // gives back what the last hit holds
void releaseResults(KeloContext&); // and the receivers of its results

} // namespace KUtils
