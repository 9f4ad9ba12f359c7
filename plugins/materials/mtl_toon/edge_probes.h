#pragma once

// Whether a point lies on a line of a drawing: rays a little to the left and right, above and below the one
// that found it tell.

#include <kelo/context.h>

namespace KUtils {

// A toon material leaves it in a context that it is asked about.
constexpr uint32_t toonTag = 0x12358765;

struct EdgeLimits {
    float zThreshold;      // of steps in depth
    float traceBias;       // what is nearer is not seen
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
