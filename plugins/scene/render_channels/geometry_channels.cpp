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
    // Starts elements at the facing normal instead of zero, so that a pixel which receives no
    // sample agrees with what read gives for an uncovered one.
    void clearBuffer(void* elements, int count) override { std::fill_n(&valueAt(elements), count, facing); }

private:
    // Fills up the part of the normal that transparency leaves open. If the channel holds
    // (0.5,0,0) and the transparency is 0.5 in all three colours, the result is (0.5,0,0) +
    // (0,0,0.5) = (0.5,0,0.5). The sum isn't brought to unit length here.
    Vector read(Fragment& fragment, int channel) override {
        Color uncovered;
        fragment.getValue(channelTransparency, &uncovered);
        return MeanChannelCallback::read(fragment, channel) + facing * uncovered.intensity();
    }

    // The camera looks along -Z, so +Z points back at it.
    const Vector facing{0, 0, 1};
};

class RenderChannelNormals : public RenderChannel<NormalChannelCallback> {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "Normals", "The name of the channel");
        table.add("filtering", callback.filtering, true,
                  "true for the mean of a pixel's samples, false for the object that covers most of it");
    }
};

// Unlike RenderChannelNormals, its callback counts uncovered parts as facing the camera, so edges
// against the background blend towards (0,0,1).
class RenderChannelBumpNormals : public RenderChannel<BumpNormalChannelCallback> {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "BumpNormals", "The name of the channel");
        table.add("filtering", callback.filtering, true,
                  "true for the mean of a pixel's samples, false for the object that covers most of it");
    }
};

class RenderChannelZDepth : public RenderChannel<ZDepthChannelCallback> {
public:
    using RenderChannel::RenderChannel;

    void describe(Parameters& table) {
        table.add("name", callback.name, "ZDepth", "The name of the channel");
        table.add("depth_from_camera", fromCamera, false,
                  "true to take the clipping planes of the camera for depth_black and depth_white");
        table.add("depth_black", callback.black, 0, "The distance that is black, in scene units");
        table.add("depth_white", callback.white, 1000, "The distance that is white, in scene units");
        table.add("depth_clamp", callback.clamp, true, "true to limit the values to 0 to 1");
        table.add("filtering", callback.filtering, true,
                  "true for the mean of a pixel's samples, false for the object that covers most of it");
    }

    // With depth_from_camera, the camera's planes replace depth_black and depth_white in the same
    // fields. They have to be written after the plug-in's own frameBegin, so that a reading of the
    // bound parameters can't put the scene's values back, and anew for each frame, as the planes
    // may change. RenderView fills clipNear and clipFar whether or not its clipping is on.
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
        table.add("name", callback.name, "Velocity", "The name of the channel");
        table.add("clamp_velocity", callback.clamp, true, "true to limit the values to -1 to 1");
        table.add("max_velocity", callback.maxVelocity, 1, "The motion that counts as 1, in pixels a frame");
        // Bound to no field: the value travels outwards, from the callback to the parameter in
        // frameEnd.
        table.addUnbound<float>("max_velocity_last_frame", 0,
                                "Written by the renderer: the fastest motion that it has met");
        table.add("ignore_z", callback.ignoreZ, true,
                  "true to leave out motion towards the camera and away from it");
        table.add("filtering", callback.filtering, true,
                  "true for the mean of a pixel's samples, false for the object that covers most of it");
    }

    // Calls the plug-in's own frameBegin, which the empty one of RenderChannel would leave out.
    void frameBegin(KeloRenderer* renderer) override { KeloPlugin::frameBegin(renderer); }
    // Reports after the frame, when the callback has met its motions. A scene can read the value
    // and use it as max_velocity for another render.
    void frameEnd(KeloRenderer*) override {
        // A parameter that is missing or can't be set gives null here, and the report is left out.
        if (auto* report =
                queryInterface<KeloSettableParamInterface>(getParameter("max_velocity_last_frame")))
            report->setFloat(callback.getFastest(), 0, 0);
    }
};

// This function and those below are the entries that library.cpp lists. Each returns a reference
// to a static object, so callers don't own it.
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
