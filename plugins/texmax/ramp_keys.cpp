/*
 * Joins the lists of positions and colours into keys sorted by position: frameBegin must run
 * before the keys or getBounds are used, whereas findAlphaKind reads the list of colours itself.
 */
#include "plugins/texmax/ramp_keys.h"

#include "plugins/texmax/formulas.h"

namespace KUtils {

void RampKeys::describe(Parameters& table) {
    table.add("positions", positions, 0.5f, "positions of the given colors");
    table.add("colors", colors, noDefault, "the given colors");
}

void RampKeys::frameBegin(const std::vector<int>& interpolations) {
    const size_t count = std::min(positions.size(), colors.size());
    keys.clear();
    for (size_t i = 0; i < count; i++) {
        ColorInput color{{}, colors[i]};
        // A plain colour is kept as a constant instead of a texture, and just its colour part is
        // carried over.
        if (!isRealTexture(color.texture)) color = {AColor(color.bounds().min.color)};

        // Two keys at nearly the same position make a sharp edge. They keep the scene's order, which tells
        // the colours of both sides.
        auto place = keys.end();
        while (place != keys.begin() && positions[i] < place[-1].position - 1e-6f) --place;
        // With keys to make but no interpolations at all, at() throws.
        keys.insert(place, {positions[i], color, interpolations.at(interpolations.size() < count ? 0 : i)});
    }
}

AlphaKind RampKeys::findAlphaKind() const {
    AlphaKind kind = AlphaKind::unknown;
    for (TextureInterface* color : colors) kind = mix(kind, ColorInput{{}, color}.alphaKind());
    return kind;
}

Range<AColor> RampKeys::getBounds(bool alphaFromIntensity) const {
    Range<AColor> all = getEmptyRange<AColor>();
    for (const RampKey& key : keys) {
        if (!key.color) continue;
        Range<AColor> own = key.color.bounds();
        // Alpha is replaced before the ranges are joined, so each key's alpha range follows from
        // its own colours.
        if (alphaFromIntensity)
            for (AColor* end : {&own.min, &own.max}) end->alpha = end->color.intensity();
        all = all | own;
    }
    return all;
}

} // namespace KUtils
