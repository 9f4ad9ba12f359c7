/*
 * Turns shaded samples into the pixels of render channels. Depth and velocity are rescaled as each
 * sample is copied, and with filtering on they are added to what the value already holds, so it
 * has to be reset before a pixel's first sample. The id channel takes no mean: it asks the
 * dominant fragment when the pixel is stored. The colour channel chooses its conversion by alias
 * and leaves the other cases to its base class.
 */
#include "plugins/common/channels/channel_callbacks.h"

namespace KUtils {

Vector NormalChannelCallback::read(Fragment& fragment, int) {
    Vector normal;
    fragment.getValue(channelNormal, &normal);
    return normal;
}

void ZDepthChannelCallback::copyValue(void* value, const void* zAndOpacity) {
    const float* sample = static_cast<const float*>(zAndOpacity);
    // The sample's distance is negated: with black 0 and white 1000, -250 becomes 0.25. Equal
    // limits would divide by zero, so they give 0.
    float shown = white != black ? (-sample[0] - black) / (white - black) : 0;
    if (filtering) shown *= sample[1];
    // Written as a comparison, this also turns a NaN into 0, which std::clamp would let through.
    if (clamp) shown = shown > 0 ? std::min(shown, 1.0f) : 0;
    valueAt(value) = filtering ? valueAt(value) + shown : shown;
}

void VelocityChannelCallback::copyValue(void* value, const void* velocity) {
    Vector v = valueAt(velocity);
    if (ignoreZ) v.z = 0;
    // Measured before the division and the clamping, so getFastest reports unscaled motion.
    const float largest = std::max({std::abs(v.x), std::abs(v.y), std::abs(v.z)});
    float known = fastest.load(std::memory_order_relaxed);
    // A failed exchange reloads known, so the loop ends once another thread has stored a value at
    // least as large.
    while (largest > known && !fastest.compare_exchange_weak(known, largest, std::memory_order_relaxed)) {
    }

    for (int i = 0; i < 3; i++) {
        v[i] = maxVelocity != 0 ? v[i] / maxVelocity : 0;
        if (clamp) v[i] = std::clamp(v[i], -1.0f, 1.0f);
    }
    valueAt(value) = filtering ? valueAt(value) + v : v;
}

void RenderIDChannelCallback::storePixel(int, int, void* element, Fragment* dominant, Fragment*, float, int) {
    if (!element) return;
    *static_cast<int*>(element) = -1;
    if (dominant) dominant->getValue(channelRenderID, element);
}

ColorChannelCallback::ColorChannelCallback(const char* shownName, int channelAlias) {
    name = shownName;
    alias = channelAlias;
}

void ColorChannelCallback::copyValue(void* value, const void* source) {
    Color& sum = *static_cast<Color*>(value);
    switch (alias) {
    case channelRenderID:
    case channelNodeID:
        sum += Color::makeIntColor(*static_cast<const int*>(source));
        break;
    case channelDepth:
    case channelZDepth:
    case channelCoverage:
        sum += Color(std::abs(*static_cast<const float*>(source)));
        break;
    default:
        ColorElementChannelCallback::copyValue(value, source);
    }
}

void ColorChannelCallback::mapColorValue(void* value, Fragment* fragment, KeloColorMapper* mapper, int mode,
                                         double x, double y) {
    // Replaces whatever the samples left in value, before the base class maps it.
    if (alias == channelRealColor && fragment) {
        Color color, background;
        fragment->getValue(channelColor, &color);
        fragment->getValue(channelBackgroundColor, &background);
        *static_cast<Color*>(value) = color + background;
    }
    ColorElementChannelCallback::mapColorValue(value, fragment, mapper, mode, x, y);
}

AColor ColorChannelCallback::getValueColor(const void* value) {
    return considerForAA ? AColor(*static_cast<const Color*>(value), 0) : AColor();
}

} // namespace KUtils
