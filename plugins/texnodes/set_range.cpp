// Carries a colour from one range into another, channel by channel, and beyond its ends too.

#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"
#include "plugins/texnodes/colors.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

constexpr float wideRange = 1e6f; // taken for the width of a range whose ends are equal

// Each channel is handled by itself: its place between oldMin and oldMax is found first, and that
// place is then carried over to newMin and newMax. The bounds follow the same two steps with
// ranges.
class TexSetRange : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("value", value.texture, noDefault, "The color");
        table.add("oldMin", oldMin.texture, noDefault, "The color that becomes newMin");
        table.add("oldMax", oldMax.texture, noDefault, "The color that becomes newMax");
        table.add("newMin", newMin.texture, noDefault, "What oldMin becomes");
        table.add("newMax", newMax.texture, noDefault, "What oldMax becomes");
        table.addOutput("color", *this, "The resulting color");
    }

    AColor getTexColor(KeloContext& ctx) override {
        const AColor oldLow = oldMin(ctx), newLow = newMin(ctx);
        // Equal ends would divide by zero. With both at 2, a value of 3 lands at 1/1000000 of the
        // way, so the result stays close to newMin.
        const AColor width = each(oldMax(ctx), oldLow,
                                  [](float high, float low) { return high == low ? wideRange : high - low; });
        // With an old range of 0 to 2 and a new one of 10 to 20, the value 0.5 lies at 0.25 and
        // becomes 12.5. Nothing is clamped, so 3 lies at 1.5 and becomes 25.
        return opaque(newLow + (newMax(ctx) - newLow) * each(value(ctx) - oldLow, width, std::divides()));
    }

    void getTexColorBounds(AColor& min, AColor& max) override {
        min = max = AColor(Color());
        for (int i = 0; i < 3; i++) {
            auto of = [i](const ColorInput& input) {
                return convertEnds(input.bounds(), [i](const AColor& c) { return c.color[i]; });
            };
            // The widening must match getTexColor: if both old ends are constantly 2, high becomes
            // 1000002 and the width 1e6.
            const Range<float> low = of(oldMin);
            Range<float> high = of(oldMax);
            for (float* end : {&high.max, &high.min})
                for (float other : {low.max, low.min})
                    if (*end == other) *end += wideRange;
            const Range<float> width = high - low;
            // Old minima from 0 to 2 and maxima from 1 to 3 allow widths from -1 to 3. Near zero
            // the quotient has no limit, so only a width that keeps its sign may be divided by.
            const bool mayVanish = width.min <= 0 && width.max >= 0;
            const Range<float> place =
                mayVanish ? Range<float>::unbounded() : ofEnds(of(value) - low, width, std::divides());
            mixedBounds(of(newMin), of(newMax), place).get(min.color[i], max.color[i]);
        }
    }

private:
    ColorInput value, oldMin, oldMax, newMin, newMax;
};

} // namespace

KeloPluginDesc& texSetRange() {
    static PluginType<TexSetRange> type("TexSetRange", 0x77B0E90D, {TextureInterface::ID});
    return type;
}
