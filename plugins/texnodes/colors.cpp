/*
 * Moves colours to hue, saturation and value and back with alpha untouched; going back, saturation
 * stops at 1 and hues above 360 give black.
 */
#include "plugins/texnodes/colors.h"

#include "plugins/common/textures/color_models.h"

namespace KUtils {

AColor toHSVChannels(const AColor& c) {
    const auto [hue, saturation, value] = toHSV(c.color);
    return {hue, saturation, value, c.alpha};
}

AColor fromHSVChannels(const AColor& c) {
    const auto [hue, saturation, value] = c.color;
    return AColor(hue <= 360 ? toRGB(HSV{hue, std::min(saturation, 1.0f), value}) : Color(), c.alpha);
}

} // namespace KUtils
