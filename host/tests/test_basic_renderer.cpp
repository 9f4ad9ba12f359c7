/*
 * Drives a renderer through its public calls: starting, cancelling, frames, the view and edits of
 * the scene. Rendering goes on after render() has returned, so tests poll is_render_finished() or
 * cancel with waiting before they look at results. Each test loads the test plug-ins itself,
 * except the one that checks how calls answer without any.
 */
#include "host/basic_renderer.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

using namespace KUtils;

namespace {

struct Progress : SimplifiedProgressCallback {
    void WriteLine(const char*) override { lines++; }
    // Atomic, so that lines may be counted on one thread and read on another.
    std::atomic<int> lines = 0;
};

// A failed ASSERT leaves just this helper, not the test that called it. The renderer must have
// loaded the test library.
void addImage(BasicKeloRenderer& renderer, int frames) {
    KeloPlugin* image = renderer.new_plugin("TestImage", L"/image");
    ASSERT_TRUE(image);
    setIntParameter(image, "frames", frames);
}

} // namespace

TEST(BasicRenderer, StartsAndStopsFromManyThreads) {
    // Declared before the renderer and so destroyed after it: the render at the end of the test
    // may still report progress while the renderer goes away.
    Progress progress;
    BasicKeloRenderer renderer;
    ASSERT_TRUE(renderer.load_library(TEST_PLUGINS "host_test_plugins.so"));
    renderer.set_progress_callback(&progress);
    EXPECT_TRUE(renderer.is_render_finished());
    for (int i = 0; i < 30; i++) {
        if (i % 10 == 0) renderer.setup_kfb(nullptr); // twice is no harm
        // With 100000 frames the render cannot be over before the checks below. The image is added
        // in every round because a cancelled render leaves no plug-ins behind, as the last check
        // of the round shows.
        addImage(renderer, 100000);
        renderer.render();
        renderer.render(); // refused
        EXPECT_FALSE(renderer.is_render_finished());
        EXPECT_FALSE(renderer.isRenderAborted());
        if (i % 3 == 0) {
            // Does not wait for the end, yet the abort must already be visible when the call
            // returns.
            renderer.cancel_render(false);
            EXPECT_TRUE(renderer.isRenderAborted()) << "at once";
        }
        // Two threads cancel at once. The other one waits in odd rounds and not in even ones, and
        // it is joined before i changes, since it reads i by reference.
        std::thread other([&] { renderer.cancel_render(i % 2); });
        renderer.cancel_render(true);
        other.join();
        EXPECT_TRUE(renderer.is_render_finished());
        EXPECT_TRUE(renderer.isRenderAborted());
        EXPECT_FALSE(renderer.find_plugin(L"/image"));
    }
    EXPECT_GT(progress.lines, 0);
    addImage(renderer, 100000);
    renderer.render(); // and ends with its renderer
}

TEST(BasicRenderer, RendersItsFrames) {
    // With 0 frames the render must still end without failure. The current frame ends up equal to
    // the count: 0 for none, 3 for three.
    for (int frames : {0, 3}) {
        BasicKeloRenderer renderer;
        ASSERT_TRUE(renderer.load_library(TEST_PLUGINS "host_test_plugins.so"));
        addImage(renderer, frames);
        renderer.render();
        while (!renderer.is_render_finished()) std::this_thread::yield();
        EXPECT_FALSE(renderer.renderFailed());
        EXPECT_EQ(renderer.getHostFrameData()->currentFrame, frames);
    }
}

// Nothing is loaded or set up here, so each call must cope with what is absent and give a neutral
// answer.
TEST(BasicRenderer, AnswersWithoutFrameBufferAndEngine) {
    BasicKeloRenderer renderer;
    renderer.show_kfb(true);
    renderer.redirect_to_hdc(5);
    renderer.stop_redirect();
    EXPECT_FALSE(renderer.is_kfb_shown() || renderer.kfb_handle() || renderer.progress_handle());
    EXPECT_FALSE(renderer.save_kfb_image("/tmp/x.png") || renderer.saveKFBChannels(L"/tmp/x.png", true));
    renderer.configureInteractive(true);
    renderer.set_rt_engine_mode(3, false);
    renderer.setupNewPlugin(nullptr, nullptr, true);
    EXPECT_EQ(renderer.commitChanges(), 0);
    EXPECT_EQ(renderer.rt_engine_mode(), 0);
    // -1 tells that nothing could be searched, unlike the count of removed plug-ins that the
    // interactive test gets.
    EXPECT_EQ(renderer.remove_plugins_by_url_portion(L"/a", true), -1);
    renderer.append_to_xml_scene("a.xml");
    EXPECT_STREQ(renderer.get_xml_scene_file_at_index(0), "a.xml");
    EXPECT_EQ(renderer.get_xml_scene_file_at_index(1), nullptr);
    EXPECT_EQ(renderer.get_xml_scene_file_at_index(-1), nullptr);
}

TEST(BasicRenderer, ForgetsAViewThatGoes) {
    BasicKeloRenderer renderer;
    ASSERT_TRUE(renderer.load_library(TEST_PLUGINS "host_test_plugins.so"));
    renderer.setup_rt_engine();
    // The view can go in two ways: it is replaced by nothing in the first round and cleared with
    // the whole scene in the second.
    for (const bool all : {false, true}) {
        KeloPlugin* view = renderer.new_plugin("TestPaint", L"/view");
        renderer.setCameraPlugin(view);
        EXPECT_EQ(renderer.getCameraPlugin(), view);
        all ? renderer.clear() : renderer.setupNewPlugin(nullptr, view, false);
        EXPECT_EQ(renderer.getCameraPlugin(), nullptr) << "another one may get its place in memory";
    }
}

TEST(BasicRenderer, EditsScenesForTheInteractiveEngine) {
    BasicKeloRenderer renderer;
    ASSERT_TRUE(renderer.load_library(TEST_PLUGINS "host_test_plugins.so"));
    renderer.setup_rt_engine();
    renderer.setCameraPlugin(nullptr);
    EXPECT_EQ(renderer.commitChanges(), 0) << "a render that takes no edits must not begin anew";
    renderer.configureInteractive(true);
    renderer.set_rt_engine_mode(1, false); // there is no such engine here
    // A portion matches whole steps of a path: removing /house takes /house and /house/door, which
    // makes 2, but leaves /household.
    for (const wchar_t* name : {L"/house", L"/house/door", L"/household", L"/garden"})
        ASSERT_TRUE(renderer.new_plugin("TestPaint", name));
    // Names are found whatever their case.
    EXPECT_TRUE(renderer.find_plugin(L"/HOUSE"));
    EXPECT_EQ(renderer.remove_plugins_by_url_portion(L"/house", true), 2);
    EXPECT_FALSE(renderer.find_plugin(L"/house/door"));
    EXPECT_TRUE(renderer.find_plugin(L"/household"));

    const std::string file = testing::TempDir() + "unnamed.klscene";
    // The temporary stream is closed at the end of this statement, so the whole text is on disk
    // before it is read.
    std::ofstream(file) << R"({"kelo_scene": 1, "plugins": [{"type": "TestImage"}]})";
    ASSERT_TRUE(renderer.readKLScene(file.c_str()));
    // A plug-in without a name gets one from its type and a number.
    EXPECT_TRUE(renderer.find_plugin(L"/TestImage 1"));
}
