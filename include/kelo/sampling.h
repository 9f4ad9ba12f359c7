#pragma once

// Where random numbers come from, and how many samples a thing is worth.

#include "kelo/context.h"

namespace KUtils {

class KELO_API AdaptiveColorSampler {
public:
    virtual void sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float u, float& valid) = 0;
    virtual void multResult(float) {} // scales the sampler's own sums
};

class KELO_API SamplingService : public Interface<0> {
public:
    virtual int newSequenceID() = 0; // in hooks only
    // The mean of max(1, n) samples, fewer when they agree; the child carries the sample's number.
    virtual void sample(Color& out, AdaptiveColorSampler*, KeloContext& ctx, KeloContext& child, int n,
                        uint32_t sequenceID) = 0;
    virtual float getDMCParam(KeloContext& child,
                              int dimension) = 0; // [0, 1), fixed for one sample of a child
};

} // namespace KUtils
