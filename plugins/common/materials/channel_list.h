/*
 * Turns the plug-ins picked in a material's parameter into channel numbers, so that shading only
 * loops over integers. frameBegin has to run before isEmpty and write, which read nothing but the
 * numbers it gathered.
 */
#pragma once

// The render channels that a material or BRDF writes its colour to.

#include <kelo/context.h>
#include <kelo/fragment.h>
#include <kelo/parameters.h>
#include <kelo/setup.h>

namespace KUtils {

class ChannelList {
public:
    void describe(Parameters& table) {
        table.add("channels", plugins, RenderChannelInterface::ID,
                  "Render channels the result of this BRDF will be written to");
    }
    void frameBegin() {
        channelIndices.setCount(0);
        // Entries that are no render channels are dropped, so isEmpty can hold for a list with
        // plug-ins in it.
        for (PluginBase* plugin : plugins)
            if (auto* channel = queryInterface<RenderChannelInterface>(plugin))
                channelIndices.append(channel->getChannelIndex());
    }

    bool isEmpty() const { return channelIndices.count() == 0; }
    void write(KeloContext& ctx) const {
        if (!ctx.result.fragment) return;
        for (int index : channelIndices) ctx.result.fragment->setChannelValue(index, &ctx.result.color);
    }

private:
    KeloPluginList plugins;
    Table<int> channelIndices;
};

} // namespace KUtils
