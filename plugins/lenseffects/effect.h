#pragma once

// What bloom and glare have in common: a weight, a size, a mask, and channels for the mask and the result.

#include "plugins/common/channels/channel_callbacks.h"
#include "plugins/common/channels/registered.h"

namespace KUtils {

// The channel of an effect's mask: how much of a pixel's light the effect spreads. Of surfaces behind each
// other the last one counts.
class FloatChannelCallback : public MeanChannelCallback<float, channelTypeFloat, channelUser> {
public:
    using MeanChannelCallback::MeanChannelCallback;

    void mergeValue(void* value, const void* other, const Color& weight, int hasValue, int mode) override {
        mode == mergeLayers ? copyValue(value, other)
                            : MeanChannelCallback::mergeValue(value, other, weight, hasValue, mode);
    }
    void scaleValue(void* value, const Color& weight, int mode) override {
        if (mode != mergeLayers) MeanChannelCallback::scaleValue(value, weight, mode);
    }
};

// Adds a channel to the render's list, or shares one of the same name and type that is there already.
void findOrAppend(SequenceDataOutputChannels*, RegionChannelCallback&, RegisteredChannel&);

class Effect {
public:
    enum Target : int { imageOnly = 0, imageAndChannel = 1, channelOnly = 2 };

    Effect(const char* name, const char* maskName)
        : resultChannel(name, channelUser), maskChannel(maskName) {}

    void registerResult(SequenceDataOutputChannels*);
    void registerMask(SequenceDataOutputChannels*);
    void renderEnd();

    bool hasMask() const { return masked; } // known after registerMask
    void writeMask(KeloContext&, Fragment&) const;
    int getResultChannel() const { return resultPlace.getIndex(); }
    int getMaskChannel() const { return maskPlace.getIndex(); }

    bool on, fillEdges;
    float weight, size; // weight in per cent, size in per cent of the image's width
    int target;
    struct {
        bool byIntensity, byObject, byMaterial;
        float intensity;
        int objectID, materialID;
    } mask;

private:
    bool masked = false;
    ColorChannelCallback resultChannel;
    FloatChannelCallback maskChannel;
    RegisteredChannel resultPlace, maskPlace;
};

} // namespace KUtils
