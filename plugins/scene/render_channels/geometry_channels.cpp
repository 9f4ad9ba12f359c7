// Channels that tell how the seen surface lies and moves.

#include "plugins/common/channels/channel_callbacks.h"
#include "plugins/scene/render_channels/render_channel.h"

#include <kelo/renderer.h>

namespace KUtils {

// The mean normal of the surfaces in a pixel, each as far as it is opaque. What no surface covers counts as
// facing the camera.
class BumpNormalChannelCallback : public MeanChannelCallback<Vector, channelTypeVector, channelBumpNormal> {
public:
    BumpNormalChannelCallback() : MeanChannelCallback("BumpNormals") {}
    void clearBuffer(void* elements, int count) override { std::fill_n(&valueAt(elements), count, facing); }

private:
    Vector read(Fragment& fragment, int channel) override {
        Color uncovered;
        fragment.getValue(channelTransparency, &uncovered);
        return MeanChannelCallback::read(fragment, channel) + facing * uncovered.intensity();
    }

    const Vector facing{0, 0, 1};
};

class RenderChannelNormals : public RenderChannel<NormalChannelCallback> {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "Normals");
        table.add("filtering", callback.filtering, true);
    }
};

class RenderChannelBumpNormals : public RenderChannel<BumpNormalChannelCallback> {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "BumpNormals");
        table.add("filtering", callback.filtering, true);
    }
};

class RenderChannelZDepth : public RenderChannel<ZDepthChannelCallback> {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "ZDepth");
        table.add("depth_from_camera", fromCamera, false);
        table.add("depth_black", callback.black, 0);
        table.add("depth_white", callback.white, 1000);
        table.add("depth_clamp", callback.clamp, true);
        table.add("filtering", callback.filtering, true);
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloPlugin::frameBegin(renderer);
        if (!fromCamera) return;
        callback.black = renderer->getFrameData()->clipNear;
        callback.white = renderer->getFrameData()->clipFar;
    }

private:
    bool fromCamera;
};

class RenderChannelVelocity : public RenderChannel<VelocityChannelCallback> {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "Velocity");
        table.add("clamp_velocity", callback.clamp, true);
        table.add("max_velocity", callback.maxVelocity, 1);
        table.addUnbound<float>("max_velocity_last_frame", 0);
        table.add("ignore_z", callback.ignoreZ, true);
        table.add("filtering", callback.filtering, true);
    }

    void frameBegin(KeloRenderer* renderer) override { KeloPlugin::frameBegin(renderer); }
    void frameEnd(KeloRenderer*) override {
        if (auto* report =
                queryInterface<KeloSettableParamInterface>(getParameter("max_velocity_last_frame")))
            report->setFloat(callback.getFastest(), 0, 0);
    }
};

KeloPluginDesc& renderChannelNormals() {
    return channelType<RenderChannelNormals>("RenderChannelNormals", 2005141003);
}
KeloPluginDesc& renderChannelBumpNormals() {
    return channelType<RenderChannelBumpNormals>("RenderChannelBumpNormals", 2011012801);
}
KeloPluginDesc& renderChannelZDepth() {
    return channelType<RenderChannelZDepth>("RenderChannelZDepth", 2005141004);
}
KeloPluginDesc& renderChannelVelocity() {
    return channelType<RenderChannelVelocity>("RenderChannelVelocity", 2008250201);
}

} // namespace KUtils
