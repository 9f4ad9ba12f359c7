// A plain weave: two u threads and two v threads in every unit square, round, and darker where they dive
// under each other.

#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Finds which thread is on top at a point and how brightly it shows, then blends its colour over
// the gap colour. evalAt first bends and shakes the coordinates and thins the threads, and passes
// the fractional position with both widths to findThread. The Thread that comes back picks the
// colour input by isU, while its weight says how much of that colour replaces the gap. A weight of
// 0 is pure gap, which is also the answer where no thread lies.
struct Thread {
    bool isU = false;
    float weight = 0;
};

// Finds the thread that lies on top at (u, v) in the unit square. Along each axis threads begin at 0 and at
// 0.5; u threads are hu wide, v threads hv.
Thread findThread(float u, float v, float hu, float hv) {
    // The first factor is the round profile across the thread, the second fades it to 0 at both
    // ends of its visible stretch, where it dives. With both widths 0.375, across 0.1875 and along
    // 0.3125 give the full weight of 1. A width that makes length 0 gives no finite weight and
    // counts as gap.
    auto shade = [&](bool isU, float across, float along) {
        const float radius = (isU ? hu : hv) / 2, length = 1 - (isU ? hv : hu),
                    fromAxis = (radius - across) / radius;
        const float weight = std::sqrt(1 - fromAxis * fromAxis) * std::sin(along / length * pi);
        return Thread{isU, std::isfinite(weight) ? weight : 0};
    };
    const bool onUpperV = v >= 0.5f && v < 0.5f + hv;
    // The order of these tests decides who is on top at a crossing. The lower v thread covers the
    // first u thread and dives under the second; the upper one does the reverse. Stretches run on
    // across the square's border: with hu 0.375, along is 0.125 both at u = 1 in the last shade
    // call and at u = 0 here.
    if (u < 0.5f && v < hv) return shade(false, v, u + 0.5f - hu);
    if (u < 0.5f && u < hu) return shade(true, u, v - hv);
    if (onUpperV) return shade(false, v - 0.5f, u - hu);
    if (u >= 0.5f && u < 0.5f + hu) return shade(true, u - 0.5f, v < 0.5f ? v + 0.5f - hv : v - (0.5f + hv));
    if (v < hv) return shade(false, v, u - (0.5f + hu));
    return {};
}

class TexCloth : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        table.add("gap_color", gap.texture, noDefault,
                  "The color between the threads; black if there is none");
        table.add("u_color", uColor.texture, noDefault, "The color of the u threads; white if there is none");
        table.add("v_color", vColor.texture, noDefault, "The color of the v threads; black if there is none");
        table.add("u_width", uWidth.texture, noDefault,
                  "The width of the u threads (0 to 1); 0.75 if there is none");
        table.add("v_width", vWidth.texture, noDefault,
                  "The width of the v threads (0 to 1); 0.75 if there is none");
        table.add("u_wave", uWave.texture, noDefault, "How far the u threads swing to their sides");
        table.add("v_wave", vWave.texture, noDefault, "How far the v threads swing to their sides");
        table.add("randomness", randomness.texture, noDefault, "How far the threads stray by chance");
        table.add("width_spread", widthSpread.texture, noDefault, "How much the width of the threads varies");
        table.add("bright_spread", brightSpread.texture, noDefault,
                  "How much the brightness of the threads varies (0 to 1)");
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        // Tiny and negative amounts become exactly 0, so that the noise calls below can be
        // skipped.
        auto amountOf = [&](const FloatInput& input) {
            const float amount = input(ctx);
            return amount > 1e-5f ? amount : 0;
        };
        const float shake = amountOf(randomness), fade = amountOf(brightSpread),
                    thinning = amountOf(widthSpread);
        const float n = shake || fade ? noise->noise({}, uvw.x, uvw.y, 0) : 0;
        const float u = uvw.x - std::sin(2 * pi * uvw.y) * uWave(ctx) + n * shake;
        const float v = uvw.y + std::sin(2 * pi * uvw.x) * vWave(ctx) + n * shake;
        // What the u threads do not lose in width, the v threads lose. With noise 0.5 and a spread
        // of 0.2, u threads lose 0.15 and v threads 0.05.
        const float uThinning =
            thinning ? thinning * (noise->noise({}, 0.2 * uvw.x, 0.2 * uvw.y, 0) + 1) / 2 : 0;

        // Halved because a unit square holds two threads each way.
        const Thread thread = findThread(fraction(u), fraction(v), (uWidth(ctx) - uThinning) / 2,
                                         (vWidth(ctx) - (thinning - uThinning)) / 2);
        // Fading moves a thread towards the gap colour, not towards black: fade 0.4 and n 0.5
        // leave 0.7 of its weight.
        return getMix(ctx, gap, thread.isU ? uColor : vColor, thread.weight * (1 - fade * (n + 1) / 2));
    }
    AlphaKind findAlphaKind() override {
        return mix(mix(gap.alphaKind(), uColor.alphaKind()), vColor.alphaKind());
    }

    void getBounds(AColor& min, AColor& max) override {
        (gap.bounds() | uColor.bounds() | vColor.bounds()).get(min, max);
    }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient(ctx, p);
    }

    ColorInput gap{AColor(0, 0, 0, 1)}, uColor{AColor(1, 1, 1, 1)}, vColor{AColor(0, 0, 0, 1)};
    FloatInput uWidth{0.75f}, vWidth{0.75f}, uWave, vWave, randomness, widthSpread, brightSpread;
};

KeloPluginDesc& texCloth() {
    static PluginType<TexCloth> type("TexCloth", 200505130, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexCloth", "Cloth Texture plugin for Kelo", texCloth)
