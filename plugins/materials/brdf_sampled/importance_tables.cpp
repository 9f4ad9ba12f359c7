/*
 * Draws light directions roughly in proportion to measured data. Once a frame, build fits a cosine
 * lobe of half vectors, tabulates over a unit square how far the data departs from it, and factors
 * that table into terms, each a weight by view and two running sums. At a point, sampleMeasured
 * picks a term, inverts its sums and warps the place in the square to a light direction.
 * getDensity goes the opposite way, from a direction to the square, so the two must keep to the
 * same mapping.
 */
#include "plugins/materials/brdf_sampled/importance_tables.h"

#include "plugins/common/materials/reflection_lobes.h"
#include "plugins/common/textures/texture.h"

#include <algorithm>
#include <array>

namespace KUtils {

namespace {

constexpr float twoPi = 2 * pi;

// Share 0.5 of 32 cells is cell 16. Share 1 would be cell 32, so it is held to 31.
int getCell(float share, int cells) { return std::min(int(saturated(share) * float(cells)), cells - 1); }

Vector turnAboutZ(const Vector& v, float turns) {
    const float c = std::cos(twoPi * turns), s = std::sin(twoPi * turns);
    return {v.x * c - v.y * s, v.x * s + v.y * c, v.z};
}

// The azimuth from which those of half vectors count: the view's, or 0 when it looks straight down.
float getViewTurn(const Vector& view) { return view.z < 0.999999f ? getAzimuth(view) : 0; }

// The exponent n whose cos^(n - 1) is nearest to the data as seen from above, by Newton's method.
float fitExponent(const MeasuredBitmap& data) {
    constexpr int count = 200, mostSteps = 15;
    constexpr float ofBlack = 10;
    struct Point {
        double cosine, value;
    };
    std::array<Point, count> arc;
    double peak = 0;
    for (int i = 0; Point & point : arc) {
        const double cosine = 1 - (i++ + 0.5) / count * std::sqrt(0.5), sine = std::sqrt(1 - cosine * cosine);
        // With the view straight above, the light leans twice as far as the half vector: a cosine
        // of 0.5 * sqrt(3), or 30 degrees, puts the light at 60 degrees.
        const Vector light(float(2 * cosine * sine), 0, float(2 * cosine * cosine - 1));
        point = {cosine, data.lookupBRDF({0, 0, 1}, light).maxComponentValue()};
        peak = std::max(peak, point.value);
    }
    if (!(peak > 0)) return ofBlack;

    double n = 20;
    for (int step = 0; step < mostSteps; step++) {
        double slope = 0, curvature = 0;
        for (const auto& [cosine, value] : arc) {
            // The lobe's density goes with cos^n, and warpToLight divides it by the cosine between
            // half vector and view. Seen from above that is the same cosine, which leaves n - 1.
            const double lobe = std::pow(cosine, n - 1), miss = lobe - value / peak, log = std::log(cosine);
            slope += 2 * log * lobe * miss;
            curvature += 2 * log * log * lobe * (miss + lobe);
        }
        // A curvature near 0 would make the step huge. The negated test also stops at values that
        // are not numbers.
        if (!(std::abs(curvature) >= 1e-12)) break;
        // Where the error curves downwards, Newton's step would climb it.
        n = std::clamp(n - slope / std::abs(curvature), 0.0, 1e6);
    }
    return std::isfinite(n) ? float(n) : ofBlack;
}

// Where the running sums reach this share of their end, from 0 to 1. Sums that stay 0 count as even.
float invertCdf(std::span<const float> cdf, float share) {
    if (!(cdf.back() > 0)) return share;
    // Kept just below the end, so that the sum found is greater than the one before it. That skips
    // empty cells and avoids a division by 0: sums (0, 1, 1, 4) and share 0.5 give 2, a third into
    // the last cell, so (2 + 1/3) / 3.
    const float wanted = std::min(share * cdf.back(), std::nextafter(cdf.back(), 0.0f));
    const auto above = std::upper_bound(cdf.begin() + 1, cdf.end() - 1, wanted);
    const float within = std::min((wanted - above[-1]) / (*above - above[-1]), 0.999f);
    return (float(above - cdf.begin() - 1) + saturated(within)) / float(cdf.size() - 1);
}

} // namespace

// --- once a frame

void ImportanceTables::build(const MeasuredBitmap& data, const TableSizes& sizes, Factoriser& factoriser) {
    // The table has the third or the fourth power of this: a million numbers at most.
    resolution = std::clamp(sizes.resolution, 1, sizes.isotropic ? 100 : 32);
    viewPhiRes = sizes.isotropic ? 1 : resolution;
    // Must come before resample, whose warpToLight uses the exponent.
    lobeExponent = fitExponent(data);
    Factors byView = factoriser.factorise(resample(data), std::clamp(sizes.viewTerms, 1, mostTerms));
    viewFactor = std::move(byView.right);

    terms.clear();
    for (int t = 0; t < viewFactor.rows; t++) {
        FloatMatrix square(resolution, resolution);
        // Unrolls a column into a square. The index has to match the order of rows in resample,
        // where theta runs fastest.
        for (int theta = 0; theta < resolution; theta++)
            for (int phi = 0; phi < resolution; phi++)
                square[theta][phi] = byView.left[theta + resolution * phi][t];
        const Factors byAxis = factoriser.factorise(square, std::clamp(sizes.halfTerms, 1, mostTerms));
        for (int s = 0; s < byAxis.right.rows; s++) {
            // Both sums start with a 0, so they have one entry more than there are cells, and cell
            // i lies between entries i and i + 1.
            Term& term = terms.emplace_back(Term{t, {0}, {0}});
            for (int i = 0; i < resolution; i++) {
                term.cdfTheta.push_back(term.cdfTheta.back() + byAxis.left[i][s]);
                term.cdfPhi.push_back(term.cdfPhi.back() + byAxis.right[s][i]);
            }
        }
    }
}

// The data over the lobe's density: a row for each cell of the square, a column for each view.
FloatMatrix ImportanceTables::resample(const MeasuredBitmap& data) {
    auto middleOf = [](int cell, int cells) { return (float(cell) + 0.5f) / float(cells); };
    FloatMatrix ratios(resolution * resolution, resolution * viewPhiRes);
    double brightest = 0;
    for (int column = 0; column < ratios.columns; column++) {
        // Polar angle by division, azimuth by remainder: getViewCell must number the views the
        // same way.
        const float cosine = middleOf(column / viewPhiRes, resolution);
        const Vector view = turnAboutZ({std::sqrt(1 - cosine * cosine), 0, cosine},
                                       middleOf(column % viewPhiRes, viewPhiRes));
        double sum = 0;
        int count = 0;
        for (int row = 0; row < ratios.rows; row++) {
            const LobeSample light = warpToLight(view, middleOf(row % resolution, resolution),
                                                 middleOf(row / resolution, resolution));
            // Cells whose light falls below the surface stay 0 and do not count in the mean.
            if (light.dir.z < 0 || !(light.pdf > 0)) continue;
            // What a ray drawn from the lobe alone would weigh; the mean of these tells how much
            // the view reflects.
            const float ratio = data.lookupBRDF(view, light.dir).maxComponentValue() / light.pdf;
            if (!std::isfinite(ratio)) continue;
            ratios[row][column] = std::max(ratio, 0.0f);
            sum += ratios[row][column];
            count++;
        }
        if (count) brightest = std::max(brightest, sum / count);
    }
    // If the brightest view has a mean of 4, this is 0.25. Black data gives 0 instead of a
    // division by almost nothing.
    normalisation = brightest > 1e-30 ? float(1 / brightest) : 0;
    return ratios;
}

// --- at a point

LobeSample ImportanceTables::warpToLight(const Vector& view, float u, float v) const {
    // Azimuths count from the view's, so turning view and light together leads to the same cell.
    const Vector half = sampleCosineLobe(lobeExponent, u, v + getViewTurn(view));
    const float cosine = dot(half, view);
    // Mirroring the view at the half vector spreads directions 4 * cosine times as wide, so the
    // density falls by that much. Density 0 marks a half vector that faces away from the view.
    return {half * (2 * cosine) - view,
            cosine < 1e-8f ? 0 : getCosineLobeDensity(lobeExponent, u) / (4 * cosine)};
}

int ImportanceTables::getViewCell(const Vector& view) const {
    return viewPhiRes * getCell(view.z, resolution) + getCell(getAzimuth(view), viewPhiRes);
}

float ImportanceTables::getTableDensity(int viewCell, float u, float v) const {
    const size_t theta = size_t(getCell(u, resolution)), phi = size_t(getCell(v, resolution));
    float here = 0, total = 0;
    for (const Term& term : terms) {
        here += viewFactor[term.viewTerm][viewCell] * (term.cdfTheta[theta + 1] - term.cdfTheta[theta]) *
                (term.cdfPhi[phi + 1] - term.cdfPhi[phi]);
        total += getWeight(term, viewCell);
    }
    // The cell count turns a cell's share into a density on the square: if all of 32 x 32 cells
    // are equal, 1/1024 times 1024 is 1, and the lobe is left as it is.
    return total > 0 ? here / total * float(resolution * resolution) : 0;
}

LobeSample ImportanceTables::sampleMeasured(const Vector& view, float termChoice, float uTheta,
                                            float uPhi) const {
    // Without terms there is nothing to choose from, and the indexing below would go wrong.
    if (terms.empty()) return {view, 1};
    const int cell = getViewCell(view);
    // Large enough because build limits both numbers of terms to mostTerms.
    std::array<float, mostTerms * mostTerms + 1> sums;
    sums[0] = 0;
    for (size_t i = 0; i < terms.size(); i++) sums[i + 1] = sums[i] + getWeight(terms[i], cell);
    // Weights 1 and 3 make the sums 0, 1, 4. A choice of 0.5 gives 2, which lies in the second
    // cell, so term 1 is taken.
    const float chosen = invertCdf({sums.data(), terms.size() + 1}, termChoice);
    const Term& term = terms[size_t(getCell(chosen, int(terms.size())))];

    const float u = invertCdf(term.cdfTheta, uTheta), v = invertCdf(term.cdfPhi, uPhi);
    LobeSample sample = warpToLight(view, u, v);
    // Counts all terms and not just the chosen one, since another could have led to the same
    // direction. If the view's weights are all 0, so is this, and the caller drops the ray.
    sample.pdf *= getTableDensity(cell, u, v);
    return sample;
}

float ImportanceTables::getDensity(const Vector& view, const Vector& light) const {
    const Vector half = normalize0(view + light);
    const float cosine = dot(half, light);
    if (cosine < 1e-8f || half.z <= 0) return 0;
    // Undoes the lobe's sampling: for exponent 1, a half vector with z = 0.5 came from u = 0.25.
    // The azimuth loses the turn that warpToLight added and is wrapped into one turn.
    const float u = std::pow(std::min(half.z, 1.0f), lobeExponent + 1),
                v = fraction(getAzimuth(half) - getViewTurn(view));
    return getCosineLobeDensity(lobeExponent, u) / (4 * cosine) * getTableDensity(getViewCell(view), u, v);
}

} // namespace KUtils
