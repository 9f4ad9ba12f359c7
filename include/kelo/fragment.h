#pragma once

// One sample's values on their way into the image: some fixed ones and those of the render channels.

#include "kelo/forward.h"

namespace KUtils {

// Channels are named by an alias; several callbacks may share one, then the last registered answers.
enum ChannelAlias : int {
    channelColor = 1,
    channelAlpha,
    channelTransparency,
    channelBackgroundColor,
    channelDepth,
    channelRenderID,
    channelNormal,
    channelAlphaTransparency,
    channelNone,
    channelCoverage,
    channelBackdrop, // see ShadeResult

    channelAtmosphere = 100,
    channelDiffuse,
    channelReflection,
    channelRefraction,
    channelSelfIllumination,
    channelShadow,
    channelSpecular,
    channelLighting,
    channelGI,
    channelCaustics,
    channelRawGI,
    channelRawLight,
    channelRawShadow,
    channelVelocity,
    channelRenderIDElement,
    channelMaterialID,
    channelNodeID,
    channelZDepth,
    channelReflectionFilter,
    channelRawReflection,
    channelRefractionFilter,
    channelRawRefraction,
    channelRealColor,
    channelNormals,
    channelBackground,
    channelAlphaElement,
    channelRGBColor,
    channelWireColor,
    channelMatteShadow,
    channelTotalLight,
    channelRawTotalLight,
    channelBumpNormal,
    channelSampleRate,
    channelSSS2,
    channelDRBucket,
    channelReflectionGlossiness,
    channelHighlightGlossiness,
    channelRefractionGlossiness,
    channelReflectionAlpha = 139,
    channelUser = 1000,
};

enum FragmentPreset : int { presetZero = 0, presetTransparent = 1 };
// Whether a weight is that of a sample among others, or that of a layer behind others.
enum MergeMode : int { mergeSamples = 0, mergeLayers = 1 };

// Deleted through its manager. Values are addressed by channel index (-1 is ignored) or by alias.
class KELO_API Fragment {
public:
    virtual int getTag() = 0;
    virtual void setTag(int) = 0;
    // mode: MergeMode
    virtual void add(Fragment* other, const Color& weight, int mode) = 0;
    virtual void scale(const Color& weight, int mode) = 0;
    virtual void setColor(const Color&) = 0;
    virtual void copyChannelValue(int channel, void* value) = 0;
    virtual void setChannelValue(int channel, const void* value) = 0; // colour elements add up
    virtual void* getChannelValuePtr(int channel) = 0;
    virtual int getValue(int alias, void* value) = 0;
    virtual void setValue(int alias, const void* value) = 0;
    virtual void* getValuePtr(int alias) = 0; // null: the channel is not wanted
    virtual void reset(int preset) = 0;       // FragmentPreset
    virtual void mapColor(KeloColorMapper*, int mode, double x, double y) = 0;
    virtual void getSampleValue(float out[4]) = 0;

    Fragment* next = nullptr; // in its pixel's list
};

class KELO_API FragmentManager : public PluginBase {
public:
    virtual Fragment* newFragment() = 0;
    virtual void deleteFragment(Fragment*) = 0;
};

// The image, or a bucket of it, as it collects fragments for its pixels.
class KELO_API OutputRegion : public FragmentManager {
public:
    virtual void getRegion(int out[8]) = 0; // x0, y0, x1, y1, width, height
    virtual void setRegion(const int region[4]) = 0;
    virtual void storePixel(int x, int y, FragmentList*) = 0;
    virtual void clearBuffers() = 0;
    virtual void resetFragments() = 0;
    virtual int fragmentsDiffer(FragmentList*, FragmentList*, float scale) = 0;
    virtual int getBuffer(uint8_t* buffer, int size) = 0; // null: the size
    virtual int setBuffer(const uint8_t* buffer, int size) = 0;
};

} // namespace KUtils

using KUtils::Fragment;
using KUtils::FragmentManager;
using KUtils::OutputRegion;
