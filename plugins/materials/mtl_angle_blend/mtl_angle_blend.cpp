// One material gives way to another as the angle between the ray and the normal grows. The ray points at the
// surface: on the front that angle is beyond 90 degrees unless the direction is flipped.

#include "plugins/common/materials/wrapping.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// The values are the numbers that users enter for blend_function, so the order must not change.
enum BlendFunction : int { linear, normalDistribution, sigmoid, gompertz, cubeRoot, cubic, cubicPolynomial };

// The share of the second material, t of the way through the blend. Some curves leave 0 to 1.
float getBlendWeight(int function, float t) {
    switch (function) {
    case linear:
        return t;
    case normalDistribution: {
        const float bell = std::exp(-(1 - t) * (1 - t) / 2) / std::sqrt(2 * pi);
        return t < 1 ? bell : 1 - bell;
    }
    case sigmoid:
        // Runs from 0.018 at t = 0 to 0.88 at t = 1, and passes one half at t = 2/3.
        return 1 / (1 + std::exp(4 - 6 * t));
    case gompertz:
        // Runs from about 0.02 to 0.74, so the first material still has a share at the stop angle.
        return 2 * std::exp(-std::exp(1.5f - 1.5f * t));
    case cubeRoot:
        // Starts at 0, reaches one half at t = 0.25 and ends near 0.79.
        return 0.5f * std::pow(4 * t, 0.333333f);
    case cubic: {
        // u runs from -2 to 2, so the weight runs from -7 to 9. It lies within 0 to 1 just for t
        // from 0.25 to 0.5.
        const float u = 2 * (2 * t - 1);
        return u * u * u + 1;
    }
    case cubicPolynomial: {
        // u runs from -5 to 5, which gives exactly 0 and 1 at the ends (0.004 x 250) and 0.4 in
        // the middle.
        const float u = 10 * t - 5;
        return 0.004f * (u * u + u * u * u + 100);
    }
    default:
        // A number outside the list mixes the two evenly.
        return 0.5f;
    }
}

class MtlAngleBlend : public WithSamplers<NumberedMaterial, LayeredBSDF> {
public:
    using WithSamplers::WithSamplers;

    void describe(Parameters& table) {
        table.add("mtl_one", one.plugin, MaterialInterface::ID, "the first material to be blended");
        table.add("mtl_two", two.plugin, MaterialInterface::ID, "the second material to be blended");
        table.add("start_angle", startAngle, 25,
                  "angle where blending begins ( degrees ) - anything before this will be material one only");
        table.add("stop_angle", stopAngle, 75,
                  "angle where blending ends ( degrees ) - anything after this will be material two only");
        table.add("blend_function", function, 0,
                  "The function to use to blend the materials. 0:Linear 1:Normal Distribution 2:Sigmoid "
                  "3:Gompertz 4:Cube Root 5:Cubic 6: Cubic Polynomial");
        table.add("flip_view_dir", flipsView, false,
                  "true: a surface that faces the camera has the angle 0; false: it has the angle 180");
    }

    void frameBegin(KeloRenderer* renderer) override {
        NumberedMaterial::frameBegin(renderer);
        one.frameBegin();
        two.frameBegin();
    }

    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        // Both parts are required, even at angles where one alone would be drawn.
        if (!one.bsdf || !two.bsdf) return nullptr;
        const float angle = viewAngle(ctx);
        // Outside the blend the part's own sampler is returned as it is, with no layered sampler
        // around it.
        if (angle < startAngle) return one.newBSDF(ctx, flags);
        if (angle > stopAngle) return two.newBSDF(ctx, flags);

        LayeredBSDF* both = newSampler();
        // Leaving before either part has made a sampler means there is nothing to give back.
        if (!both) return nullptr;
        // With the defaults of 25 and 75, an angle of 60 gives t = 0.7. Equal limits get here just
        // when the angle equals both, and the fixed half avoids 0 / 0. With the limits reversed,
        // one of the two returns above has already been taken.
        const float t = stopAngle > startAngle ? (angle - startAngle) / (stopAngle - startAngle) : 0.5f;
        both->setNumBSDFs(ctx, 2, 0);
        const Color shareOfTwo(getBlendWeight(function, t));
        BSDFSampler* const first = one.newBSDF(ctx, flags);
        // The colour of layer 0 is what it leaves to the layer behind it, hence the share of the
        // second material. The first sampler must exist by now, because getShareBeside needs it to
        // work out the weight of layer 1.
        both->setBSDF(0, first, shareOfTwo, 0);
        both->setBSDF(1, two.newBSDF(ctx, flags), getShareBeside(ctx, first, shareOfTwo), 0);
        return both;
    }
    // Either part may be the one that a ray meets, so both have to be opaque.
    bool blocksAllLight() override { return one.blocksAllLight() && two.blocksAllLight(); }

private:
    float viewAngle(const KeloContext& ctx) const { // degrees
        const float cosine = dot(flipsView ? -ctx.rayDir : ctx.rayDir, normalize0(ctx.normal));
        // Rounding can push the dot product of two unit vectors slightly past 1, where acos gives
        // NaN and both angle tests in newBSDF would fail. Seen head on, a front surface gives 180,
        // or 0 with flip_view_dir.
        return std::acos(std::clamp(cosine, -1.0f, 1.0f)) * (180 / pi);
    }
    std::vector<SubMaterial> getParts() const override { return {one, two}; }
    void finish(KeloContext& ctx, LayeredBSDF& both) override { giveBackPair(ctx, both); }

    SubMaterial one, two;
    float startAngle, stopAngle;
    int function;
    bool flipsView;
};

KeloPluginDesc& mtlAngleBlend() {
    static PluginType<MtlAngleBlend> type("MtlAngleBlend", 0x77A211E2, {MaterialInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("MtlAngleBlend", "A material that blends between two other materials based on angles",
                    mtlAngleBlend)
