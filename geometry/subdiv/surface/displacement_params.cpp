/*
 * Settles how far and how finely a mesh is displaced in a frame, and turns texture colours into
 * displacements. The range computed here is a promise to the rest of the code: finish clamps to
 * it, so bounds made from it hold. Whoever changes textures, amount or shift has to compute it
 * again.
 */
#include "geometry/subdiv/surface/displacement_params.h"

namespace KUtils {

void DisplacementParams::resolve(const KeloParams::DefaultDisplacementParams& globals) {
    if (useGlobals) {
        viewDependent = globals.viewDependent;
        edgeLength = globals.edgeLength;
        maxSubdivs = globals.maxSubdivs;
        // Amount and shift are scaled, not replaced, and by the same factor: 2 and 1 with a global
        // amount of 3 become 6 and 3.
        amount *= globals.amount;
        shift *= globals.amount;
    }
    constexpr float smallestPixelPart = 0.25f; // pictures show nothing finer
    // The lower limit also keeps the division by edgeLength away from zero.
    edgeLength = std::max(edgeLength, viewDependent ? smallestPixelPart : 0.001f);
    computeTextureRange();
}

void DisplacementParams::turnOff() {
    colorTexture = nullptr;
    floatTexture = nullptr;
    shift = 0;
    waterLevel = noWater;
    vectorMode = scalarMode;
    displace2d = false;
    computeTextureRange();
}

Vector DisplacementParams::toDisplacement(const Color& c) const {
    switch (vectorMode) {
    case scalarMode:
        return {0, 0, (c.r + c.g + c.b) / 3};
    case centredTangentMode:
        // A red or green of 0.5 means no sideways movement, 0 means -1 and 1 means 1. Blue is not
        // centred.
        return {2 * c.r - 1, 2 * c.g - 1, c.b};
    case absoluteTangentMode:
        return {c.r, c.b, c.g};
    case objectSpaceMode:
        return {c.r, c.g, c.b};
    default:
        return {};
    }
}

Vector DisplacementParams::getDisplacement(KeloContext& ctx) const {
    if (colorTexture) return toDisplacement(colorTexture->getTexColor(ctx).color);
    return {0, 0, floatTexture ? floatTexture->getTexFloat(ctx) : 0};
}

void DisplacementParams::computeTextureRange() {
    Vector low, high;
    if (colorTexture) {
        AColor darkest(Color(), 0), brightest(Color::white(), 1);
        if (!useBounds) colorTexture->getTexColorBounds(darkest, brightest);
        // No mode lets a component fall as a channel rises, so the darkest and brightest colours
        // give the lowest and highest displacements.
        low = toDisplacement(useBounds ? minBound : darkest.color);
        high = toDisplacement(useBounds ? maxBound : brightest.color);
    } else if (floatTexture && useBounds) {
        low.z = std::min({minBound.r, minBound.g, minBound.b});
        high.z = std::max({maxBound.r, maxBound.g, maxBound.b});
    } else if (floatTexture) {
        high.z = 1;
        floatTexture->getTexFloatBounds(low.z, high.z);
    }
    constexpr float unbounded = 1e12f; // textures answer 1e18, and others may have scaled that down
    knowsRange = true;
    for (int i = 0; i < 3 && !useBounds; i++) {
        // Written so that NaN fails the test as well and the guess replaces it.
        if (high[i] - low[i] >= 0 && high[i] - low[i] < unbounded) continue;
        low[i] = colorTexture ? toDisplacement(Color())[i] : 0;
        high[i] = 1;
        knowsRange = false;
    }
    // A negative amount turns the order round: 0 to 1 times -2 must become -2 to 0.
    if (amount < 0) std::swap(low, high);
    minimum = low * amount + Vector(0, 0, shift);
    maximum = high * amount + Vector(0, 0, shift);
}

void DisplacementParams::addToRange(const Vector& displacement) {
    const Vector d = displacement * amount + Vector(0, 0, shift);
    for (int i = 0; i < 3; i++) {
        minimum[i] = std::min(minimum[i], d[i]);
        maximum[i] = std::max(maximum[i], d[i]);
    }
}

Vector DisplacementParams::finish(const Vector& displacement) const {
    Vector d = displacement * amount + Vector(0, 0, shift);
    // NaN fails both comparisons and ends as the minimum.
    for (int i = 0; i < 3; i++) d[i] = d[i] > maximum[i] ? maximum[i] : d[i] > minimum[i] ? d[i] : minimum[i];
    return d;
}

} // namespace KUtils
