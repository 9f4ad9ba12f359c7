// Fluids without voxels: a shape that fills the container, and the product of two fluids.

#include "plugins/common/textures/texture.h"
#include "plugins/texnodes/fluid.h"

#include <kelo/library.h>

#include <numbers>

using namespace KUtils;

namespace {

// Gives fluid values by calculation, from a fixed shape or from other fluids. The first class
// picks a formula by a number and blends its borders with one edge setting; the inside test and
// the clamping happen in getFluidValue, so the formulas themselves may go above 1. The second
// class multiplies the values of two fluids, which it looks up again at each frameBegin; before
// that it acts as if it had none. The functions at the end hand both classes to the plugin
// library.
class TexMayaFluidProcedural : public WithInterfaces<KeloPlugin, MayaFluidTextureInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.add(
            "type", shape, fallsAlongX,
            "0 : constant(1.0); 1 : X gradient; 2 : Y gradient; 3 : Z gradient; 4 : center gradient; 5 : -X "
            "gradient; 6 : -Y gradient; 7 : -Z gradient; 8 : sphere; 9 : cube; 10 : cone; 11 : double cone;");
        table.add("edge_fade_out", edge, 0,
                  "Since the cube drop-off shape is computed a little differently, we need this here for "
                  "this particular case.");
    }

    float getFluidValue(const TracePoint& p, double) override {
        // Faces count as inside. The test must come before getShape: outside, 0.5 - x could be
        // negative, and fade would raise a negative number to a fractional power.
        const bool inside = std::abs(p.x) <= 0.5 && std::abs(p.y) <= 0.5 && std::abs(p.z) <= 0.5;
        return inside ? saturated(getShape(Vector(p))) : 0;
    }
    void getFluidValueRange(float& min, float& max) override {
        min = 0;
        max = 1;
    }

private:
    // The order carries meaning: the numbers are those of the "type" parameter, and getShape
    // subtracts the first of each run of three to get an axis, so risesAlongY - risesAlongX is 1,
    // the y axis.
    enum Shape : int {
        constant,
        fallsAlongX,
        fallsAlongY,
        fallsAlongZ,
        fallsOutwards,
        risesAlongX,
        risesAlongY,
        risesAlongZ,
        sphere,
        cube,
        cone,
        doubleCone
    };

    // An edge of 0 makes the exponent 0 and the result 1 everywhere; 0.5 gives a straight ramp;
    // 0.75 gives the power 3, so halfway through the box the value is 0.125.
    float fade(float t) const { return std::pow(t, edge / (1 - edge)); }
    float soften(float t) const {
        // A half sine wave from 0 at the border to 1 at the depth that edge sets. With edge 0.5
        // and t 0.375, (1 - 0.75) / 0.5 is 0.5, the middle of the wave, and gives 0.5. Zero is
        // handled apart because edge is a divisor.
        return edge == 0 ? 1 : (std::sin((saturated((1 - 2 * std::abs(t)) / edge) - 0.5f) * pi) + 1) / 2;
    }
    // How deep a point lies in the cone that opens along z, twice as long as its radius.
    static float getConeDepth(const Vector& p) {
        constexpr float halfAngle = 0.463648f;
        const float angle = std::acos(p.z / p.length());
        // The sine times the length is the distance to the slanted side. On the axis at length 0.5
        // that is about 0.224, which the factor turns into 0.56.
        return angle > halfAngle ? 0 : std::sin(halfAngle - angle) * p.length() * 2.5f;
    }

    float getShape(const Vector& p) const {
        switch (shape) {
        case constant:
            return 1;
        case fallsAlongX:
        case fallsAlongY:
        case fallsAlongZ:
            return fade(0.5f - p[shape - fallsAlongX]);
        case fallsOutwards:
            // Reaches 0 at the distance of the middle of a box edge, so the corners, at 0.866, are
            // empty.
            return p.length() > 0.707f ? 0 : 1 - std::numbers::sqrt2_v<float> * p.length();
        case risesAlongX:
        case risesAlongY:
        case risesAlongZ:
            return fade(0.5f + p[shape - risesAlongX]);
        case sphere:
            return soften(p.length());
        case cube:
            return soften(p.x) * soften(p.y) * soften(p.z);
        case cone:
            // The shift puts the tip on the face at z = -0.5. The centre of the box gets about
            // 1.12, which the caller cuts to 1.
            return 2 * getConeDepth({p.x, p.y, p.z + 0.5f});
        case doubleCone:
            // Mirroring z makes two cones whose tips meet in the centre.
            return getConeDepth(Vector(p.x, p.y, std::abs(p.z)) * 2);
        default:
            return 0;
        }
    }

    int shape;
    float edge;
};

class TexMayaFluidCombined : public WithInterfaces<KeloPlugin, MayaFluidTextureInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.add("tex1", plugins[0], MayaFluidTextureInterface::ID,
                  "The first texture. Should support the EXT_MAYA_FLUID_TEXTURE interface.");
        table.add("tex2", plugins[1], MayaFluidTextureInterface::ID,
                  "The second texture. Should support the EXT_MAYA_FLUID_TEXTURE interface.");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloPlugin::frameBegin(renderer);
        for (int i = 0; i < 2; i++) fluids[i] = queryInterface<MayaFluidTextureInterface>(plugins[i]);
    }

    // Data and resolution both come from the first fluid, so that they fit each other; the second
    // one affects only the values.
    FloatList getFloatData() override { return fluids[0] ? fluids[0]->getFloatData() : FloatList(); }
    ColorList getColorData() override { return fluids[0] ? fluids[0]->getColorData() : ColorList(); }
    void getResolution(int& x, int& y, int& z, double time) override {
        x = y = z = 0;
        if (fluids[0]) fluids[0]->getResolution(x, y, z, time);
    }

    float getFluidValue(const TracePoint& p, double time) override {
        float product = 1;
        // A missing fluid counts as 1 and leaves the other unchanged; with both missing the value
        // is 1.
        for (auto* fluid : fluids)
            if (fluid) product *= fluid->getFluidValue(p, time);
        return product;
    }
    void getFluidValueRange(float& min, float& max) override {
        min = max = 1;
        for (auto* fluid : fluids) {
            // A missing fluid enters the range as 0 to 1, which is wider than the 1 it gives as a
            // value.
            float low = 0, high = 1;
            if (fluid) fluid->getFluidValueRange(low, high);
            min *= low;
            max *= high;
        }
    }

private:
    PluginBase* plugins[2];
    MayaFluidTextureInterface* fluids[2] = {};
};

} // namespace

KeloPluginDesc& texMayaFluidProcedural() {
    static PluginType<TexMayaFluidProcedural> type("TexMayaFluidProcedural", 0x77CED086,
                                                   {MayaFluidTextureInterface::ID});
    return type;
}

KeloPluginDesc& texMayaFluidCombined() {
    static PluginType<TexMayaFluidCombined> type("TexMayaFluidCombined", 0x77CEF731,
                                                 {MayaFluidTextureInterface::ID});
    return type;
}
