/*
 * Checks which plugin hooks a render calls, in which order, and how they pair up when plugins come
 * late, cancel or throw. The plugins here append the hook and their own name to one global list,
 * which the tests compare as a whole or filter by hook with callsOf(). The fixture empties that
 * list, and its add() and use() build the plugins and the references between them before the
 * render starts. Callbacks in frameBegin and frameEnd let a test step in while the render is
 * running.
 */
#include "core/render/tests/test_render.h"

#include "sdk/params/def_params.h"

using namespace KUtils;
using testing::ElementsAre;

namespace {

// Entries read "hook name" in the order of the calls. It is shared by the tests, so the
// constructor of Hooks clears it.
std::vector<std::string> calls;

// Writes down its hooks. As settings it is set up too.
class Recorder : public KeloPlugin, public RenderSettingsInterface {
public:
    using KeloPlugin::KeloPlugin;
    PluginBase* getPlugin() override { return this; }
    // Without isSettings the plugin does not offer the settings interface here, and then its
    // setupSequence and setupFrame do not turn up in the expected calls.
    PluginInterface* newInterface(InterfaceID id) override {
        if (id == RenderSettingsInterface::ID && isSettings)
            return static_cast<RenderSettingsInterface*>(this);
        return KeloPlugin::newInterface(id);
    }
    void setupSequence(KeloSequenceData*) override { log("sequence"); }
    void setupFrame(KeloFrameData*) override { log("frame"); }
    void renderBegin(KeloRenderer*) override { log("renderBegin"); }
    void frameBegin(KeloRenderer* renderer) override {
        // Logged before the callback runs, so the call is on record even if the callback throws or
        // cancels.
        log("frameBegin");
        if (onFrameBegin) onFrameBegin(*renderer);
    }
    void frameEnd(KeloRenderer* renderer) override {
        log("frameEnd");
        if (onFrameEnd) onFrameEnd(*renderer);
    }
    void renderEnd(KeloRenderer*) override { log("renderEnd"); }

    void log(const std::string& hook) { calls.push_back(hook + " " + getName()); }
    bool isSettings = false;
    std::function<void(KeloRenderer&)> onFrameBegin, onFrameEnd;
};

// A view writes the camera; several may be there.
class View : public RenderViewBase {
public:
    using RenderViewBase::RenderViewBase;
    PluginBase* getPlugin() override { return this; }
    void setupSequence(KeloSequenceData*) override { calls.push_back(std::string("sequence ") + getName()); }
    void setupFrame(KeloFrameData*) override { calls.push_back(std::string("frame ") + getName()); }
};

// Gives the types made by type() the parameter "uses", through which use() links one plugin to
// another.
void declare(KeloParameterListDesc& params) { params.addParamPlugin("uses", 0, -1, nullptr, nullptr); }

// Makes a type on the first request for its ID and returns the same one later, so both views of
// 2004090101 share a type. The static map keeps types alive beyond the single test, and there is a
// separate map for each T.
template<class T = Recorder> PluginType<T>& type(PluginID id) {
    static std::map<PluginID, std::unique_ptr<PluginType<T>>> types;
    auto& made = types[id];
    if (!made) made.reset(new PluginType<T>("Type", id, {}, declare));
    return *made;
}

std::vector<std::string> callsOf(const std::string& hook) {
    // The space after the hook keeps "frame" from matching "frameBegin", and the rest may hold
    // spaces itself: "frame first view" gives "first view".
    std::vector<std::string> names;
    for (const std::string& call : calls)
        if (call.starts_with(hook + " ")) names.push_back(call.substr(hook.size() + 1));
    return names;
}

struct Hooks : testing::Test {
    Hooks() { calls.clear(); }

    Recorder& add(const char* name, InstanceID id, PluginID typeID = 9100, bool settings = false) {
        Recorder& plugin = render.add<Recorder>(type(typeID), id);
        plugin.setName(name);
        plugin.isSettings = settings;
        return plugin;
    }
    void use(Recorder& user, PluginBase& used) {
        // The parameter is passed as a raw pointer, so it is kept here. As references is declared
        // before render, it is also destroyed after it.
        references.push_back(std::make_unique<DefPluginParam>("uses", &used));
        ASSERT_TRUE(user.setParameter(references.back().get()));
    }

    std::vector<std::unique_ptr<DefPluginParam>> references;
    TestRender render;
};

// Used plugins come before their users, whatever their instance IDs: node 10 uses material 20,
// which uses texture 30, and the order is texture, material, node. The settings have an order of
// their own, which differs between the setup hooks and the rest.
TEST_F(Hooks, FollowReferencesAndOverrides) {
    Recorder &material = add("material", 20), &node = add("node", 10), &texture = add("texture", 30);
    use(node, material);
    use(material, texture);
    Recorder &ringA = add("ring 41", 41), &ringB = add("ring 42", 42), &ringC = add("ring 43", 43),
             &user = add("user", 40);
    use(ringA, ringB);
    use(ringB, ringC);
    // Closes the ring 41, 42, 43, 41, for which no order can put every used plugin first. In the
    // expected list just this link is broken: 43 comes before its users 42 and 40, and 42 before
    // 41.
    use(ringC, ringA);
    use(user, ringC);
    add("engine", 50, 2007032001, true);
    add("default camera", 51, 2012052901, true);
    add("camera", 52, 2005092101, true);
    add("lens", 53, 2005092117, true);
    add("options", 54, 9101, true);
    add("units", 55, 2007041202, true);
    add("time", 56, 2012021701, true);
    render.add<View>(type<View>(2007111502), 57).setName("exr");
    View& first = render.add<View>(type<View>(2004090101), 58);
    first.setName("first view");
    render.add<View>(type<View>(2004090101), 59).setName("second view");

    ASSERT_TRUE(render.render());
    for (const char* hook : {"sequence", "frame"})
        EXPECT_THAT(callsOf(hook), ElementsAre("time", "lens", "second view", "first view", "camera", "units",
                                               "options", "default camera", "engine", "exr"))
            << hook;
    const std::vector<std::string> order = {"units",   "engine", "default camera", "camera",   "lens",
                                            "options", "time",   "texture",        "material", "node",
                                            "ring 43", "user",   "ring 42",        "ring 41"};
    // The ending hooks run in the same order as the beginning ones, not in reverse. The views are
    // missing because View does not log these hooks.
    for (const char* hook : {"renderBegin", "frameBegin", "frameEnd", "renderEnd"})
        EXPECT_EQ(callsOf(hook), order) << hook;
}

TEST_F(Hooks, LatePluginsCatchUp) {
    Recorder& mother = add("mother", 10);
    // The child is made in the middle of frameBegin, after renderBegin has passed. It gets the
    // four hooks it missed once "last" has had its frameBegin.
    mother.onFrameBegin = [&](KeloRenderer&) { add("child", 20, 9101, true); };
    // Deleted before its own frameEnd, so the child has neither frameEnd nor renderEnd in the
    // list. The second frame makes it anew under the same ID, and it catches up again.
    mother.onFrameEnd = [&](KeloRenderer&) { render.plugins->deletePlugin(render.plugins->getPlugin(20)); };
    add("last", 30);

    // The frames are driven by hand to have two of them within one sequence: renderBegin and
    // renderEnd come once, the eight calls of ofFrame twice.
    KeloFrameData frame;
    ASSERT_TRUE(render.renderer.beginSequence(&render.sequence));
    for (int i = 0; i < 2; i++) {
        ASSERT_TRUE(render.renderer.beginFrame(&frame));
        render.renderer.renderImage({});
        render.renderer.endFrame();
    }
    render.renderer.endSequence();
    const std::vector<std::string> ofFrame = {"frameBegin mother", "frameBegin last", "sequence child",
                                              "renderBegin child", "frame child",     "frameBegin child",
                                              "frameEnd mother",   "frameEnd last"};
    std::vector<std::string> expected = {"renderBegin mother", "renderBegin last"};
    for (int i = 0; i < 2; i++) expected.insert(expected.end(), ofFrame.begin(), ofFrame.end());
    expected.insert(expected.end(), {"renderEnd mother", "renderEnd last"});
    EXPECT_EQ(calls, expected);
}

TEST_F(Hooks, EndWhatHasBegunWhenTheRenderIsCancelled) {
    add("begun", 10).onFrameBegin = [&](KeloRenderer&) { render.progress.SetAbort(1); };
    add("late", 20);
    EXPECT_FALSE(render.render());
    // "late" has no frameBegin and so no frameEnd, but it had renderBegin and must get renderEnd.
    EXPECT_THAT(calls, ElementsAre("renderBegin begun", "renderBegin late", "frameBegin begun",
                                   "frameEnd begun", "renderEnd begun", "renderEnd late"));
    // Cancelling is no failure and leaves no message.
    EXPECT_EQ(render.progress.text, "");

    calls.clear();
    EXPECT_FALSE(render.render()) << "it is still cancelled";
    EXPECT_THAT(calls, ElementsAre());
}

TEST_F(Hooks, FailureEndsRenderWithMessage) {
    Recorder& bad = add("bad", 10);
    add("good", 20);
    bad.onFrameBegin = [](KeloRenderer&) { throw "out of paint"; };
    EXPECT_FALSE(render.render());
    EXPECT_THAT(render.progress.text, testing::HasSubstr("[bad] out of paint"));
    EXPECT_TRUE(render.progress.GetAbort());
    // The plugin that threw in frameBegin gets its ending hooks too.
    for (const char* hook : {"frameEnd", "renderEnd"})
        EXPECT_THAT(callsOf(hook), ElementsAre("bad", "good")) << hook;
    EXPECT_FALSE(render.renderer.isFrameInProgress());

    // With the flag still set the render would end before any hook, as in the test above, and the
    // second throw would not happen.
    render.progress.SetAbort(0);
    // An int carries no text, so the message falls back to a general one but still names the
    // plugin.
    bad.onFrameBegin = [](KeloRenderer&) { throw 7; };
    EXPECT_FALSE(render.render());
    EXPECT_THAT(render.progress.text, testing::HasSubstr("[bad] Unknown exception"));
}

} // namespace
