#pragma once

// The channels that every image has. They keep nothing of their own: a pixel takes what its total holds.

#include <kelo/channel.h>

namespace KUtils {

class RGBChannelCallback : public RegionChannelCallback {
public:
    void clearBuffer(void* elements, int count) override;
    void copyValue(void* value, const void* source) override;
    void storePixel(int x, int y, void* element, Fragment* dominant, Fragment* total, float weight,
                    int channel) override;
    int getType() override { return channelTypeColor; }
    int getAlias() override { return channelRGBColor; }
    const char* getName() override { return "RGB color"; }
    int getFlags() override { return channelWithoutFragmentValue; }
};

class AlphaChannelCallback : public RGBChannelCallback {
public:
    void storePixel(int x, int y, void* element, Fragment* dominant, Fragment* total, float weight,
                    int channel) override;
    int getAlias() override { return channelAlphaElement; }
    const char* getName() override { return "Alpha"; }
};

// What the colours show of the environment, for pictures that are to be cut out.
class BackdropChannelCallback : public RGBChannelCallback {
public:
    void storePixel(int x, int y, void* element, Fragment* dominant, Fragment* total, float weight,
                    int channel) override;
    int getAlias() override { return channelBackdrop; }
    const char* getName() override { return "Backdrop"; }
};

} // namespace KUtils

using KUtils::AlphaChannelCallback;
using KUtils::RGBChannelCallback;
