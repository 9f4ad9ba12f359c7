/*
 * Registers the inputs that the textures of this folder share, and carries a computed blend value
 * through an optional curve. A CurvedTexture hands its value to reshape, which stores it for the
 * thread and then asks the CurveDetour for the result. The detour either reads that value back
 * through its output or takes the curve input, so renderBegin must have made the storage first.
 */
#include "plugins/texmax/ostrel/ostrel_texture.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

void ColorSlot::describe(Parameters& table, std::span<ColorSlot> slots) {
    constexpr struct {
        const char *name, *description;
    } colors[] = {{"noise_color1", "noise color 1"},
                  {"noise_color2", "noise color 2"},
                  {"noise_color3", "noise color 3"}},
      maps[] = {{"noise_map1", "noise map 1"}, {"noise_map2", "noise map 2"}, {"noise_map3", "noise map 3"}};
    // The name tables have three entries, so a longer span would read past them. Colours are
    // registered before maps, hence the two loops.
    for (size_t i = 0; i < slots.size(); i++)
        table.add(colors[i].name, slots[i].color, Color(0, 0, 0), colors[i].description);
    for (size_t i = 0; i < slots.size(); i++)
        table.add(maps[i].name, slots[i].map, noDefault, maps[i].description);
}

Range<AColor> ColorSlot::boundsOf(std::span<const ColorSlot> slots) {
    Range<AColor> bounds = Range<AColor>::between(0, 1);
    for (const ColorSlot& slot : slots) bounds = bounds | ColorInput(slot).bounds();
    return bounds;
}

AlphaKind ColorSlot::findAlphaKind(std::span<const ColorSlot> slots) {
    AlphaKind kind = AlphaKind::unknown;
    // Folds the slots into one kind, starting from unknown, which is also the answer for an empty
    // span.
    for (const ColorSlot& slot : slots) kind = mix(kind, ColorInput(slot).alphaKind());
    return kind;
}

void Distortion::describe(Parameters& table) {
    table.add("dist_map", map.texture, noDefault, "distortion map");
    table.add("dist_map2", strength.map, noDefault, "distortion map 2");
    table.add("dist_str", strength.value, 0.1f, "distortion strength");
    table.add("use_dist", on, false, "use distortion");
}

void CurveDetour::describe(Parameters& table, const char* ofInput) {
    table.add("use_curve_input", taken, false,
              "true to take the value of curve_input in place of the calculated one");
    table.addOutput("curve_output", output, "Calculated blend amount to be tranformed by the bezier curve!");
    table.add("curve_input", input.texture, 0.5f, ofInput);
}

void CurvedTexture::renderBegin(KeloRenderer* renderer) {
    OstrelTexture::renderBegin(renderer);
    latest.begin(renderer->getSequenceData()->numThreads);
}

void CurvedTexture::describeCurve(Parameters& table) {
    curve.describe(table, "If curve is used the output value will be taken from this texture");
}

float CurvedTexture::reshape(KeloContext& ctx, float value) {
    // The value must be stored before the curve is asked: the curve's output reads it from latest,
    // also when a texture behind curve_input calls for it during this evaluation.
    latest.put(ctx, value);
    return curve(ctx);
}

} // namespace KUtils
