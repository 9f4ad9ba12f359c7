#pragma once

// The colours of a ramp, each at its position.

#include "plugins/common/textures/inputs.h"

#include <kelo/parameters.h>

#include <vector>

namespace KUtils {

struct RampKey {
    float position;
    ColorInput color;
    int interpolation; // from here to the next key
};

class RampKeys {
public:
    void describe(Parameters&);

    // Makes as many keys as the shorter of both lists gives, and sorts them by position. When there are fewer
    // interpolations than keys, the first interpolation holds for all.
    void frameBegin(const std::vector<int>& interpolations);

    size_t size() const { return keys.size(); }
    const RampKey& operator[](size_t i) const { return keys[i]; }
    const RampKey& back() const { return keys.back(); }
    AColor getOnlyColor(KeloContext& ctx, AlphaKind kind) const {
        return keys.empty() ? AColor() : keys[0].color.as(kind, ctx);
    }
    AlphaKind findAlphaKind() const;                        // of all colours; needs no frameBegin
    Range<AColor> getBounds(bool alphaFromIntensity) const; // of the keys that are textures

private:
    std::vector<float> positions;
    std::vector<TextureInterface*> colors;
    std::vector<RampKey> keys;
};

} // namespace KUtils
