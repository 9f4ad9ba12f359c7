/*
 * Checks the times that the renderer gives a frame, the state that SequenceData keeps during a
 * render and that shading asks for, and the text that writeParameter makes of parameters. The
 * tests make the host's calls by hand: createSequenceData comes first, then getHostSequenceData
 * gives the object that the frame and render calls work on. Tests that reopen the sequence data
 * release it at their end.
 */
#include "host/advanced_plugin_renderer.h"
#include "host/intersection_shader.h"
#include "host/plugin_dump.h"
#include "sdk/params/def_params.h"
#include "sdk/params/nested_params.h"

#include <kelo/context.h>

#include <gtest/gtest.h>

#include <sstream>

using namespace KUtils;

TEST(FrameHook, GivesTheFrameItsTimes) {
    AdvancedPluginRenderer renderer;
    renderer.createSequenceData();
    SequenceData& sequence = *renderer.getHostSequenceData();
    FrameData frame;
    const struct {
        double start;
        float framesPerSecond, duration, center;
        double t, begin, end;
    } cases[] = {{0, 24, 1, 0.5f, 1 / 24.0, 1 / 24.0, 2 / 24.0}, {2, 25, 0.5f, 0.25f, 2.04, 2.04, 2.06}};
    // The time is animStart plus the frames since frameStart divided by the rate: 2 + (11 - 10) /
    // 25 = 2.04. The shutter interval lies around its centre, in frames: it begins at 2.04 + (0.25
    // - 0.5 / 2) / 25 = 2.04 and ends 0.5 / 25 later, at 2.06.
    for (const auto& c : cases) {
        sequence.animStart = c.start;
        sequence.framesPerSecond = c.framesPerSecond;
        sequence.frameStart = 10;
        sequence.motionBlur.duration = c.duration;
        sequence.motionBlur.interval_center = c.center;
        frame.currentFrame = 11;
        renderer.frameHook(frame, sequence);
        EXPECT_DOUBLE_EQ(frame.t, c.t);
        EXPECT_DOUBLE_EQ(frame.frameStart, c.begin);
        EXPECT_DOUBLE_EQ(frame.frameEnd, c.end);
    }
}

TEST(FrameHook, FollowsEditsOfTheAnimation) {
    for (const bool isServer : {false, true}) {
        AdvancedPluginRenderer renderer;
        renderer.createSequenceData();
        SequenceData& sequence = *renderer.getHostSequenceData();
        renderer.reopenSequenceData(&sequence);
        sequence.isServer = isServer;
        FrameData frame;
        frame.currentFrame = 10;
        if (!isServer) sequence.frameStart = 10; // a server doesn't know the scene yet
        renderer.frameHook(frame, sequence);
        // Changes the scene and has the times worked out again. currentFrame goes back to 10
        // before each update, so no edit builds on the number that the last one produced.
        const auto edit = [&](int first, double start, float framesPerSecond) {
            sequence.frameStart = first;
            sequence.animStart = start;
            sequence.framesPerSecond = framesPerSecond;
            frame.currentFrame = 10; // as the frame was begun
            renderer.updateFrameTimes(frame);
            return std::pair(frame.currentFrame, frame.t);
        };
        // The frame was begun as the first of the animation and stays the first: when frameStart
        // moves to 20, it becomes frame 20 at the new animStart, 3.0.
        EXPECT_EQ(edit(20, 3, 4), std::pair(20, 3.0)) << "a server gets the scene with this edit";
        EXPECT_EQ(edit(10, 2, 4), std::pair(10, 2.0));
        const int list[] = {12, 13};
        sequence.setFrames(list, 2);
        // With a list, its first entry is the first frame, but time still counts from frameStart:
        // 2 + (12 - 10) / 4 = 2.5.
        EXPECT_EQ(edit(10, 2, 4), std::pair(12, 2.5));
        // A count of 0 takes the list away even though the pointer isn't null, and frameStart
        // decides again.
        sequence.setFrames(list, 0);
        EXPECT_EQ(edit(10, 2, 4), std::pair(10, 2.0));
        renderer.releaseSequenceData();
    }
}

TEST(SequenceData, AnswersItsParts) {
    SequenceData sequence(nullptr);
    sequence.setDefaults();
    auto* environment = sequence.newInterface(2005022401);
    EXPECT_TRUE(environment);
    // Two ids lead to the same environment interface, and its getPlugin leads back to the
    // sequence.
    EXPECT_EQ(environment, sequence.newInterface(200701291038));
    EXPECT_EQ(environment->getPlugin(), &sequence);
    for (InterfaceID id : {2005131001ull, 2005052501ull, 2007041201ull, 2007070100ull, 200711081131ull,
                           2007113001ull, 2010102801ull, 2012051701ull, 2012092701ull, 2012071301ull}) {
        ASSERT_TRUE(sequence.newInterface(id)) << id;
        EXPECT_EQ(sequence.newInterface(id)->getPlugin(), &sequence);
    }
    // Ids must be compared in all 64 bits: cut to 32, this one would equal the known 2007070100.
    EXPECT_FALSE(sequence.newInterface(2007070100ull | 1ull << 40));
}

TEST(SequenceData, KeepsOverridesAndExclusionsForEachThread) {
    // Excludes objects with key 5 only, and paints a colour that the surface below never gives.
    struct Exclusion : ObjectExclusionInterface {
        PluginBase* getPlugin() override { return nullptr; }
        int isExcluded(KeloContext&, int key) override { return key == 5; }
        void shadeShortCircuit(KeloContext& ctx, int) override { ctx.result.color = Color(1, 2, 3); }
        int shortCircuits(KeloContext&) override { return 1; }
    } exclusion;
    struct : Shadeable {
        void shade(KeloContext& ctx) override { ctx.result.color = Color(7.0f); }
    } surface;
    AdvancedPluginRenderer renderer;
    renderer.createSequenceData();
    SequenceData& sequence = *renderer.getHostSequenceData();
    renderer.reopenSequenceData(&sequence);
    sequence.numThreads = 2;

    KeloContext sender, hit;
    hit.renderer = &renderer;
    hit.parent = &sender;
    hit.objectKey = 5;
    hit.hitKind = hitSurface;
    hit.shadeable = &surface;
    sender.serial = 9;
    sender.slotIndex = 4;
    OrlithIntersectionShader shader;
    // Shades the hit and tells by the colour who answered: 1, 2, 3 comes from the exclusion, 7
    // from the surface. The shader reaches the sender through hit.parent, so changes to the sender
    // count as well.
    const auto isExcluded = [&] {
        shader.shade(hit);
        return hit.result.color == Color(1, 2, 3);
    };
    auto* override = reinterpret_cast<EnvironmentOverrideInterface*>(&exclusion); // only compared
    sequence.pushEnvironment(sender, override); // outside a render nobody keeps it
    EXPECT_EQ(sequence.getEnvironment(sender), nullptr);
    EXPECT_FALSE(isExcluded());

    sequence.renderBegin(&renderer);
    // A pop with nothing pushed in this render must not upset the push that follows.
    sequence.popEnvironment(sender);
    sequence.pushEnvironment(sender, override);
    EXPECT_EQ(sequence.getEnvironment(sender), override);
    sequence.setExclusion(sender, &exclusion);
    EXPECT_TRUE(isExcluded());
    // The exclusion is still set, but it answers no for key 6, so the surface is shaded.
    hit.objectKey = 6;
    EXPECT_FALSE(isExcluded());
    hit.objectKey = 5;
    // A sender with this flag gets no exclusion, although its serial and the key still match.
    sender.rayFlags = rayNoResultCache;
    EXPECT_FALSE(isExcluded());
    sender.rayFlags = 0;
    // An exclusion belongs to the serial that the sender had when it was set, 9; under 10 the same
    // context doesn't find it.
    sender.serial = 10;
    EXPECT_FALSE(isExcluded());
    // The serial must match again, or the check after frameBegin would pass without showing that
    // the frame's end dropped the exclusion.
    sender.serial = 9;
    // The override was never popped; the end of the frame drops it too.
    sequence.frameEnd(&renderer);
    EXPECT_EQ(sequence.getEnvironment(sender), nullptr);
    sequence.frameBegin(&renderer);
    EXPECT_FALSE(isExcluded());
    sequence.renderEnd(&renderer);
    renderer.releaseSequenceData();
}

TEST(PluginDump, WritesEveryKindOfParameterOnce) {
    DefIntListParam numbers("numbers"), none("none");
    for (int i : {1, 2}) numbers.setInt(i, -1, 0);
    DefStringParam text("a<b", "\"1\" < 2 & 3");
    MapChannelParam channels("channels");
    KUtils::MapChannel channel;
    channel.idx = 3;
    channel.verts.append(Vector(1, 2, 3));
    // Only one vertex exists, so corner 5 points to nothing: faces are written as they are,
    // without a look at verts.
    for (int corner : {0, 5}) channel.faces.append(corner);
    channels.addChannel(channel);
    DefMtlMultiParam materials("materials");
    // With a null material only the id, 8, is written.
    materials.addMaterial(8, nullptr);
    const struct {
        KeloPluginParameter& parameter;
        const char* text;
    } cases[] = {
        {numbers,
         "<Param name=\"numbers\" type=\"paramtype_int\">\n<value>\n<entry> 1 </entry>\n<entry> 2 </entry>\n"
         "</value>\n</Param>\n"},
        {none, "<Param name=\"none\" type=\"paramtype_int\">\n<value> 0 </value>\n</Param>\n"},
        {text, "<Param name=\"a&lt;b\" type=\"paramtype_string\">\n<value> \"1\" &lt; 2 &amp; 3 "
               "</value>\n</Param>\n"},
        {channels,
         "<Param name=\"channels\" type=\"paramtype_list\">\n<list type=\"paramtype_list\">\n"
         "<list type=\"paramtype_list\">\n<value> 3 </value>\n<value>\n<entry> \n<x> 1 </x>\n<y> 2 </y>\n"
         "<z> 3 </z>\n</entry>\n</value>\n<value>\n<entry> 0 </entry>\n<entry> 5 </entry>\n</value>\n"
         "</list>\n</list>\n</Param>\n"},
        {materials, "<Param name=\"materials\" type=\"paramtype_list\">\n<list type=\"paramtype_list\">\n"
                    "<list type=\"paramtype_list\">\n<value> 8 </value>\n</list>\n</list>\n</Param>\n"},
    };
    // Compares the whole text, line breaks included. An empty list gives the single value 0
    // instead of entries, and in text < and & are escaped while quotes stay.
    for (const auto& c : cases) {
        std::ostringstream out;
        writeParameter(c.parameter, out);
        EXPECT_EQ(out.str(), c.text);
    }
}
