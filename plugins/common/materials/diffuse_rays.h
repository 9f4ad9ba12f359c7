#pragma once

// Gathers the light that a matt surface reflects, by rays with the density of its cosine.

#include <kelo/sampling.h>

namespace KUtils {

// Serves one shading point.
class DiffuseReflectionSampler : public AdaptiveColorSampler {
public:
    void init(const Vector& normal, const Color& filter, const Vector& geomNormal);
    // Aims the child; 0: it would go below the surface.
    float sampleDirection(KeloContext&, KeloContext& child, float s) const;

    void sampleColor(Color& out, KeloContext&, KeloContext& child, float s, float& valid) override;
    void multResult(float k) override {
        sum *= k;
        alphaSum *= k;
    }

    const Color& getColor() const { return sum; } // unfiltered
    const Color& getAlpha() const { return alphaSum; }

private:
    Color sum, alphaSum, filter;
    Matrix frame; // the normal is the third axis
    Vector geomNormal;
};

} // namespace KUtils
