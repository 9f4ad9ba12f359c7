#pragma once

// What bloom and glare have in common: a weight, a size, a mask, and channels for the mask and the result.

#include "plugins/common/channels/channel_callbacks.h"
#include "plugins/common/channels/registered.h"

namespace KUtils {

// How much of a pixel an effect takes its light from. Of surfaces behind each other the last one counts.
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

// A channel of that name and type that is there already serves as well.
void findOrAppend(SequenceDataOutputChannels*, RegionChannelCallback&, RegisteredChannel&);

class Effect {
public:
    enum Target : int { imageOnly = 0, imageAndChannel = 1, channelOnly = 2 };

    Effect(const char* name, const char* maskName)
        : resultChannel(name, channelUser), maskChannel(maskName) {}

    void registerResult(SequenceDataOutputChannels*);
    void registerMask(SequenceDataOutputChannels*);
    void renderEnd();

    bool hasMask() const { return masked; } // from registerMask on
    void writeMask(KeloContext&, Fragment&) const;
    int getResultChannel() const { return resultPlace.getIndex(); }
    int getMaskChannel() const { return maskPlace.getIndex(); }

    bool on, fillEdges;
    float weight, size; // per cent; the size of the image's width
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
