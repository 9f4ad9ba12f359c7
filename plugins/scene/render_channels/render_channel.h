#pragma once

#include "plugins/common/channels/registered.h"

#include <kelo/library.h>
#include <kelo/setup.h>

namespace KUtils {

// A plug-in that adds one channel to the image. Its parameters are bound to the fields of the callback.
template<class Callback> class RenderChannel : public RenderChannelBase {
public:
    using RenderChannelBase::RenderChannelBase;
    PluginBase* getPlugin() override { return this; }

    void registerChannel(KeloSequenceData* sequence) override {
        paramList.cacheParams(0, TracePoint());
        registered.share(-1);
        if (!hasPlace()) return;
        if (auto* list = queryInterface<SequenceDataOutputChannels>(sequence))
            registered.append(*list, callback);
        else if (sequence->progress)
            sequence->progress->WarningMsg(
                "SequenceData does not support EXT_SDATA_OUTPUT_CHANNELS interface.\n");
    }
    int getChannelIndex() override { return registered.getIndex(); }

    // registerChannel has read the parameters. They don't change from frame to frame, as the image's channels
    // can't.
    void frameBegin(KeloRenderer*) override {}
    void renderEnd(KeloRenderer*) override { registered.renderEnd(); }

protected:
    Callback callback;

private:
    virtual bool hasPlace() const { return true; } // in the image

    RegisteredChannel registered;
};

template<class Class> KeloPluginDesc& channelType(const char* name, PluginID id) {
    static PluginType<Class> type(name, id, {RenderChannelInterface::ID});
    return type;
}

} // namespace KUtils
