#include "geometry/subdiv/surface/displacement_params.h"

namespace KUtils {

void DisplacementParams::resolve(const KeloParams::DefaultDisplacementParams& globals) {
    if (useGlobals) {
        viewDependent = globals.viewDependent;
        edgeLength = globals.edgeLength;
        maxSubdivs = globals.maxSubdivs;
        amount *= globals.amount;
        shift *= globals.amount;
    }
    edgeLength = std::max(edgeLength, 0.001f);
    computeTextureRange();
}

Vector DisplacementParams::toDisplacement(const Color& c) const {
    switch (vectorMode) {
    case scalarMode:
        return {0, 0, (c.r + c.g + c.b) / 3};
    case centredTangentMode:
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
        low = toDisplacement(useBounds ? minBound : darkest.color);
        high = toDisplacement(useBounds ? maxBound : brightest.color);
    } else if (floatTexture && useBounds) {
        low.z = std::min({minBound.r, minBound.g, minBound.b});
        high.z = std::max({maxBound.r, maxBound.g, maxBound.b});
    } else if (floatTexture) {
        high.z = 1;
        floatTexture->getTexFloatBounds(low.z, high.z);
    }
    if (!useBounds && low.z > high.z) { // the texture does not know
        low = colorTexture ? toDisplacement(Color()) : Vector();
        high = colorTexture ? toDisplacement(Color::white()) : Vector(0, 0, 1);
    }
    if (amount < 0) std::swap(low, high);
    minimum = low * amount + Vector(0, 0, shift);
    maximum = high * amount + Vector(0, 0, shift);
}

Vector DisplacementParams::finish(const Vector& displacement) const {
    Vector d = displacement * amount + Vector(0, 0, shift);
    for (int i = 0; i < 3; i++) d[i] = d[i] > maximum[i] ? maximum[i] : d[i] > minimum[i] ? d[i] : minimum[i];
    return d;
}

} // namespace KUtils
