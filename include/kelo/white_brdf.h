#pragma once

// Lambert's surface without its colour, to measure the direct light at a point.

#include <kelo/bsdf.h>
#include <kelo/context.h>

#include <utility>

namespace KUtils {

class WhiteBRDF final : public BRDFSampler {
public:
    Color getDiffuseColor(Color& light) override { return std::exchange(light, Color()); }
    Color getLightMult(Color& light) override { return std::exchange(light, Color()); }
    Color eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override {
        const float cosine = std::max(0.0f, dot(L, ctx.normal));
        const float share = sharesWithDiffuseRays ? powerHeuristic(lightPdf, 2 * cosine) : 1;
        const float answer = flags & evalDiffuseLight ? cosine * share : 0;
        ofLight += std::exchange(unshadowed, Color()) * answer;
        return std::exchange(light, Color()) * answer;
    }
    void multiplyLight(float k) override { ofLight *= k; }
    void lightFinished(int) override { ofOthers += std::exchange(ofLight, Color()); }
    void traceForward(KeloContext& ctx, int) override { ctx.result.setOpaqueBlack(); }

    Color getUnshadowed() const { return ofOthers + ofLight; } // the light without any shadows

    bool sharesWithDiffuseRays = true; // diffuse rays find the lights too, and bring a part of their light

private:
    Color ofLight, ofOthers; // unshadowed, of the light that is asked now and of those before it
};

} // namespace KUtils
