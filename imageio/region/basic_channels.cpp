/*
 * Fills a pixel's colour, alpha and backdrop elements from the fixed values of its total fragment,
 * ignoring position, dominant fragment and weight. Without an element or a total, nothing is
 * written.
 */
#include "imageio/region/basic_channels.h"

#include <cstring>

namespace KUtils {

void RGBChannelCallback::clearBuffer(void* elements, int count) {
    std::memset(elements, 0, sizeof(Color) * size_t(count));
}

void RGBChannelCallback::copyValue(void* value, const void* source) {
    std::memcpy(value, source, sizeof(Color));
}

void RGBChannelCallback::storePixel(int, int, void* element, Fragment*, Fragment* total, float, int) {
    if (!element || !total) return;
    Color color, background;
    total->getValue(channelColor, &color);
    total->getValue(channelBackgroundColor, &background);
    *static_cast<Color*>(element) = color + background;
}

void AlphaChannelCallback::storePixel(int, int, void* element, Fragment*, Fragment* total, float, int) {
    if (!element || !total) return;
    Color alpha;
    total->getValue(channelAlpha, &alpha);
    // Rounding errors are snapped, so that an alpha of 0.9999995 is stored as exactly 1, while
    // 0.99999 stays as it is.
    for (int i = 0; i < 3; i++) {
        if (std::abs(alpha[i]) < 1e-6f) alpha[i] = 0;
        if (std::abs(alpha[i] - 1) < 1e-6f) alpha[i] = 1;
    }
    *static_cast<Color*>(element) = alpha;
}

void BackdropChannelCallback::storePixel(int, int, void* element, Fragment*, Fragment* total, float, int) {
    // The value is copied straight into the element, which therefore needs room for a whole Color.
    if (element && total) total->getValue(channelBackdrop, element);
}

} // namespace KUtils
