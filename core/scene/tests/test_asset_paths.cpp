/*
 * Checks how checkAssetPath turns the path stored in a scene into a file that exists on this
 * machine, rewriting the caller's buffer when it succeeds. One buffer goes through the whole test,
 * first with no search folders, then with KELO_ASSETS_PATH set, so the steps depend on their
 * order. The environment is shared by the process and is therefore reset at the end.
 */
#include "core/render/tests/test_render.h"

#include "platform/environment.h"
#include "sdk/progress/abort.h"

#include <kelo/core.h>

#include <gmock/gmock.h>

#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>

using namespace KUtils;

TEST(AssetPaths, FindsFilesByNameInTheFoldersAsTheyAreNow) {
    const std::string folder = testing::TempDir() + "assets_" + std::to_string(getpid());
    // A folder with an image's name, needed further down to show that a match must be a file.
    std::filesystem::create_directories(folder + "/maps/inner.png");
    std::ofstream(folder + "/maps/Wood.png") << "x";
    platform::setEnvironment("KELO_ASSETS_PATH", nullptr);

    char name[512] = "C:\\textures\\wood.PNG";
    TestRender render;
    Messages& messages = render.progress;
    Messages other;
    // A missing file is told once per render to each receiver: three calls in a render add one
    // line to messages, so it holds one line after the first render and two after the second.
    for (int renders = 1; renders <= 2; renders++) {
        EXPECT_TRUE(render.renderer.beginSequence(&render.sequence));
        EXPECT_FALSE(checkAssetPath(name, sizeof name, &other, false));
        for (int i = 0; i < 2; i++) EXPECT_FALSE(checkAssetPath(name, sizeof name, &messages, false));
        EXPECT_EQ(std::ranges::count(messages.text, '\n'), renders) << "each tells once";
    }
    EXPECT_STREQ(name, "C:\\textures\\wood.PNG");
    EXPECT_FALSE(checkAssetPath(name, sizeof name, &messages, true));
    EXPECT_THAT(messages.text, testing::HasSubstr("aborting render"));
    EXPECT_EQ(messages.GetAbort(), abortFailed);

    platform::setEnvironment("KELO_ASSETS_PATH", ("/nowhere;" + folder + "/maps").c_str());
    const std::string found = folder + "/maps/Wood.png";
    char small[30] = "wood.png";
    // The size passed is at most the path's length without its closing zero, so the result cannot
    // fit and the buffer has to stay as it was.
    EXPECT_FALSE(checkAssetPath(small, int(std::min(sizeof small, found.size())), nullptr, false))
        << "no room for the path";
    EXPECT_STREQ(small, "wood.png");
    // The buffer still holds the Windows path; its folders are dropped and wood.PNG matches
    // Wood.png, whose spelling on disk is returned.
    EXPECT_TRUE(checkAssetPath(name, sizeof name, nullptr, false));
    EXPECT_EQ(name, found);
    std::strcpy(name, "x/inner.png");
    EXPECT_FALSE(checkAssetPath(name, sizeof name, nullptr, false)) << "a folder is no file";
    std::strcpy(name, (folder + "\\maps\\Wood.png").c_str());
    EXPECT_TRUE(checkAssetPath(name, sizeof name, nullptr, false));
    EXPECT_EQ(name, found);

    platform::setEnvironment("KELO_ASSETS_PATH", nullptr);
    std::filesystem::remove_all(folder);
}
