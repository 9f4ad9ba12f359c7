// RenderChannelColor collects the colours that shading writes under its alias, RenderChannelExtraTex shows
// one texture on all objects.

#include "plugins/common/channels/channel_callbacks.h"
#include "plugins/scene/render_channels/render_channel.h"

#include <kelo/texture.h>

namespace KUtils {

// registerChannel reads the parameters before it asks hasPlace, so the test below sees the alias
// that the scene gave.
class RenderChannelColor : public RenderChannel<ColorChannelCallback> {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "ColorChannel", "The name of the channel");
        table.add("alias", callback.alias, int(channelUser),
                  "The number of the shading element that the channel shows; 1000 is none");
        table.add("color_mapping", callback.colorMapping, false,
                  "true to apply color mapping to the channel; false otherwise");
        table.add("consider_for_aa", callback.considerForAA, false,
                  "true if differences in this channel bring a pixel more samples");
        table.add("filtering", callback.filtering, true,
                  "true for the mean of a pixel's samples, false for the object that covers most of it");
    }

private:
    // Every image has its colour and alpha. Others of their kind would take their places, and stay black.
    bool hasPlace() const override {
        // On false, registerChannel returns before it appends the callback to the image's
        // channels.
        return callback.alias != channelRGBColor && callback.alias != channelAlphaElement;
    }
};

// The colour isn't written by materials but by observe, which needs the observer to be running
// from registerChannel until renderEnd.
class RenderChannelExtraTex : public RenderChannel<ColorChannelCallback>, HitObserver {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "ExtraTexChannel", "The name of the channel");
        table.add("consider_for_aa", callback.considerForAA, true,
                  "true if differences in this channel bring a pixel more samples");
        table.add("affect_matte_objects", affectMatteObjects, true, "false to leave out matte objects");
        table.add("texmap", texture, AColor(0, 0, 0, 1), "The texture that the channel shows on all objects");
        table.add("filtering", callback.filtering, true,
                  "true for the mean of a pixel's samples, false for the object that covers most of it");
    }

    void registerChannel(KeloSequenceData* sequence) override {
        startObserving(*sequence);
        RenderChannel::registerChannel(sequence);
    }
    // Goes past the empty frameBegin of RenderChannel to the plug-in's own, so that its work at
    // the start of a frame is done for this channel.
    void frameBegin(KeloRenderer* renderer) override { KeloPlugin::frameBegin(renderer); }
    void renderEnd(KeloRenderer* renderer) override {
        stopObserving();
        RenderChannel::renderEnd(renderer);
    }

private:
    void observe(KeloContext& ctx, Fragment& fragment) override {
        auto* surface = queryInterface<DefaultKeloSurfaceProperties>(ctx.surfaceProperties);
        auto* elements = queryInterface<DefaultKeloSurfaceProperties2>(ctx.surfaceProperties);
        // An object is matte if either its surface properties or the flags of this shading context
        // say so.
        const bool matte = (surface && surface->matteSurface) || ctx.surfaceFlags & surfaceMatte;
        // In these cases nothing is written, and the fragment keeps what it holds for this
        // channel.
        if (!texture || (matte && !affectMatteObjects) || (elements && !elements->generateRenderElements))
            return;

        Color color = texture->getTexColor(ctx).color;
        // For a mean, a surface counts as far as it is opaque: transparency 0.25 leaves 0.75 of
        // the colour, and transparency above 1 leaves none instead of a negative colour. Without
        // filtering, the colour stays whole, because one object gives the pixel its value.
        if (callback.filtering)
            for (int i = 0; i < 3; i++) color[i] *= std::max(0.0f, 1 - ctx.result.transparency[i]);
        // The index comes from the registration, so it is valid after registerChannel.
        fragment.setChannelValue(getChannelIndex(), &color);
    }

    // May be null, which observe checks before use.
    TextureInterface* texture;
    bool affectMatteObjects;
};

// channelType holds one static type for each class, so the name and id of the first call stay in
// force for later ones.
KeloPluginDesc& renderChannelColor() {
    return channelType<RenderChannelColor>("RenderChannelColor", 2005141002);
}
KeloPluginDesc& renderChannelExtraTex() {
    return channelType<RenderChannelExtraTex>("RenderChannelExtraTex", 2009190301);
}

} // namespace KUtils
