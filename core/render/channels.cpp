// Colours that shading adds to, as render channels.

#include "imageio/region/fragments.h"

#include <kelo/channel.h>
#include <kelo/image_sampling.h>

#include <cstring>

namespace KUtils {

namespace {

Color& color(void* value) { return *static_cast<Color*>(value); }
const Color& color(const void* value) { return *static_cast<const Color*>(value); }

} // namespace

// Takes count as a number of colours, not of bytes. Zero bytes are the float 0, so each element
// ends as initValue leaves one.
void ColorElementChannelCallback::clearBuffer(void* elements, int count) {
    std::memset(elements, 0, sizeof(Color) * size_t(count));
}

void ColorElementChannelCallback::initValue(void* value, int) { color(value).makeZero(); }

// Adds instead of overwriting, so several sources gather in one value. The value must have been
// through initValue or clearBuffer first.
void ColorElementChannelCallback::copyValue(void* value, const void* source) {
    color(value) += color(source);
}

void ColorElementChannelCallback::mergeValue(void* value, const void* other, const Color& weight, int, int) {
    color(value) += color(other) * weight;
}

void ColorElementChannelCallback::scaleValue(void* value, const Color& weight, int) {
    color(value) *= weight;
}

void ColorElementChannelCallback::mapColorValue(void* value, Fragment* fragment, KeloColorMapper* mapper, int,
                                                double x, double y) {
    if (!colorMapping || !mapper) return;
    float weight = 1;
    if (!filtering && fragment) fragment->getValue(channelCoverage, &weight); // storePixel divides by it
    color(value) = mapCovered(*mapper, color(value), Color(weight), x, y);
}

// A filtered channel is stored from the total fragment as it is. An unfiltered one takes the
// dominant fragment and divides by the weight: 0.3 at weight 0.5 is stored as 0.6. Weight 0 skips
// the division, and without a fragment or a value the element gets a default colour.
void ColorElementChannelCallback::storePixel(int, int, void* element, Fragment* dominant, Fragment* total,
                                             float weight, int channel) {
    if (!element) return;
    Fragment* source = filtering ? total : dominant;
    const void* value = source ? source->getChannelValuePtr(channel) : nullptr;
    color(element) = value ? color(value) : Color();
    if (!filtering && weight > 0) color(element) /= weight;
}

} // namespace KUtils
