#pragma once

// The render channels that several libraries offer: how each gets from samples to a pixel.

#include <kelo/channel.h>

#include <algorithm>
#include <atomic>

namespace KUtils {

// A channel of numbers or vectors. A pixel has the mean of its samples, or without filtering the mean over
// the object that covers most of it.
template<class Value, ChannelType Type, ChannelAlias Alias>
class MeanChannelCallback : public RegionChannelCallback {
public:
    explicit MeanChannelCallback(const char* name) : name(name) {}

    void clearBuffer(void* elements, int count) override { std::fill_n(&valueAt(elements), count, Value()); }
    void initValue(void* value, int) override { valueAt(value) = Value(); }
    void copyValue(void* value, const void* source) override { valueAt(value) = valueAt(source); }
    void mergeValue(void* value, const void* other, const Color& weight, int, int) override {
        valueAt(value) += valueAt(other) * weight.intensity();
    }
    void scaleValue(void* value, const Color& weight, int) override { valueAt(value) *= weight.intensity(); }
    void storePixel(int, int, void* element, Fragment* dominant, Fragment* total, float weight,
                    int channel) override {
        if (!element) return;
        Fragment* source = filtering ? total : dominant;
        valueAt(element) = source ? read(*source, channel) : Value();
        if (!filtering && weight > 0) valueAt(element) /= weight;
    }
    int getType() override { return Type; }
    int getAlias() override { return Alias; }
    const char* getName() override { return name.c_str(); }

    CharString name;
    bool filtering = true;

protected:
    static Value& valueAt(void* value) { return *static_cast<Value*>(value); }
    static const Value& valueAt(const void* value) { return *static_cast<const Value*>(value); }

    virtual Value read(Fragment& fragment, int channel) {
        Value value{};
        fragment.copyChannelValue(channel, &value);
        return value;
    }
};

// The normal in the camera's space, facing the ray.
class NormalChannelCallback : public MeanChannelCallback<Vector, channelTypeVector, channelNormals> {
public:
    NormalChannelCallback() : MeanChannelCallback("Normals") {}
    int getFlags() override { return channelWithoutFragmentValue; }

private:
    Vector read(Fragment&, int channel) override;
};

// The distance along the camera's axis: 0 at `black`, 1 at `white`, and 0 where nothing is.
class ZDepthChannelCallback : public MeanChannelCallback<float, channelTypeFloat, channelZDepth> {
public:
    ZDepthChannelCallback() : MeanChannelCallback("ZDepth") {}
    void copyValue(void* value, const void* zAndOpacity) override;

    float black = 0, white = 1000;
    bool clamp = true;
};

// The motion in pixels a frame, as a share of maxVelocity.
class VelocityChannelCallback : public MeanChannelCallback<Vector, channelTypeVector, channelVelocity> {
public:
    VelocityChannelCallback() : MeanChannelCallback("velocity") {}
    void copyValue(void* value, const void* velocity) override;
    float getFastest() const { return fastest; } // the largest component of all samples so far

    float maxVelocity = 1;
    bool ignoreZ = true, clamp = true;

private:
    std::atomic<float> fastest = 0;
};

// The id of the object that covers most of the pixel; -1 for none.
class RenderIDChannelCallback : public RegionChannelCallback {
public:
    void clearBuffer(void* elements, int count) override {
        std::fill_n(static_cast<int*>(elements), count, -1);
    }
    void copyValue(void* value, const void* id) override {
        *static_cast<int*>(value) = *static_cast<const int*>(id);
    }
    void storePixel(int x, int y, void* element, Fragment* dominant, Fragment* total, float weight,
                    int channel) override;
    int getType() override { return channelTypeInt; }
    int getAlias() override { return channelRenderIDElement; }
    const char* getName() override { return name.c_str(); }
    int getFlags() override { return channelWithoutFragmentValue; }

    CharString name = "RenderID";
};

// Shows the channel of any alias as a colour: ids get a colour each, numbers are grey, and channelRealColor
// is the picture before colour mapping.
class ColorChannelCallback : public ColorElementChannelCallback {
public:
    ColorChannelCallback() = default;
    ColorChannelCallback(const char* name, int alias);

    void copyValue(void* value, const void* source) override;
    void mapColorValue(void* value, Fragment*, KeloColorMapper*, int mode, double x, double y) override;
    AColor getValueColor(const void* value) override;

    bool considerForAA = false;
};

} // namespace KUtils
