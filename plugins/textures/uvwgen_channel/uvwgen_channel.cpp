// Places a texture by the mapping that the surface itself carries: one of its numbered channels.

#include "plugins/common/textures/uvwgen_base.h"

#include <kelo/geometry.h>
#include <kelo/library.h>
#include <kelo/shade_data.h>

using namespace KUtils;

// Turns a point on a surface into the transform of one mapping channel. frameBegin looks up an
// optional UVWGen, and getLocalUVWTransform asks that first, then a MappedSurface, then plain
// ShadeData, and falls back to the identity. The function declared here is handed to WithGpuText
// for the GPU engines.
int writeChannelForGpu(GpuText&);

namespace {

class UVWGenChannel : public WithGpuText<UVWGenBase, writeChannelForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        UVWGenBase::describe(table);
        table.add("uvw_channel", channel, 1, "The mapping channel of the surface");
        table.add("uvwgen", uvwgen, UVWGenInterface::ID,
                  "Optional UVWGen from which the initial uvw coordinates will be taken, instead of the "
                  "surface point");
        table.add("use_double_sided_mode", channelPerSide, false,
                  "If this is true then we will use uvw_channel for front-side and uvw_channel + 1 for "
                  "back-side contexts. This is primarily for Kelo for DizuruZe.");
    }

    void frameBegin(KeloRenderer* renderer) override {
        UVWGenBase::frameBegin(renderer);
        input = getUVWGen(uvwgen);
    }

    int queryMapChannel(const float uvw[3], InvertMappingInterface* query, IntersectionData* found,
                        float radius) override {
        // Asks for uvw_channel itself, whatever the side, and gives 0 if there is no query or no
        // place for the result.
        return query && found ? query->invertMapping(uvw, channel, *found, radius) : 0;
    }

private:
    Transform getLocalUVWTransform(KeloContext& ctx, bool& valid) override {
        if (input) return input->getUVWTransform(ctx, valid);
        // 0 or 1: with uvw_channel 1, back sides read channel 2.
        const int nextChannel = channelPerSide && ctx.backSide;
        if (auto* surface = queryInterface<MappedSurface>(ctx.shadeData))
            return surface->getUVWTransform(ctx, channel + nextChannel);
        // Also null if ctx.shadeData is null, so such points get the identity.
        auto* shadeData = dynamic_cast<ShadeData*>(ctx.shadeData);
        if (!shadeData) return Transform::identity();
        // Only this path reads -1 as channel 1, and it does so before the side is added: a back
        // side then takes channel 2.
        const int known = (channel == -1 ? 1 : channel) + nextChannel;
        return {inverse0(shadeData->getUVWMatrix(ctx, known)), shadeData->getUVWCoords(ctx, known)};
    }

    int channel, channelPerSide; // channelPerSide: back sides take the channel after "uvw_channel"
    PluginBase* uvwgen = nullptr;
    UVWGenInterface* input = nullptr;
};

KeloPluginDesc& uvwGenChannel() {
    static PluginType<UVWGenChannel> type("UVWGenChannel", 2004120801, {UVWGenInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("UVWGenChannel", "Channel-based UVWGen plugin for Kelo", uvwGenChannel)
