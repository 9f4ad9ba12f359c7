// Textures stacked like the layers of an image editor, the first at the bottom, each with its mask, opacity
// and blend mode.

#include "plugins/common/textures/common_texture.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/texmax/blend_modes.h"
#include "plugins/texmax/formulas.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Stacks textures from the lowest up and gives colour, bounds and slope of the pile. frameBegin
// turns the parallel lists into layers, which the evaluating methods walk from first to last and
// frameEnd drops, so these need a frame in progress. Each step reads a layer, weighs it against
// the pile below with Overlap and makes the result the new pile. Colours stay straight in the
// loop, and alpha is multiplied in at the end at most. evalColor, getColorBounds and evalGradient
// follow the same steps, so a change to one usually has to be made in all three.
struct Layer {
    // The layer's straight colour. Its alpha is that of the texture, times mask and opacity.
    AColor read(KeloContext& ctx) const {
        // Applies only while the texture is read: the mask below is evaluated with the flag as the
        // caller had it.
        const Temporarily byAlpha(ctx.alphaCounts, ctx.alphaCounts || hasAlpha);
        const AColor c = texture(ctx);
        // A premultiplied colour is divided by its alpha, as blending works on straight colours:
        // 0.2 at alpha 0.5 becomes 0.4. At alpha 0 there is nothing to divide by.
        return AColor(c.alpha == 0 || isStraight ? c.color : c.color / c.alpha,
                      c.alpha * mask.alone(ctx).color.intensity() * opacity);
    }

    ColorInput texture, mask;
    BlendMode mode;
    float opacity;
    // Members are initialised in the order of their declaration, so texture has to stay above
    // these two, which ask it.
    bool isStraight = texture.isStraight(), hasAlpha = texture.alphaKind() != AlphaKind::unknown;
};

// How a layer and the colours below it share a point: in one part the layer shows alone, in another the
// colours below it, and in the third both are blended.
struct Overlap {
    // The three parts add up to cover. With both alphas at 0.5, cover is 0.75 and each part 0.25.
    Overlap(float layer, float base)
        : cover(layer + base * (1 - layer)),
          layerAlone(layer * (1 - base)),
          baseAlone(base * (1 - layer)),
          both(layer * base) {}

    // A mean weighted by the parts. Over an empty base only layerAlone is left, so the lowest
    // layer keeps its own colour whatever its mode.
    template<class Value> Value join(const Value& layer, const Value& base, const Value& blended) const {
        return cover == 0 ? Value() : (layer * layerAlone + base * baseAlone + blended * both) / cover;
    }

    float cover, layerAlone, baseAlone, both;
};

class TexLayeredMax : public CommonTexture {
public:
    using CommonTexture::CommonTexture;

    void describe(Parameters& table) {
        CommonTexture::describe(table);
        table.add("textures", textures, noDefault, "The layers, from the lowest up");
        table.add("masks", masks, noDefault, "How much of each layer shows: white shows all of it");
        // frameBegin casts these numbers straight to BlendMode, so the list has to keep the order
        // of that enum.
        table.add("blend_modes", modes, int(usualMode),
                  "How each layer is blended with those below it; without a mode it shows the mean of both",
                  "enum=(0:Normal; 1:Average; 2:Add; 3:Subtract; 4:Darken; 5:Multiply; 6:Color burn; "
                  "7:Linear burn; 8:Lighten; 9:Screen; 10:Color dodge; 11:Linear dodge; 12:Spotlight; "
                  "13:Spotlight blend; 14:Overlay; 15:Soft light; 16:Hard light; 17:Pin light; 18:Hard mix; "
                  "19:Difference; 20:Exclusion; 21:Hue; 22:Saturation; 23:Color; 24:Value)"_hint);
        table.add("opacities", opacities, 1, "The opacity of each texture");
        table.add("alpha", overallAlpha.texture, noDefault,
                  "Multiplies the color and the alpha of the result; 1 if there is none");
    }

    void frameBegin(KeloRenderer* renderer) override {
        CommonTexture::frameBegin(renderer);
        // The lists may be shorter than textures: with three textures and the single opacity 0.5,
        // the opacities become 0.5, 1, 1. Surplus entries are cut off. An empty texture slot is
        // skipped together with the mask, mode and opacity of the same index.
        masks.resize(textures.size());
        modes.resize(textures.size(), int(usualMode));
        opacities.resize(textures.size(), 1);
        layers.clear();
        for (size_t i = 0; i < textures.size(); i++)
            if (textures[i])
                layers.push_back(
                    {{{}, textures[i]}, {AColor(1, 1, 1, 1), masks[i]}, BlendMode(modes[i]), opacities[i]});
    }

    void frameEnd(KeloRenderer*) override { layers.clear(); }

private:
    static constexpr BlendMode usualMode = BlendMode::average;

    AColor evalColor(KeloContext& ctx, bool&) override {
        AColor stack;
        for (const Layer& layer : layers) {
            const AColor top = layer.read(ctx);
            const Overlap overlap(top.alpha, stack.alpha);
            stack =
                AColor(overlap.join(top.color, stack.color, blendLayer(top.color, stack.color, layer.mode)),
                       overlap.cover);
        }
        // Negative colours are cut off only here, so between the layers a blend may go below zero
        // and a later one may lift it again.
        const Color color = greater(stack, AColor()).color;
        if (CommonTexture::getAlphaKind() == AlphaKind::straight)
            return AColor(color, stack.alpha * overallAlpha(ctx));
        // For colour 0.8, alpha 0.5 and an overall alpha of 0.5 this gives colour 0.2 and alpha
        // 0.25. The straight result above keeps 0.8 beside the same alpha.
        return AColor(color * stack.alpha, stack.alpha) * overallAlpha(ctx);
    }

    AlphaKind findAlphaKind() override {
        AlphaKind kind = AlphaKind::unknown;
        // Goes over textures instead of layers, so the answer does not depend on a frame having
        // begun.
        for (TextureInterface* texture : textures) kind = mix(kind, ColorInput{{}, texture}.alphaKind());
        return kind;
    }

    // Follows evalColor with the ranges of all colours and alphas.
    void getColorBounds(AColor& min, AColor& max) override {
        Range<Color> stack{};
        Range<float> cover{};
        for (const Layer& layer : layers) {
            const auto [low, high] = layer.texture.bounds();
            const float divisor = layer.isStraight || high.alpha <= 0 ? 1 : high.alpha;
            const Range<Color> top = Range<Color>{low.color, high.color} * (1 / divisor);
            const Range<float> alpha =
                Range<float>{low.alpha, high.alpha} * getChannelRange(layer.mask.bounds()) * layer.opacity;

            // While nothing below can cover anything, the layer's range replaces that of the pile,
            // just as join then takes the layer alone.
            if (cover.max > 0) {
                Range<Color> blended = ofEnds(
                    top, stack, [&](const Color& a, const Color& b) { return blendLayer(a, b, layer.mode); });
                // From here on modes have their extremes also between the ends.
                if (layer.mode > BlendMode::multiply) blended = blended | Range<Color>::between(0, 1);
                // A layer that is opaque everywhere leaves no part where the base shows alone, so
                // the old range drops out. The layer's own range stays, for points where nothing
                // lies below.
                stack = alpha.min < 1 ? stack | top | blended : top | blended;
            } else
                stack = top;
            // Linear in each alpha, so the extremes lie at the ends: 0.2 to 0.5 over 0.4 to 1
            // gives 0.52 to 1.
            cover = ofEnds(alpha, cover, [](float a, float below) { return a + below * (1 - a); });
        }
        const Range<Color> visible{greater(stack.min, Color()), greater(stack.max, Color())};
        const Range<float> alpha = cover * overallAlpha.bounds();
        const bool isStraight = CommonTexture::getAlphaKind() == AlphaKind::straight;
        const Range<Color> colors = isStraight ? visible : visible * alpha;
        min = AColor(colors.min, alpha.min);
        max = AColor(colors.max, alpha.max);
    }

    // The slope of a blend is measured: how much does the blended colour change by a step down the slopes of
    // both its colours?
    Vector evalGradient(KeloContext& ctx, bool&) override {
        constexpr float step = 0.1f;
        AColor stack;
        Vector slope;
        for (const Layer& layer : layers) {
            const AColor top = layer.read(ctx);
            const Color blended = blendLayer(top.color, stack.color, layer.mode);
            const Vector topSlope = layer.texture.gradient(ctx);
            Vector blendedSlope;
            for (int i = 0; i < 3; i++) {
                // Both colours take the same small step along axis i. If the blend multiplies 0.8
                // by 0.5 and both slopes are 0.5, that is 0.4 against 0.75 * 0.45 = 0.3375, a
                // slope of 0.625.
                const Color lower = blendLayer(saturated(top.color - Color(step * topSlope[i])),
                                               saturated(stack.color - Color(step * slope[i])), layer.mode);
                blendedSlope[i] = (blended.intensity() - lower.intensity()) / step;
            }
            const Overlap overlap(top.alpha, stack.alpha);
            // The weights count as constant here. The pile's colour must not be replaced before
            // blendedSlope is measured, since that needs the colours below this layer.
            slope = overlap.join(topSlope, slope, blendedSlope);
            stack = AColor(overlap.join(top.color, stack.color, blended), overlap.cover);
        }
        // evalColor shows black for a negative colour, and black is flat.
        return stack.color.intensity() < 0 ? Vector() : slope;
    }

    std::vector<TextureInterface*> textures, masks;
    std::vector<int> modes;
    std::vector<float> opacities;
    FloatInput overallAlpha{1};
    std::vector<Layer> layers;
};

} // namespace

KeloPluginDesc& texLayeredMax() {
    static PluginType<TexLayeredMax> type("TexLayeredMax", 2008072702, {TextureInterface::ID});
    return type;
}
