#pragma once

// A render channel: what an image keeps beside its colour, from the sample to the pixel.

#include "kelo/fragment.h"

namespace KUtils {

enum ChannelType : int {
    channelTypeFloat = 1,
    channelTypeColor,
    channelTypeFloat2,
    channelTypeInt,
    channelTypeVector
};
enum ChannelFlags : int {
    channelWithoutFragmentValue = 1, // the channel makes its elements of what fragments have anyway
    channelWithoutPixelBuffer = 2    // the image keeps no elements of it
};

// How a render channel gets from shading to the image. It has a value in every fragment, which is what one
// object gives to a sample or pixel, and an element in every pixel. Both are of the channel's type.
//
// Shading writes into the fragment of a sample (copyValue). Fragments are weighted and added up, first those
// of surfaces behind each other, then those of a pixel's samples (scaleValue, mergeValue). Once a pixel is
// whole, storePixel makes its element.
class KELO_API RegionChannelCallback : public PluginBase {
public:
    virtual void clearBuffer(void* elements, int count) {} // gives them the value of empty pixels
    virtual void initValue(void* value, int preset) {}     // FragmentPreset
    virtual void copyValue(void* value, const void* source) {}
    // Adds another fragment's value. hasGeometry: a value has been merged into this one before; mode:
    // MergeMode.
    virtual void mergeValue(void* value, const void* other, const Color& weight, int hasGeometry, int mode) {}
    virtual void scaleValue(void* value, const Color& weight, int mode) {}
    virtual void setColorValue(void* value, const Color&) {} // when samples are shown in place of the picture
    // Maps the colour if the channel wants that; x and y are the place in the image, in pixels.
    virtual void mapColorValue(void* value, Fragment*, KeloColorMapper*, int mode, double x, double y) {}
    // dominant: the fragment that covers most of the pixel, by `weight`; total: all of them, weighted
    virtual void storePixel(int x, int y, void* element, Fragment* dominant, Fragment* total, float weight,
                            int channel) {}
    virtual int getType() { return 0; }  // ChannelType
    virtual int getAlias() { return 0; } // ChannelAlias: what shading writes into it
    virtual const char* getName() { return nullptr; }
    virtual int getFlags() { return 0; } // ChannelFlags
    // A colour that counts beside the picture's when adaptive samplers compare samples.
    virtual AColor getValueColor(const void* value) { return {}; }
};

// A colour that materials, lights and volumes add to.
class KELO_API ColorElementChannelCallback : public RegionChannelCallback {
public:
    void clearBuffer(void* elements, int count) override;
    void initValue(void* value, int preset) override;
    void copyValue(void* value, const void* source) override;
    void mergeValue(void* value, const void* other, const Color& weight, int hasGeometry, int mode) override;
    void scaleValue(void* value, const Color& weight, int mode) override;
    void mapColorValue(void* value, Fragment*, KeloColorMapper*, int mode, double x, double y) override;
    void storePixel(int x, int y, void* element, Fragment* dominant, Fragment* total, float weight,
                    int channel) override;
    int getType() override { return channelTypeColor; }
    int getAlias() override { return alias; }
    const char* getName() override { return name.c_str(); }

    CharString name = "Color element";
    int alias = channelUser;
    bool colorMapping = false;
    bool filtering = true; // false: the pixel takes the value of what covers most of it
};

class KELO_API ColorElementChannelCallbackWithAA : public ColorElementChannelCallback {
public:
    AColor getValueColor(const void* value) override { return AColor(*static_cast<const Color*>(value)); }
};

enum TextAlignment : int { textAtRight = 1, textWrapped = 3 }; // any other: at the left

// How the channel that names the machine of each bucket aligns the names.
class KELO_API DRBucketChannelSettings : public Interface<2010110401, "EXT_DRBUCKET_CHANNEL_SETTINGS"> {
public:
    virtual int getTextAlignment() { return textAtRight; } // TextAlignment
};

} // namespace KUtils
