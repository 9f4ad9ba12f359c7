// Channels that tell whose a pixel is: of which object, how much of it, and which machine rendered it.

#include "plugins/common/channels/channel_callbacks.h"
#include "plugins/scene/render_channels/render_channel.h"
#include "sdk/plugin/with_interfaces.h"

namespace KUtils {

// The id that the scene gave to the object's node; 0 where nothing is.
class NodeIDChannelCallback : public RenderIDChannelCallback {
public:
    void initValue(void* value, int) override { *static_cast<int*>(value) = 0; }
    void mergeValue(void* value, const void* other, const Color&, int hasValue, int) override {
        if (!hasValue) copyValue(value, other);
    }
    void storePixel(int, int, void* element, Fragment* dominant, Fragment*, float, int channel) override {
        if (!element) return;
        initValue(element, presetZero);
        if (dominant) dominant->copyChannelValue(channel, element);
    }
    int getAlias() override { return channelNodeID; }
    int getFlags() override { return 0; }
};

// The share of the pixel that belongs to the object which the id channels name.
class CoverageChannelCallback : public MeanChannelCallback<float, channelTypeFloat, channelCoverage> {
public:
    CoverageChannelCallback() : MeanChannelCallback("Coverage") {}
    void storePixel(int, int, void* element, Fragment* dominant, Fragment*, float weight, int) override {
        if (element) valueAt(element) = dominant ? weight : -1;
    }
};

// The name of the machine that rendered each bucket. Samples write nothing here: KLRegionData::labelBucket
// draws the name into the finished bucket.
class DRBucketChannelCallback : public WithInterfaces<RegionChannelCallback, DRBucketChannelSettings> {
public:
    int getType() override { return channelTypeColor; }
    int getAlias() override { return channelDRBucket; }
    const char* getName() override { return name.c_str(); }
    int getFlags() override { return channelWithoutFragmentValue; }
    int getTextAlignment() override { return textAlignment; }

    CharString name;
    int textAlignment = textAtRight;
};

class RenderChannelRenderID : public RenderChannel<RenderIDChannelCallback> {
public:
    using RenderChannel::RenderChannel;
    void describe(Parameters& table) {
        table.add("name", callback.name, "RenderID", "The name of the channel");
    }
};

class RenderChannelNodeID : public RenderChannel<NodeIDChannelCallback> {
public:
    using RenderChannel::RenderChannel;
    void describe(Parameters& table) {
        table.add("name", callback.name, "ObjectID", "The name of the channel");
    }
};

class RenderChannelCoverage : public RenderChannel<CoverageChannelCallback> {
public:
    using RenderChannel::RenderChannel;
    void describe(Parameters& table) {
        table.add("name", callback.name, "Coverage", "The name of the channel");
    }
};

class RenderChannelDRBucket : public RenderChannel<DRBucketChannelCallback> {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "DR", "The name of the channel");
        table.add("text_alignment", callback.textAlignment, textAtRight,
                  "Where the machine's name stands in a bucket: 1 right, 3 on several lines, else left");
    }
};

KeloPluginDesc& renderChannelRenderID() {
    return channelType<RenderChannelRenderID>("RenderChannelRenderID", 2005141005);
}
KeloPluginDesc& renderChannelNodeID() {
    return channelType<RenderChannelNodeID>("RenderChannelNodeID", 2010210101);
}
KeloPluginDesc& renderChannelCoverage() {
    return channelType<RenderChannelCoverage>("RenderChannelCoverage", 2010081001);
}
KeloPluginDesc& renderChannelDRBucket() {
    return channelType<RenderChannelDRBucket>("RenderChannelDRBucket", 2011100401);
}

} // namespace KUtils
