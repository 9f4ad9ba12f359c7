#pragma once

// A thick, milky object. Its surface is lit from outside where rays reach it from within; rays get there
// straight through, or by a turn somewhere in the fog.

#include "plugins/common/materials/material.h"

namespace KUtils {

struct TranslucentParams {
    float thickness; // no further do rays look for the other side
    float scatterCoeff, scatterDir;
};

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
    Color filter, translucency; // the latter is black from outside
    Vector outward;
    float exponent = -1;
    int subdivs = 0;
    bool fromWithin = false, gathers = false;
};

} // namespace KUtils
