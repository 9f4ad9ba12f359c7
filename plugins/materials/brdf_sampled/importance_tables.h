#pragma once

// Directions that follow measured reflectance (Lawrence, Rusinkiewicz and Ramamoorthi). A cosine lobe that is
// fitted to the data spreads the half vectors over a unit square. What it misses is tabulated over that
// square for many views, and kept as a few products of a function of the view and one of each of the square's
// axes.

#include "plugins/materials/brdf_sampled/factors.h"
#include "plugins/materials/brdf_sampled/measured_bitmap.h"
#include "sdk/sampling/lobes.h"

#include <span>

namespace KUtils {

struct TableSizes {
    int resolution, viewTerms, halfTerms;
    bool isotropic;
};

// Directions point away from the surface, whose normal is z.
class ImportanceTables {
public:
    void build(const MeasuredBitmap&, const TableSizes&, Factoriser&);
    void clear() { *this = {}; }

    // The factor with which the brightest view reflects all of the light; 0 where nothing is reflected, or
    // before build.
    float getNormalisation() const { return normalisation; }
    LobeSample sampleMeasured(const Vector& view, float termChoice, float uTheta, float uPhi) const;
    float getDensity(const Vector& view, const Vector& light) const;

private:
    static constexpr int mostTerms = 16; // of viewTerms, and of halfTerms

    // One product of three functions. Those of the square's axes are kept as running sums from 0 on.
    struct Term {
        int viewTerm;
        std::vector<float> cdfTheta, cdfPhi;
    };

    FloatMatrix resample(const MeasuredBitmap&);
    LobeSample warpToLight(const Vector& view, float u, float v) const;
    int getViewCell(const Vector& view) const;
    float getWeight(const Term& term, int viewCell) const {
        return viewFactor[term.viewTerm][viewCell] * term.cdfTheta.back() * term.cdfPhi.back();
    }
    float getTableDensity(int viewCell, float u, float v) const;

    float lobeExponent = 10, normalisation = 0;
    int resolution = 1, viewPhiRes = 1;
    FloatMatrix viewFactor; // view terms x view cells
    std::vector<Term> terms;
};

} // namespace KUtils
