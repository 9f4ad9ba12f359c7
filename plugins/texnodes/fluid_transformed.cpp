// A fluid as a texture: its container placed in the world, its value scaled and roughened by a noise.

#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"
#include "plugins/texnodes/fluid.h"
#include "plugins/texnodes/moved_context.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

// Turns a fluid into a texture by taking each hit point into the container's space and asking the
// fluid there. frameBegin must run first, as it finds the fluid and inverts the transformation
// that inContainer uses. The float result is scaled and, if wanted, multiplied by a factor made
// from the noise; the colour is passed on without either. getNoise moves the context for the
// length of one call to the noise texture, and the bounds repeat the float calculation on ranges.
class TexMayaFluidTransformed : public WithInterfaces<KeloTextureFloat, TextureInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.add("object_to_world", toWorld, inWorld(),
                  "The transformation from object(texture) space to world space.");
        table.add("fluid_tex", fluidPlugin, MayaFluidTextureInterface::ID,
                  "The base texture. Should support the EXT_MAYA_FLUID_TEXTURE interface.");
        table.add("fluid_value_scale", scale, 1, "Multiplier for the value taken from fluid_tex.");
        table.add("noise_tex_on", usesNoise, false, "Is the built-in noise enabled ?");
        table.add("noise_tex", noise.texture, noDefault, "The fluid's built-in noise.");
        table.add("noise_gain", noiseGain.texture, 0,
                  "Tells how much of the noise should be blended with the grid/gradient values.");
        table.add("noise_size", containerSize, 1, "The size of the fluid container.");
        table.add("dynamic_offset_x", offset.x, 0, "The x dynamic offset of the fluid container.");
        table.add("dynamic_offset_y", offset.y, 0, "The y dynamic offset of the fluid container.");
        table.add("dynamic_offset_z", offset.z, 0, "The z dynamic offset of the fluid container.");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloTextureFloat::frameBegin(renderer);
        fluid = queryInterface<MayaFluidTextureInterface>(fluidPlugin);
        toContainer = inverse0(toWorld.m);
    }

    float getTexFloat(KeloContext& ctx) override {
        // Without a fluid the value is 0, and the noise is then skipped as well.
        const float value =
            fluid ? fluid->getFluidValue(inContainer(ctx, ctx.hitPoint), ctx.time) * scale : 0;
        // The noise only multiplies, so it is not worth evaluating where the value is practically
        // 0. The gain stays 0 when noise is off, which returns the plain value below.
        const float gain = usesNoise && noise && std::abs(value) > 1e-6f ? noiseGain(ctx) : 0;
        return std::abs(gain) <= 1e-6f ? value : value * roughen(getNoise(ctx), gain);
    }
    void getTexFloatBounds(float& min, float& max) override {
        const Range<float> outside{0, 0};
        Range<float> bounds = outside;
        if (fluid) fluid->getFluidValueRange(bounds.min, bounds.max);
        bounds = bounds * scale;
        if (usesNoise && noise) {
            const Range<AColor> colors = noise.bounds();
            const Range<float> values{colors.min.color.intensity(), colors.max.color.intensity()};
            const Range<float> gains = noiseGain.bounds(), whole{1, 1};
            // The factor bends at gain 1, where the second term of roughen stops falling, so the
            // ends of the gain range are not enough. With noise 0.2 and gains from 0 to 2 the ends
            // give 1 and 0.4, but gain 1 gives 0.2.
            bounds = bounds * (ofEnds(values, gains, roughen) | ofEnds(values, whole, roughen));
        }
        (bounds | outside).get(min, max);
    }

    AColor getTexColor(KeloContext& ctx) override {
        return AColor(fluid ? fluid->getFluidColor(inContainer(ctx, ctx.hitPoint), ctx.time) : Color());
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        // Set first, so that a missing fluid leaves black for both bounds.
        min = max = AColor(Color());
        if (fluid) fluid->getFluidColorRange(min.color, max.color);
    }

private:
    // Blends from 1 towards the noise, then amplifies it: noise 0.6 gives 0.9 at gain 0.25, 0.6 at
    // gain 1 and 1.2 at gain 2.
    static float roughen(float noise, float gain) { return noise * gain + std::max(0.0f, 1 - gain); }

    TracePoint inContainer(KeloContext& ctx, const TracePoint& point) const {
        // An instance that knows its object space takes precedence over the object_to_world
        // parameter, which serves only where there is none.
        auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance);
        return object ? TracePoint(object->worldToObjectPoint(ctx, point))
                      : toContainer * (point - toWorld.offs);
    }

    // The noise does not move along with the container.
    float getNoise(KeloContext& ctx) const {
        // Must be worked out before the instance is cleared below, since inContainer reads it from
        // the context. The offset is added only for points that have an instance.
        const Vector p(inContainer(ctx, ctx.shadeInstance ? ctx.hitPoint + offset : ctx.hitPoint));
        // Puts the flags, hit point and instance back when the function returns, after the noise
        // has been evaluated.
        const MovedContext moved(ctx);
        ctx.shadeInstance = nullptr;
        // Only a list of exactly three numbers scales the point: a size of 4 along x takes 0.25 to
        // 1. Taking away the scene offset means that the hit point plus that offset is the wanted
        // position.
        ctx.hitPoint = TracePoint(containerSize.size() == 3 ? mul(Vector(containerSize.data()), p) : p) -
                       ctx.renderer->getFrameData()->getSceneOffset();
        return noise(ctx).color.intensity();
    }

    TraceTransform toWorld;
    // The inverse of the matrix part of toWorld alone; the translation is subtracted before it is
    // applied.
    Matrix toContainer;
    PluginBase* fluidPlugin;
    MayaFluidTextureInterface* fluid = nullptr;
    float scale;
    bool usesNoise;
    ColorInput noise;
    FloatInput noiseGain;
    std::vector<float> containerSize;
    Vector offset;
};

} // namespace

KeloPluginDesc& texMayaFluidTransformed() {
    static PluginType<TexMayaFluidTransformed> type("TexMayaFluidTransformed", 0x77CED087,
                                                    {TextureFloatInterface::ID});
    return type;
}
