#include "plugins/texnodes/colors.h"

namespace KUtils {

AColor toHSV(const AColor& c) {
    const auto [r, g, b] = c.color;
    const float value = c.color.maxComponentValue(), spread = value - c.color.minComponentValue();
    if (!(spread > 0)) return {0, 0, value, c.alpha};
    const float hue = 60 * (r == value   ? (g - b) / spread
                            : g == value ? (b - r) / spread + 2
                                         : (r - g) / spread + 4);
    return {hue < 0 ? hue + 360 : hue, value != 0 ? spread / value : 0, value, c.alpha};
}

AColor fromHSV(const AColor& c) {
    const float hue = c.color.r, s = std::min(c.color.g, 1.0f), v = c.color.b;
    if (!(hue <= 360)) return AColor(Color(), c.alpha);
    const float sector = std::floor(hue / 60), f = hue / 60 - sector;
    const float p = v * (1 - s), q = v * (1 - s * f), t = v * (1 - s * (1 - f));
    const Color sectors[] = {{v, t, p}, {q, v, p}, {p, v, t}, {p, q, v}, {t, p, v}, {v, p, q}};
    return AColor(sectors[sector >= 0 && sector < 5 ? int(sector) : 5], c.alpha);
}

} // namespace KUtils
