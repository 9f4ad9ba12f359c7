#pragma once

// Finds whether a point lies on a line of a drawing, by rays a little to the left and right, above and below
// the one that has hit the point.

#include <kelo/context.h>

namespace KUtils {

// A toon material leaves this in KeloContext::toonTag when it is asked for a sampler.
constexpr uint32_t toonTag = 0x12358765;

struct EdgeLimits {
    float zThreshold;      // how steep a step in depth must be to count as a crease
    float traceBias;       // probes do not see what is nearer than this
    float normalThreshold; // the cosine below which a fold is a crease
};

// Widths and shifts are in pixels.
class EdgeProbes {
public:
    EdgeProbes(KeloContext& ctx, const EdgeLimits& limits, float shiftX, float shiftY)
        : ctx(ctx), limits(limits), shiftX(shiftX), shiftY(shiftY) {}

    bool probeSilhouette(float width) const;
    bool probeCrease(float width) const;

private:
    template<class Test> bool anyProbe(float width, Test) const;
    bool isNearer(const KeloContext& probe) const;
    bool isCrease(const KeloContext& probe) const;

    KeloContext& ctx;
    const EdgeLimits& limits;
    float shiftX, shiftY;
};

} // namespace KUtils
