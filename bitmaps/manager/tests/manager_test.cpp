/*
 * Checks the bitmap manager and the naming of tiles against image files that the tests write
 * themselves. A manager test writes a picture, asks for a handle, loads it and then reads colours
 * from the buffer; before the load, and after a cancelled one, the buffer is null. The fixture
 * gives each test a manager of its own and gathers the messages of its loads, so that a test can
 * tell from the text how often a file was read. Asset folders belong to the whole process and are
 * set up before main runs. The tests of tile names need no manager: they compare names, kinds and
 * matches in tables.
 */
#include "bitmaps/buffers/color_curve.h"
#include "bitmaps/buffers/tests/tiled_files.h"
#include "bitmaps/manager/asset_search.h"
#include "bitmaps/manager/bitmap_manager.h"
#include "bitmaps/manager/multi_buffer.h"
#include "bitmaps/manager/tile_names.h"
#include "imageio/files/tests/file_test.h"
#include "platform/environment.h"
#include "sdk/progress/simplified_progress.h"

#include <kelo/texture.h>

#include <gmock/gmock.h>

#include <mutex>
#include <thread>
#include <unistd.h>

using namespace KUtils;
namespace fs = std::filesystem;

namespace {

// The folders for assets are looked up once a process: they have to be there before the first test.
struct Assets : testing::Environment {
    Assets() {
        fs::create_directories(folder + "second");
        // The folders are separated by semicolons. The first is not made here, and "second/" comes
        // last, so a file that lies there is found after the others have been passed over.
        platform::setEnvironment("KELO_ASSETS_PATH",
                                 ("/nowhere;" + folder + ";" + folder + "second/").c_str());
    }
    void TearDown() override { fs::remove_all(folder); }
    // Initialised before the constructor's body, which already uses it. The process number keeps
    // test runs that share a temporary folder apart, and the slash at the end lets file names be
    // appended directly.
    const std::string folder = testing::TempDir() + "kelo_assets_" + std::to_string(getpid()) + "/";
};
// Creating the object during static initialisation is what makes the folders exist in time; SetUp
// would run after main has begun. GoogleTest owns the object from here on and deletes it, so
// nothing else may.
const Assets& assets = *static_cast<Assets*>(testing::AddGlobalTestEnvironment(new Assets));

struct Messages : SimplifiedProgressCallback {
    // Several threads may load with the same callback, so lines are appended under the lock.
    void WriteLine(const char* line) override {
        std::lock_guard lock(mutex);
        text += std::string(line) + "\n";
    }
    // Empties the text, so that the next check sees nothing but newer messages. It takes no lock:
    // call it when no thread is loading, as the tests do after their joins.
    std::string take() { return std::exchange(text, ""); }
    std::mutex mutex;
    std::string text;
};

class ManagerTest : public FileTest {
protected:
    // Deletes whichever manager the pointer holds at the end. A test that puts in another one has
    // to delete the first itself. The body runs before the members are destroyed, so the messages
    // outlive the manager.
    ~ManagerTest() override { deleteDefaultBmpManager(manager); }

    // All four pixels are alike, so a lookup gives the same red wherever it falls. A failed ASSERT
    // leaves this function but not the test that called it.
    void writeImage(const std::string& file, float red, float alpha = 1) {
        PixelSource pixels(2, 2, [&](int, int) { return AColor(red, 0, 0, alpha); });
        ASSERT_FALSE(SaveImageFile(file.c_str(), &pixels, 0, 1, -1).error());
    }
    // Works on a copy of the settings because the file name is put into it; a fileName in `like`
    // is overwritten. The pointer is good for as long as `name` lives.
    BitmapHandle* getHandle(const std::string& name, const BitmapLoadParams& like = {}) {
        BitmapLoadParams params = like;
        params.fileName = name.c_str();
        return manager->getBitmapHandle(&params);
    }
    ErrorCode load(BitmapHandle* handle) { return manager->loadBitmap(handle, nullptr, nullptr, &messages); }
    // Reads the middle of the picture. The buffer is used without a check for null, so the handle
    // has to be loaded.
    float red(BitmapHandle* handle) {
        const float uv[] = {0.5f, 0.5f};
        return manager->getBitmapBuffer(handle)->getNearestColor(uv, 1).color.r;
    }

    Messages messages;
    BmpManager* manager = newDefaultBmpManager();
};

// A point of a texture whose surface has user attributes.
struct Point : TileLookupContext {
    Point(float u, float v, const char* plate = nullptr, int key = 0) : u(u), v(v), plate(plate), key(key) {}
    PluginBase* getPlugin() override { return nullptr; }
    void getTexCoord(float uv[2]) override {
        uv[0] = u;
        uv[1] = v;
    }
    int getTokenSetKey() override { return key; }
    const char* getTokenValue(const char* token) override {
        // A null plate looks the same to the caller as a token that is not known.
        return std::string(token) == "plate" ? plate : nullptr;
    }
    // Nothing sets this back, so each case that is checked needs a new Point.
    void tileMissing(int) override { missing = true; }
    int getTileMode() override { return 1; }

    const float u, v;
    const char* plate;
    const int key;
    bool missing = false;
};

} // namespace

TEST_F(ManagerTest, LoadsEachFileOnceForAllWhoWantItAlike) {
    // Null parameters and parameters without a file name both give a null handle, and loading a
    // null handle is an error rather than a crash.
    EXPECT_EQ(manager->getBitmapHandle(nullptr), nullptr);
    BitmapLoadParams nameless;
    EXPECT_EQ(manager->getBitmapHandle(&nameless), nullptr);
    EXPECT_EQ(manager->loadBitmap(nullptr, nullptr, nullptr, nullptr).getErrorCode(), -1);

    writeImage(path("a.png"), 1);
    BitmapHandle* handle = getHandle(path("a.png"));
    // For this file the layer and the alpha name make no difference, so the handle is shared and
    // now wanted twice. Another filter type gets a handle of its own.
    EXPECT_EQ(getHandle(path("a.png"), {.layer = "sky", .alpha = "mask"}), handle);
    EXPECT_NE(getHandle(path("a.png"), {.filterType = 1}), handle);
    // Asking for a handle reads nothing yet.
    EXPECT_EQ(manager->getBitmapBuffer(handle), nullptr);

    std::vector<std::thread> threads; // all but one wait for the first
    for (int i = 0; i < 8; i++)
        threads.emplace_back([&] {
            EXPECT_FALSE(load(handle).error());
            EXPECT_EQ(red(handle), 1);
        });
    for (std::thread& thread : threads) thread.join();
    // Eight loads, but a single line: the file was read once, and each thread still found the
    // finished buffer when its own load returned.
    EXPECT_EQ(messages.take(), "Bitmap file \"" + path("a.png") + "\" loaded.\n");

    // Two calls have asked for this handle, so it takes two releases before the buffer goes.
    manager->releaseBitmapHandle(handle);
    EXPECT_EQ(red(handle), 1) << "another one wants it";
    manager->releaseBitmapHandle(handle);
    EXPECT_EQ(manager->getBitmapBuffer(handle), nullptr);
    // The new picture has red 0 instead of 1. The handle comes back at the same address, and the
    // colour shows that the load has read the file again.
    writeImage(path("a.png"), 0);
    EXPECT_EQ(getHandle(path("a.png")), handle);
    EXPECT_FALSE(load(handle).error());
    EXPECT_EQ(red(handle), 0);
    // Unlike a release, this drops the buffer although the handle is still wanted.
    manager->unloadBitmap(handle);
    EXPECT_EQ(manager->getBitmapBuffer(handle), nullptr);

    // The old manager goes first, since the fixture deletes just the one that the pointer holds in
    // the end. The handle must then be asked for again from the new manager.
    deleteDefaultBmpManager(manager);
    manager = newDefaultBmpManager(1, nullptr);
    handle = getHandle(path("a.png"));
    load(handle);
    manager->releaseBitmapHandle(handle);
    EXPECT_EQ(red(handle), 0) << "this manager keeps what it has";
    manager->unloadAll(0);
    EXPECT_EQ(manager->getBitmapBuffer(handle), nullptr);
}

TEST_F(ManagerTest, KeepsTheBytesOfTheFile) {
    PixelSource pixels(1, 1, [](int, int) { return AColor(0.4f, 0.5f, 0.5f, 1); });
    ASSERT_FALSE(SaveImageFile(path("a.png").c_str(), &pixels, 0, 1, -1).error());
    BitmapHandle* handle = getHandle(path("a.png"));
    load(handle);
    const float uv[] = {0.5f, 0.5f};
    const AColor color = manager->getBitmapBuffer(handle)->getNearestColor(uv, 0);
    // 0.4 * 255 is 102, or 0x66, and 0.5 * 255 is 127.5, stored as 128, or 0x80. The colour has to
    // come back as exactly these bytes, with the full alpha 0xFF in front.
    EXPECT_EQ(RGB32Bmp(toColor4(color)).argb, 0xFF668080);
}

TEST_F(ManagerTest, TellsAFailureOnce) {
    writeBytes(path("broken.png"), Bytes(100, 7));
    BitmapHandle* handle = getHandle(path("broken.png"));
    EXPECT_EQ(load(handle).getErrorCode(), 3);
    EXPECT_THAT(messages.take(), testing::HasSubstr("failed to load: "));
    // The second load of the broken file gives neither an error nor a message. Success therefore
    // doesn't prove that there is a picture.
    EXPECT_FALSE(load(handle).error());
    EXPECT_EQ(messages.take(), "");

    manager->setAbortOnMissingAsset(1);
    // The missing file yields code 0. What stops the render is the abort that the callback reports
    // from now on.
    EXPECT_EQ(load(getHandle(path("none.png"))).getErrorCode(), 0);
    EXPECT_THAT(messages.take(),
                testing::HasSubstr("Missing asset \"" + path("none.png") + "\"; aborting render"));
    EXPECT_TRUE(messages.GetAbort());
    writeImage(path("a.png"), 1);
    handle = getHandle(path("a.png"));
    EXPECT_FALSE(load(handle).error());
    EXPECT_EQ(manager->getBitmapBuffer(handle), nullptr) << "after a cancelled render nothing is loaded";
    EXPECT_EQ(messages.take(), "");
}

TEST_F(ManagerTest, StopsLoadingWhenItIsCancelled) {
    PixelSource pixels(16, 2000);
    ASSERT_FALSE(SaveImageFile(path("a.png").c_str(), &pixels, 0, 1, -1).error());
    struct : Messages {
        // The first ten calls return 0, the eleventh and later ones 1.
        int GetAbort() override { return ++calls > 10; } // in the tenth row or so
        int calls = 0;
    } canceller;
    BitmapHandle* handle = getHandle(path("a.png"));
    // Being cancelled is no error, so callers have to look at the buffer. The callback is passed
    // directly because load() would use the fixture's own.
    EXPECT_FALSE(manager->loadBitmap(handle, nullptr, nullptr, &canceller).error());
    EXPECT_EQ(manager->getBitmapBuffer(handle), nullptr);
    // The picture has 2000 rows. So few calls show that loading ended soon after the first abort
    // instead of going through the remaining rows.
    EXPECT_LT(canceller.calls, 30);
    EXPECT_EQ(canceller.text, "");
}

TEST_F(ManagerTest, TakesLuminanceForCoverage) {
    writeImage(path("a.png"), 1);
    const float uv[] = {0.5f, 0.5f};
    BitmapHandle* handle = getHandle(path("a.png"), {.useLuminanceAlpha = 1});
    load(handle);
    // Pure red has a luminance of about 0.3, which replaces the alpha of 1 in the file.
    EXPECT_NEAR(manager->getBitmapBuffer(handle)->getNearestColor(uv, 1).alpha, 0.3, 0.01);
}

// The left half is red. The right half is invisible and, where the format allows that, stored as white.
TEST_F(ManagerTest, MixesInNoColourOfInvisiblePixels) {
    // The two halves of 8x16 are joined side by side into 16x16 pixels, so the border lies at u =
    // 0.5.
    const std::string image = "-size 8x16 xc:red xc:'rgba(255,255,255,0)' +append ";
    PixelSource multiplied(16, 16, [](int x, int) { return x < 8 ? AColor(1, 0, 0, 1) : AColor(); });
    ASSERT_FALSE(SaveImageFile(path("a.exr").c_str(), &multiplied, 0, 1, -1).error());
    const struct {
        const char *name, *arguments; // no arguments: the file is there
        AlphaKind kind = AlphaKind::straight;
    } cases[] = {{"a.png", "PNG32:"},
                 {"a.tga", ""},
                 {"a.tif", ""},
                 {"multiplied.tif", "-define tiff:alpha=associated ", AlphaKind::multiplied},
                 {"a.exr", nullptr, AlphaKind::multiplied},
                 {"opaque.png", "-alpha off PNG24:", AlphaKind::unknown}};
    for (const auto& c : cases) {
        if (c.arguments) convert(image + c.arguments + c.name);
        for (int kind : {bufferUnfiltered, bufferMipMap, bufferSummedArea, bufferTileCache}) {
            SCOPED_TRACE(c.name + std::string(" in buffer ") + std::to_string(kind));
            BitmapHandle* handle = getHandle(path(c.name), {.bufferKind = kind});
            ASSERT_FALSE(load(handle).error());
            BmpFloatBuf& buffer = *manager->getBitmapBuffer(handle);
            EXPECT_EQ(buffer.getAlphaKind(), c.kind);
            // The middle falls exactly between the eighth and the ninth column, so interpolation
            // takes half of each side. A filter as wide as the whole picture has to arrive at the
            // same mean.
            const float middle[] = {0.5f, 0.5f}, whole[] = {1, 1};
            for (const bool alone : {false, true}) {
                const AColor edge = buffer.getInterpolatedColor(middle, tileNone, alone);
                // Kind 0 is not asked for a filtered colour; the interpolated one is then checked
                // twice.
                const AColor mean = kind ? buffer.getFilteredColor(middle, whole, tileNone, alone) : edge;
                for (const AColor& color : {edge, mean}) {
                    const bool opaque = c.kind == AlphaKind::unknown,
                               multiplied = c.kind == AlphaKind::multiplied;
                    // Straight colours are weighted by alpha: (1 * 1 + 1 * 0) / (1 + 0) = 1.
                    // Multiplied ones are simply averaged: (1 + 0) / 2 = 0.5. In the opaque file
                    // red and white both have red 1.
                    EXPECT_NEAR(color.color.r, multiplied ? 0.5 : 1, 0.003);
                    // Green shows whether the white of the invisible half leaks in. It may do so
                    // where the file has no alpha, or where straight colour is asked for alone,
                    // without regard to alpha: (0 + 1) / 2 = 0.5.
                    EXPECT_NEAR(color.color.g, opaque || (alone && !multiplied) ? 0.5 : 0, 0.003);
                    EXPECT_NEAR(color.alpha, opaque ? 1 : 0.5, 0.003);
                }
            }
        }
    }
}

// The left half is black, the right half half as much as white. On the disk one file serves all curves.
TEST_F(ManagerTest, MixesTheLightOfPixels) {
    const std::string image = "-size 8x16 xc:black 'xc:rgb(128,128,128)' +append ";
    convert(image + "PNG24:a.png");
    convert(image + "-depth 16 PNG48:deep.png");
    convert(image + "-alpha set -channel A -evaluate set 50% -define tiff:alpha=associated multiplied.tif");
    // The border is at column 8, 4 and 2 in levels 0, 1 and 2, so it stays in the middle as the
    // levels shrink.
    writeTiledTIFF(path("tiled.tif"), 16, 16, 3,
                   [](int x, int, int level) { return AColor(Color(x < 8 >> level ? 0 : 0.50196f)); });
    // 128 / 255 is 0.50196. With gamma 0.5 its light is 0.50196 to the power 1 / 0.5, which is
    // 0.25197; the sRGB curve gives 0.21586. The first curve comes again at the end, to show that
    // the others have left nothing behind for the same file.
    const struct {
        int space;
        float gamma, white; // the light of the right half
    } curves[] = {{0, 1, 0.50196f}, {1, 0.5f, 0.25197f}, {2, 1, 0.21586f}, {0, 1, 0.50196f}};
    for (const std::string name : {"a.png", "deep.png", "multiplied.tif", "tiled.tif"})
        for (int kind : {bufferUnfiltered, bufferMipMap, bufferSummedArea, bufferTileCache})
            for (const auto& c : curves) {
                SCOPED_TRACE(name + " in buffer " + std::to_string(kind) + " with " +
                             std::to_string(c.space));
                BitmapHandle* handle =
                    getHandle(path(name), {.bufferKind = kind, .colorSpace = c.space, .gamma = c.gamma});
                ASSERT_FALSE(load(handle).error());
                BmpFloatBuf& buffer = *manager->getBitmapBuffer(handle);
                // u = 0.75 lies well inside the right half, so the nearest pixel there is not
                // black.
                const float middle[] = {0.5f, 0.5f}, right[] = {0.75f, 0.5f}, whole[] = {1, 1};
                // Alpha is 128 / 255 in the multiplied file. The curve has to act on the colour
                // before alpha is multiplied in: with gamma 0.5 that gives 0.25197 * 0.50196 =
                // 0.126, while the curve on the stored product would give 0.063.
                const float share = name == "multiplied.tif" ? 0.50196f : 1;
                EXPECT_NEAR(buffer.getNearestColor(right, tileNone).color.g, c.white * share, 0.004);
                // The curve comes before the mixing: with gamma 0.5 the mean is 0.25197 / 2 =
                // 0.126. Mixing the stored values first would give 0.25098 squared, or 0.063.
                EXPECT_NEAR(buffer.getInterpolatedColor(middle, tileNone).color.g, c.white * share / 2,
                            0.003);
                if (kind && name != "tiled.tif") // whose levels are its own
                    EXPECT_NEAR(buffer.getFilteredColor(middle, whole, tileNone).color.g, c.white * share / 2,
                                0.003);
            }
}

TEST_F(ManagerTest, FindsFilesOnTheAssetPaths) {
    writeImage(assets.folder + "second/far.png", 1);
    // The folders of another system are of no use here; the file is found by the last part of its
    // name, and the name is then replaced by the full path.
    std::string name = "C:\\old\\place\\far.png";
    EXPECT_TRUE(findAssetFile(name, nullptr));
    EXPECT_EQ(name, assets.folder + "second/far.png");
    // The asset folder does contain "second", but a folder must not be taken for a file.
    name = "/old/sub/second"; // a folder
    EXPECT_FALSE(findAssetFile(name, nullptr));

    const std::string before = platform::getEnvironment("KELO_ASSETS_PATH").value();
    platform::setEnvironment("KELO_ASSETS_PATH", (before + ";" + assets.folder + "received").c_str());
    fs::create_directory(assets.folder + "received");
    writeImage(assets.folder + "received/new.png", 1);
    name = "new.png";
    EXPECT_TRUE(findAssetFile(name, nullptr)) << "in a folder that came later";

    // The file name follows the closing brace directly, so the value has to end with a slash.
    platform::setEnvironment("KELO_TEST_FOLDER", path("").c_str());
    writeImage(path("near.png"), 1);
    // Three ways to the picture: a variable in the name, a folder that is gone but whose file lies
    // on the asset paths, and a name that differs from the file in case.
    for (const char* file : {"${KELO_TEST_FOLDER}near.png", "gone/far.png", "${KELO_TEST_FOLDER}Near.PNG"}) {
        BitmapHandle* handle = getHandle(file);
        EXPECT_FALSE(load(handle).error());
        EXPECT_EQ(red(handle), 1) << file;
    }

    struct : AssetResolver {
        // The path is input and output in one: it arrives with the name that was not found and
        // leaves with the target. Returning 0 leaves it as it was.
        int resolve(char* path, int size, int) override {
            const std::string name = path;
            if (name == "unknown") return 0;
            // Strictly greater, because strcpy also writes the terminating zero.
            EXPECT_GT(size, int(target.size()));
            std::strcpy(path, target.c_str());
            return 1;
        }
        std::string target;
    } resolver;
    resolver.target = path("near.png");
    name = "elsewhere";
    EXPECT_TRUE(reportMissingAsset(name, nullptr, &resolver, true));
    EXPECT_EQ(name, path("near.png"));
    name = "unknown";
    EXPECT_FALSE(reportMissingAsset(name, nullptr, &resolver, true));
}

TEST(TileNames, NameAFileForEachTile) {
    struct {
        const char* name;
        // Bits of TileKind: 7 is a pattern (3) plus a user's token (4). "<a" counts as 4 although
        // its bracket is never closed, and "<Udim>" alone as 0, since a name is recognised by all
        // capitals or all small letters.
        int kind, u, v;
        // For u = 2, v = 1 the capital UDIM gives 1001 + 2 + 10 * 1 = 1013, the small one 2 + 10 =
        // 12, filled up to 0012. In "$x$u$3v$" with u = 7, v = 4 the "$u" becomes 7 and the "$3v"
        // 004, while the other dollars stay.
        const char* expanded;
    } cases[] = {
        {"a.png", 0, 1, 1, "a.png"},
        {"tex.<UDIM>.png", 1, 2, 1, "tex.1013.png"},
        {"tex.<udim>.png", 1, 2, 1, "tex.0012.png"},
        {"<UDIM>/<Udim>.png", 1, 0, 0, "1001/1001.png"},
        {"<Udim>.png", 0, 0, 0, "<Udim>.png"},
        {"tex<UVTILE>.png", 2, 0, 0, "tex_u1_v1.png"},
        {"tex<uvtile>.png", 2, 0, 0, "tex_u0_v0.png"},
        {"tex_$2U_$V.png", 3, 0, 4, "tex_01_5.png"},
        {"$x$u$3v$", 3, 7, 4, "$x7004$"},
        {"$x$2", 0, 7, 4, "$x$2"},
        {"<a>$u<", 7, 3, 0, "<a>3<"},
        {"<a", 4, 3, 0, "<a"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(getTileNameKind(c.name, nullptr), c.kind) << c.name;
        EXPECT_EQ(expandTileName(c.name, c.kind, c.u, c.v), c.expanded);
    }
    std::vector<std::string> tokens;
    // The UDIM adds 1 to the kind and the other brackets add 4. It is left out of the tokens,
    // whereas the empty pair is kept as an empty token.
    EXPECT_EQ(getTileNameKind("<A><><b>.<UDIM>", &tokens), 5);
    EXPECT_THAT(tokens, testing::ElementsAre("A", "", "b"));
    const auto getValue = [](const char* token) {
        return *token == 'A' ? "<b>" : *token == 'b' ? "x" : nullptr;
    };
    // Tokens are replaced in the order of the list, ignoring case. A turns the name into
    // "<b><>.<B>", the empty token has no value and vanishes, and b then replaces both its own
    // place and the one that A's value brought in. With b before A, a "<b>" would remain.
    EXPECT_EQ(expandUserTokens("<a><>.<B>", tokens, getValue), "x.x");
}

TEST(TileNames, StandForTheirTilesAndNoOtherFiles) {
    const struct {
        // Tiles need four or five digits, and a frame may be padded with blanks and have a minus
        // sign. "%D" in "50%Dark" looks like a frame but may also be plain text. Characters such
        // as +, ( and * stand for themselves, and a token's value doesn't reach across a slash.
        const char *name, *file;
        bool stands;
    } cases[] = {
        {"a.<UDIM>.png", "a.1001.png", true},
        {"a.<udim>.png", "a.20009.png", true},
        {"a.<UDIM>.png", "a.secret.png", false},
        {"a.<UDIM>.png", "a.100.png", false},
        {"a<UVTILE>.png", "a_u1_v12.png", true},
        {"a<uvtile>.png", "a_u1.png", false},
        {"a_$2u_$V.png", "a_01_5.png", true},
        {"a_$2u_$V.png", "a_01_b.png", false},
        {"a%04i.klmesh", "a0012.klmesh", true},
        {"a%4d.klmesh", "a  -7.klmesh", true},
        {"a%04i.klmesh", "ab.klmesh", false},
        {"50%Dark.<UDIM>.png", "50%Dark.1001.png", true},
        {"<plate>/a+(b)[1]*.png", "any/a+(b)[1]*.png", true},
        {"<plate>/a+(b)[1]*.png", "any/abb1x.png", false},
        {"<plate>.png", "any/a.png", false},
        {"<a>_<b>_<c>_<d>_<e>_<f>.png", "1_2_3_4_5_6_7_8_9_10_11_12_13_14_15_16_17_18_19_20.png", true},
        {"<a><b><c><d><e><f>.png", "1_2_3_4_5_6_7_8_9_10_11_12_13_14_15_16_17_18_19_20.exr", false},
    };
    // The last two cases offer very many ways to share twenty numbers among six tokens, and the
    // second of them never fits. standsFor stays quick because it notes which lengths of the path
    // can be reached instead of trying each combination.
    for (const auto& c : cases) EXPECT_EQ(standsFor(c.name, c.file), c.stands) << c.name << " " << c.file;
}

TEST_F(ManagerTest, GivesTheColoursOfAllTilesInOneWay) {
    // The file holds the product of colour and alpha. A straight tile has to give 0.5 / 0.5 = 1
    // again, whereas the other formats keep their red of 0.5.
    writeImage(path("1001.exr"), 0.5f, 0.5f); // multiplied by its alpha
    const std::string half = "-size 2x2 'xc:rgba(128,0,0,0.5)' ";
    convert(half + "1001.png");
    convert(half + "-define tiff:alpha=unspecified 1001.tif");
    writeBytes(path("1001.tga"), {0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0, 32, 0, 0, 0, 128, 128});
    const struct {
        const char* name;
        float red;
        AlphaKind kind;
    } cases[] = {{"<UDIM>.exr", 1, AlphaKind::straight},
                 {"<UDIM>.png", 0.5f, AlphaKind::straight},
                 {"<UDIM>.tif", 0.5f, AlphaKind::unknown},
                 {"<UDIM>.tga", 0.5f, AlphaKind::unknown}};
    for (const auto& c : cases) {
        BitmapHandle* handle = getHandle(path(c.name));
        EXPECT_FALSE(load(handle).error());
        // The cast relies on the name: one with a tile placeholder gets a MultiBuffer. Its lookups
        // take a Point, which names the tile and receives the news of a missing one.
        auto* buffer = static_cast<MultiBuffer*>(manager->getBitmapBuffer(handle));
        Point point(0.5f, 0.5f);
        const float uv[] = {0.5f, 0.5f};
        const AColor color = buffer->getNearestColorAt(uv, point);
        EXPECT_NEAR(color.color.r, c.red, 0.003) << c.name;
        EXPECT_NEAR(color.alpha, 0.5, 0.003) << c.name;
        EXPECT_EQ(buffer->getAlphaKind(), c.kind) << c.name;
    }
}

TEST_F(ManagerTest, LoadsTilesWhenTheyAreLookedAt) {
    // Red is half of the last digit: 0.5 for 1001, and 1 for 1002 and 1012.
    for (int tile : {1001, 1002, 1012})
        writeImage(path("red" + std::to_string(tile) + ".png"), float(tile % 10) / 2);
    BitmapHandle* handle = getHandle(path("<plate><UDIM>.png"));
    EXPECT_FALSE(load(handle).error());
    // tilesUDIM (1) and tilesByToken (4) together.
    EXPECT_EQ(manager->getTileKind(handle), 5);
    manager->setFilterType(handle, 1);
    auto* buffer = static_cast<MultiBuffer*>(manager->getBitmapBuffer(handle));
    ASSERT_TRUE(buffer);
    // Drops whatever was told so far, so that the count below covers the tiles alone.
    messages.take();

    // (1.5, 1.5) is in column 1 of row 1, hence 1001 + 1 + 10 = 1012. (2.5, 0.5) would be 1003,
    // which was never written. The 0.5 of tile 1001 is stored in eight bits as 128 / 255 =
    // 0.50196.
    struct {
        float u, v;
        const char* plate;
        float red; // -1: there is no such tile
    } cases[] = {
        {0.5f, 0.5f, "red", 0.50196f}, {1.9f, 0.1f, "red", 1}, {1.5f, 1.5f, "red", 1},
        {2.5f, 0.5f, "red", -1},       {10.5f, 0, "red", -1},  {0, 2001.5f, "red", -1},
        {1, 1, "red", 0.50196f}, // the last corner of a tile is its own, whether there is a next one or not
        {-0.1f, 0, "red", -1},         {NAN, 0.5f, "red", -1}, {0.5f, 0.5f, nullptr, -1}};
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&] {
            for (const auto& c : cases) {
                // Points with and without a plate get different keys, as their tokens have
                // different values.
                Point point(c.u, c.v, c.plate, c.plate ? 5000 : -1);
                const float uv[] = {c.u, c.v}, size[] = {0.1f, 0.1f};
                // All three lookups are done before the first check. Where there is no tile, each
                // has to give red 0.
                for (const AColor& color :
                     {buffer->getNearestColorAt(uv, point), buffer->getInterpolatedColorAt(uv, point),
                      buffer->getFilteredColorAt(uv, size, point)})
                    EXPECT_NEAR(color.color.r, std::max(c.red, 0.0f), 1e-4) << c.u << " " << c.v;
                EXPECT_EQ(point.missing, c.red < 0) << c.u << " " << c.v;
            }
        });
    for (std::thread& thread : threads) thread.join();
    // Each thread makes thirty lookups, yet a tile that is loaded or missing is told of once,
    // whichever thread comes first.
    const std::string log = messages.take();
    EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 5) << "three files and two that are missing:\n"
                                                           << log;

    // The tiles go, but the buffer stays valid: the next lookup gives the same colour, and the
    // message shows that the file was read again.
    manager->releaseTiles();
    Point point(0.5f, 0.5f, "red");
    const float uv[] = {0.5f, 0.5f};
    EXPECT_NEAR(buffer->getNearestColorAt(uv, point).color.r, 0.50196, 1e-4);
    EXPECT_THAT(messages.take(), testing::HasSubstr("1001"));
    manager->unloadAll(1);
}
