#pragma once

// A thick, milky object. Rays enter it, go straight on or turn once in the fog, and find how the surface is
// lit from outside where they reach it from within.

#include "plugins/common/materials/material.h"

namespace KUtils {

struct TranslucentParams {
    float thickness; // how far rays look for the other side
    float scatterCoeff, scatterDir;
};

// The sampler of BRDFRefraction for translucent bodies.
class SSSBRDF : public BRDFSampler {
public:
    void init(KeloContext&, const TranslucentParams&, const Color& color, const Color& translucency,
              float glossiness, int subdivs);

    Color getDiffuseColor(Color& light) override { return translucency * std::exchange(light, {}); }
    Color getLightMult(Color& light) override { return getDiffuseColor(light); }
    Color eval(KeloContext&, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override;
    void traceForward(KeloContext&, int doDiffuse) override;

private:
    friend class TranslucentSampler;

    const TranslucentParams* params = nullptr;
    Color filter, translucency; // translucency: black unless the ray comes from within
    Vector outward;
    float exponent = -1;
    int subdivs = 0;
    bool fromWithin = false, gathers = false;
};

} // namespace KUtils
