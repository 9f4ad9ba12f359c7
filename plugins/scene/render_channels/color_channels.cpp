// RenderChannelColor collects the colours that shading writes under its alias, RenderChannelExtraTex shows
// one texture on all objects.

#include "plugins/common/channels/channel_callbacks.h"
#include "plugins/scene/render_channels/render_channel.h"

#include <kelo/texture.h>

namespace KUtils {

class RenderChannelColor : public RenderChannel<ColorChannelCallback> {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "ColorChannel");
        table.add("alias", callback.alias, int(channelUser));
        table.add("color_mapping", callback.colorMapping, false,
                  "true to apply color mapping to the channel; false otherwise");
        table.add("consider_for_aa", callback.considerForAA, false);
        table.add("filtering", callback.filtering, true);
    }
};

class RenderChannelExtraTex : public RenderChannel<ColorChannelCallback>, HitObserver {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "ExtraTexChannel");
        table.add("consider_for_aa", callback.considerForAA, true);
        table.add("affect_matte_objects", affectMatteObjects, true);
        table.add("texmap", texture, AColor(0, 0, 0, 1));
        table.add("filtering", callback.filtering, true);
    }

    void registerChannel(KeloSequenceData* sequence) override {
        startObserving(*sequence);
        RenderChannel::registerChannel(sequence);
    }
    void frameBegin(KeloRenderer* renderer) override { KeloPlugin::frameBegin(renderer); }
    void renderEnd(KeloRenderer* renderer) override {
        stopObserving();
        RenderChannel::renderEnd(renderer);
    }

private:
    void observe(KeloContext& ctx, Fragment& fragment) override {
        auto* surface = queryInterface<DefaultKeloSurfaceProperties>(ctx.surfaceProperties);
        auto* elements = queryInterface<DefaultKeloSurfaceProperties2>(ctx.surfaceProperties);
        const bool matte = (surface && surface->matteSurface) || ctx.surfaceFlags & surfaceMatte;
        if (!texture || (matte && !affectMatteObjects) || (elements && !elements->generateRenderElements))
            return;

        Color color = texture->getTexColor(ctx).color;
        if (callback.filtering)
            for (int i = 0; i < 3; i++) color[i] *= std::max(0.0f, 1 - ctx.result.transparency[i]);
        fragment.setChannelValue(getChannelIndex(), &color);
    }

    TextureInterface* texture;
    bool affectMatteObjects;
};

KeloPluginDesc& renderChannelColor() {
    return channelType<RenderChannelColor>("RenderChannelColor", 2005141002);
}
KeloPluginDesc& renderChannelExtraTex() {
    return channelType<RenderChannelExtraTex>("RenderChannelExtraTex", 2009190301);
}

} // namespace KUtils
