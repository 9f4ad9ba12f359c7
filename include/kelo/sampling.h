#pragma once

// Random numbers for samples, and means over as many samples as their differences ask for.

#include "kelo/context.h"

namespace KUtils {

class KELO_API AdaptiveColorSampler {
public:
    virtual void sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float u, float& valid) = 0;
    virtual void multResult(float) {} // scales the sampler's own sums
};

class KELO_API SamplingService : public Interface<0> {
public:
    virtual int newSequenceID() = 0; // only to be called in hooks
    // out is the mean of max(1, n) samples, or of fewer when they agree; child tells the sampler which sample
    // it is.
    virtual void sample(Color& out, AdaptiveColorSampler*, KeloContext& ctx, KeloContext& child, int n,
                        uint32_t sequenceID) = 0;
    // A number in [0, 1) that is fixed for one sample of a child.
    virtual float getDMCParam(KeloContext& child, int dimension) = 0;
};

} // namespace KUtils
