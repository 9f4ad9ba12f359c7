/*
 * Checks that a scene edited during a render ends up like one that was loaded in its final state,
 * and that an edit causes no more work than it needs. Some tests edit a live EngineRender through
 * its queue, by hand or with a seeded RandomEditor, and look at the pictures. Others write change
 * lists byte by byte and hand them to SceneChanges through an Applier, where no picture is made
 * and the printed text tells what was redone. Broken lists have to end in an exception.
 */
#include "engines/rt/scene_changes.h"
#include "engines/rt/tests/engine_render.h"

#include <malloc.h>

#include <future>
#include <random>

using namespace KUtils;
using testing::HasSubstr;

namespace {

const std::string stage = underSky("[0.2, 0.2, 0.2]") + instance("RenderView", "view") +
                          square("floor", 0, -6, 5, "[0.5, 0.5, 0.5]");

// The scene as it is now, in a render of its own.
Picture renderAfresh(EngineRender& edited, int samples) {
    // The process's number keeps tests that run side by side from writing the same file.
    const std::string path = testing::TempDir() + "edited_" + std::to_string(getpid()) + ".klscene";
    // Static, because the plug-ins keep a pointer to it after the return.
    static DontExportInterface leftOut;
    const std::lock_guard lock(edited.renderer.queue.editMutex);
    // The fresh render brings an engine and settings of its own, so these two stay out of the
    // file. The check adds the mark just once, however often the same scene is exported.
    for (KeloPlugin* own : {edited.find("engine"), static_cast<KeloPlugin*>(edited.settings)})
        if (!queryInterface<DontExportInterface>(own)) own->addInterface(&leftOut, 0);
    SceneInfoWithPlugMan info(edited.plugins.get());
    KeloPluginsExporterBase* exporter =
        KeloPluginsExporterBase::newKeloPluginsExporter(info, path.c_str(), 1);
    EXPECT_TRUE(exporter->exportPlugins(1, 0, 0, 1, 0));
    KeloPluginsExporterBase::deleteKeloPluginsExporter(exporter);
    EngineRender fresh("");
    EXPECT_FALSE(fresh.scene.readFile(path.c_str(), nullptr).error());
    std::filesystem::remove(path);
    return fresh.run(samples);
}

// Of the pixels' colours and alphas, relative to their sum.
double getDifference(const Picture& a, const Picture& b) {
    // The sum is that of b alone, so b is the reference and the order of the arguments matters.
    // Alphas add to the difference but not to the sum.
    double difference = 0, sum = 0;
    for (size_t i = 0; i < a.pixels.size(); i++) {
        const AColor &p = a.pixels[i], &q = b.pixels[i];
        for (int k = 0; k < 3; k++) difference += std::abs(p.color[k] - q.color[k]);
        difference += std::abs(p.alpha - q.alpha);
        sum += q.color.power();
    }
    return difference / sum;
}

// Things, paints and lights come and go in a few places each.
class RandomEditor {
public:
    explicit RandomEditor(EngineRender& render) : render(render) {}

    void edit() {
        // Held over the whole edit, so that the engine cannot apply half of one. The calls to
        // set() and add() below lock it again.
        const std::lock_guard lock(render.renderer.queue.editMutex);
        // Drawn before the case is known and for every case, even those that have no use for it.
        // With four numbers the names soon repeat, so edits meet things that exist, were deleted
        // or were never made.
        const std::string number = std::to_string(random() % 4);
        // Things, paints and lights have two labels each and so come up in 2 of 11 draws; the
        // other cases in 1 of 11.
        switch (random() % 11) {
        case 0:
            return place(find("view"), 0);
        case 1:
            return render.set<DefColorParam>(find("sky"), "bg_color", color());
        case 2:
            return render.set<DefFloatParam>(find("gi"), "primary_multiplier", between(0.5f, 1));
        case 3:
        case 4:
            return editThing("thing" + number);
        case 5:
        case 6:
            return editPaint("paint" + number);
        case 7:
        case 8:
            return editLight("light" + number);
        case 9:
            // The name may belong to nothing at the moment; find() then gives null.
            return remove(std::array{"thing", "paint", "light", "pattern"}[random() % 4] + number);
        default:
            return render.renderer.queue.logRecompileGeometry();
        }
    }

    // The seed is fixed, so that a failure can be repeated. The test draws from the same
    // generator, and an extra draw anywhere changes all edits after it.
    std::mt19937 random{1};

private:
    KeloPlugin* find(const std::string& name) { return render.edits.getPlugin(name.c_str()); }
    float between(float low, float high) { return std::uniform_real_distribution(low, high)(random); }
    Color color() { return {between(0.1f, 0.8f), between(0.1f, 0.8f), between(0.1f, 0.8f)}; }
    void place(KeloPlugin* plugin, float z, float size = 1) {
        TraceTransform placement = TraceTransform::identity();
        // Scales x and y but not z. A thing uses the floor's mesh, which has a half width of 5 and
        // lies at z = -6: with size 0.1 and z = 1 it becomes 0.5 in half width and lands between
        // -5 and -4, in front of the floor.
        placement.m.f[0].x = placement.m.f[1].y = size;
        placement.offs = TracePoint(between(-1, 1), between(-1, 1), z + between(0, 1));
        render.set<DefTransformParam>(plugin, "transform", placement);
    }
    void remove(const std::string& name) { render.edits.deletePluginAndParams(find(name), true); }

    void editThing(const std::string& name) {
        KeloPlugin* thing = find(name);
        if (!thing)
            render.set<DefPluginParam>(thing = render.add("OrlithNode", name), "geometry",
                                       find("floor/mesh"));
        // A thing that has no transform yet must get one, or it would lie exactly in the floor and
        // at its full size.
        if (random() % 2 || !thing->paramList.isSet("transform")) place(thing, 1, 0.1f);
        // Things pick among four materials, so several may share one, and a later edit of that
        // material's paint reaches all of them.
        render.set<DefPluginParam>(thing, "material",
                                   render.add("MtlSingleBRDF", "mtl" + std::to_string(random() % 4)));
    }
    void editPaint(const std::string& name) {
        KeloPlugin* paint = render.add("BRDFKeloMtl", name);
        // The digit after "paint" chooses the material: "paint3" goes to "mtl3", which a thing may
        // have already.
        render.set<DefPluginParam>(render.add("MtlSingleBRDF", "mtl" + name.substr(5)), "brdf", paint);
        KeloPlugin* pattern = render.add("TexChecker", "pattern" + std::to_string(random() % 4));
        render.set<DefColorParam>(pattern, random() % 2 ? "white_color" : "black_color", color());
        render.set<DefPluginParam>(paint, "diffuse", pattern);
        render.set<DefColorParam>(paint, "reflect", color() * 0.5f);
    }
    void editLight(const std::string& name) {
        KeloPlugin* light =
            render.add(std::array{"LightOmni", "LightRectangle", "LightDome"}[random() % 3], name);
        // Asked of the plug-in and not taken from the draw above, so that the placement and the
        // strength suit the light that is really there.
        const bool isDome = light->getPluginTypeName() == std::string("LightDome");
        if (!isDome) place(light, 1);
        // A dome shines from everywhere and gets half the colour; the small lights need 8 times.
        render.set<DefColorParam>(light, "color", color() * (isDome ? 0.5f : 8));
    }

    EngineRender& render;
};

// --- lists made by hand

std::string record(int kind, InstanceID instance = 0, const std::string& payload = "", PluginID type = 0) {
    // A head of 33 bytes and then the payload. The kind is at 4, the type at 5, the instance at 13
    // and the payload's size at 21; what is not set stays 0.
    std::string bytes(33, 0);
    bytes[4] = char(kind);
    const auto size = uint32_t(payload.size());
    std::memcpy(&bytes[5], &type, sizeof type);
    std::memcpy(&bytes[13], &instance, sizeof instance);
    std::memcpy(&bytes[21], &size, sizeof size);
    return bytes + payload;
}

// The zero is part of the payload, as the reader needs it to find where the name ends.
std::string named(const std::string& name) { return name + '\0'; }

std::string floatChange(InstanceID instance, const std::string& name, float value, int flags = 0) {
    // These are 4 + 4 + 8 + 4 + 4 = 24 bytes after the name. For "fov" the payload is 4 + 24 = 28
    // bytes and the whole record 61.
    const struct [[gnu::packed]] {
        uint32_t type = paramtype_float, keyFrames = 1;
        double time = 0;
        int32_t count = -1;
        float value;
    } bytes{.value = value};
    return record(ChangeRecord::changeParam | flags, instance,
                  named(name) + std::string(reinterpret_cast<const char*>(&bytes), sizeof bytes));
}

// Applies lists to a scene without a render thread. The engine is off, and sequence and frame are
// begun by hand, so that the changes have something to work on.
struct Applier {
    explicit Applier(bool isServer)
        : render(stage + instance("LightOmni", "omni") + instance("LightRectangle", "lamp"),
                 R"("enabled": false)") {
        render.sequence.isServer = isServer;
        EXPECT_TRUE(render.renderer.beginSequence(&render.sequence) && render.renderer.beginFrame(&frame));
        // The engine and the settings are named here as the plug-ins that lists must leave alone;
        // the tests below try to delete the one and to reload around both.
        changes.emplace(render.renderer, std::vector<Plugin*>{render.find("engine"), render.settings}, server,
                        nullptr);
    }
    ~Applier() { render.renderer.endSequence(); }

    // What it prints.
    std::string apply(const std::vector<std::string>& records, int missing = 0) {
        // The list begins with the number of records and its own index. With missing = 1 it
        // promises one record more than follows.
        const int head[] = {int(records.size()) + missing, 7};
        std::string list(reinterpret_cast<const char*>(head), sizeof head);
        for (const std::string& one : records) list += one;
        testing::internal::CaptureStdout();
        std::string error;
        try {
            // An exception is turned into the word ERROR after whatever was printed before it, so
            // that one comparison covers both.
            changes->apply(std::as_bytes(std::span(list)));
        } catch (const std::runtime_error&) {
            error = "ERROR";
        }
        const std::string text = testing::internal::GetCapturedStdout(),
                          start = "New data index is 7         \r";
        EXPECT_TRUE(text.starts_with(start)) << text;
        return text.substr(start.size()) + error;
    }
    InstanceID id(const char* name) { return render.find(name)->instanceID; }

    KeloFrameData frame;
    EngineRender render;
    ExportingServer server;
    // Declared last and so destroyed first, before the server and the render it was made from.
    std::optional<SceneChanges> changes;
};

const std::string end = record(ChangeRecord::endOfSet), lights = "Rebuilding direct light manager\n";

} // namespace

TEST(Edits, RedoNoMoreThanTheyMust) {
    Applier scene(false);
    const std::string geometry = "Recompiling geometry\n";
    // The value is 2 whatever the parameter really holds; what has to be redone depends on the
    // plug-in and the name.
    auto change = [&](const char* plugin, const char* name) {
        return floatChange(scene.id(plugin), name, 2);
    };
    // Without an end of set nothing is redone yet. The lights follow with the next list, although
    // that holds nothing but the end.
    EXPECT_EQ(scene.apply({change("omni", "intensity")}), "");
    EXPECT_EQ(scene.apply({end}), lights);
    // The flag in the kind marks the change as local: it is skipped, and the lights are not
    // rebuilt for it.
    EXPECT_EQ(scene.apply({floatChange(scene.id("omni"), "intensity", 2, 0x80), end}),
              "SKIPPING CHANGE BECAUSE IT IS LOCAL\n");
    // A lamp has a shape as well as light, so its size costs both.
    EXPECT_EQ(scene.apply({change("lamp", "u_size"), end}), "Recompiling infinite geometry\n" + lights);
    EXPECT_EQ(scene.apply({change("floor/brdf", "color"), change("floor", "material"), end}), "");
    EXPECT_EQ(
        scene.apply({change("view", "fov"), change("sky", "bg_color"), change("engine", "gi_depth"), end}),
        "");
    EXPECT_EQ(scene.apply({change("floor", "transform"), end}), geometry);
    EXPECT_EQ(scene.apply({change("floor/mesh", "vertices"), end}), geometry);
    EXPECT_EQ(scene.apply({record(ChangeRecord::recompileGeometry), end}), geometry);
    EXPECT_EQ(scene.apply({change("gi", "on"), end}), geometry + lights);
    // Neither the deletion of the engine nor an unknown kind is an error; both are passed over,
    // and the rest of the list goes on.
    EXPECT_EQ(scene.apply({record(ChangeRecord::deletePlugin, scene.id("engine")), record(99), end}), "");
    EXPECT_TRUE(scene.render.find("engine"));
}

TEST(Edits, AServerBuildsItsSceneFromThemAndTrustsNone) {
    Applier scene(true);
    const PluginID omni = scene.render.find("omni")->getPluginID();
    const InstanceID reused = scene.id("floor");
    EXPECT_EQ(
        scene.apply(
            {record(ChangeRecord::reload), record(ChangeRecord::createPlugin, reused, named("new"), omni),
             record(ChangeRecord::createPlugin, 500, named("twin"), RTEngineInterface::pluginType),
             floatChange(reused, "intensity", 3),
             record(ChangeRecord::changeInstanceID, reused, std::string("\x63\0\0\0\0\0\0\0", 8)), end}),
        "Recompiling geometry\n" + lights);
    EXPECT_THAT(scene.render.progress.text, HasSubstr("Scene constructed in"));
    // The engine, the settings and the new light: the old scene is gone, and a second engine was
    // not made.
    EXPECT_EQ(scene.render.plugins->enumPlugins(nullptr), 3);
    EXPECT_EQ(scene.id("new"), 99u);
    EXPECT_EQ(scene.render.find("new")->getParameter("intensity")->getFloat(0, 0), 3);

    EXPECT_EQ(scene.apply({record(ChangeRecord::createPlugin, 600, named("odd"), 12345)}),
              "Failed to create plugin 600 (odd)\nERROR");
    EXPECT_EQ(scene.apply({record(ChangeRecord::readFile, 0, named("/etc/passwd"))}), "ERROR");
    EXPECT_EQ(scene.apply({record(ChangeRecord::createPlugin, 601, "endless", omni)}), "ERROR");
    // The head promises 10 + 24 = 34 bytes of payload, but after 40 bytes in all just 7 of them
    // are there.
    EXPECT_EQ(scene.apply({floatChange(99, "intensity", 1).substr(0, 40)}), "ERROR");
    EXPECT_EQ(scene.apply({end}, 1), "ERROR");
}

TEST(Edits, ForgetTheUnitsOfADeletedPlugin) {
    Applier scene(true);
    // A reference into the sequence, so the checks below read what the lists have made of it.
    const auto& units = *queryInterface<SequenceDataUnitsInfo>(&scene.render.sequence);
    constexpr PluginID unitsInfo = 2007041202;
    scene.apply({record(ChangeRecord::createPlugin, 700, named("units"), unitsInfo),
                 floatChange(700, "meters_scale", 0.5f), end});
    EXPECT_EQ(units.meters_scale, 0.5);
    scene.apply({record(ChangeRecord::deletePlugin, 700), end});
    EXPECT_EQ(units.meters_scale, 1);
}

TEST(Edits, DisplaceAnObjectAnew) {
    EngineRender render(
        underSky("[1, 1, 1]") + square("wall", 0, -6, 1, "[1, 1, 1]") +
        instance("MtlOrlith", "swelling", R"("displace_on": true, "brdfs": [{"plugin": "wall/brdf"}])"));
    render.set<DefPluginParam>(render.find("wall"), "material", render.find("swelling"));
    // The render rests at this limit and does not end, so the edit below meets a live one.
    render.engine.setSampleLimit(4);
    render.start();
    const auto countCovered = [](const Picture& picture) {
        return std::ranges::count_if(picture.pixels, [](const AColor& pixel) { return pixel.alpha > 0.5f; });
    };
    const auto before = countCovered(render.waitForLimit());
    render.set<DefFloatParam>(render.find("swelling"), "displace_shift", 3.0f); // half way to the camera
    render.commitAndWait();
    // The start that commitAndWait() has seen emptied the limits, so this cannot return the
    // picture from before the edit.
    const auto after = countCovered(render.waitForLimit());
    render.stop();
    EXPECT_GT(before, 0);
    // At half the distance the wall looks twice as wide and high, which makes four times the
    // pixels. Three leaves room for those on the edge.
    EXPECT_GE(after, 3 * before);
}

TEST(Edits, EndQuietlyWhenTheRenderIsCancelledMeanwhile) {
    EngineRender render(stage);
    render.start();
    std::promise<void> cancelled;
    {
        const std::lock_guard lock(render.renderer.queue.editMutex);
        // Set after the first start, so that the frame that the edit brings about is the one that
        // cancels.
        render.setupFrame = [&](KeloFrameData&) { // the picture has no size yet
            render.progress.SetAbort(1);
            cancelled.set_value();
        };
        render.set<DefFloatParam>(render.find("gi"), "primary_multiplier", 0.5f);
        render.edits.commitChanges();
    }
    // Without this wait, stop() might abort the render before it gets as far as the new frame.
    cancelled.get_future().wait();
    render.stop();
    EXPECT_THAT(render.progress.text, testing::Not(HasSubstr("[RTEngine]")));
}

TEST(Edits, AThousandLeaveThePictureOfAFreshStartAndNoMemoryBehind) {
    constexpr int samples = 256;
    testing::internal::CaptureStdout();
    EngineRender render(stage);
    render.threads = 3;
    render.engine.setSampleLimit(samples);
    render.start();
    RandomEditor editor(render);
    std::vector<size_t> memory;
    std::vector<double> errors, steps;
    Picture before = render.waitForLimit();
    for (int round = 0; round < 5; round++) {
        for (int i = 0; i < 200; i++) {
            editor.edit();
            // A quarter of the edits are waited for, three eighths are committed without waiting,
            // and the rest pile up until a later commit. The lock is not taken before
            // commitAndWait(), which could never return under it.
            if (editor.random() % 4 == 0)
                render.commitAndWait();
            else if (const std::lock_guard lock(render.renderer.queue.editMutex); editor.random() % 2)
                render.edits.commitChanges();
        }
        render.commitAndWait();
        const Picture picture = render.waitForLimit();
        // The live picture against one of the same scene in a new engine, with the same number of
        // samples.
        errors.push_back(getDifference(picture, renderAfresh(render, samples)));
        // The change since the last round, which has to be large: otherwise a render that ignored
        // its edits could pass the comparison above more easily.
        steps.push_back(getDifference(picture, std::exchange(before, picture)));
        // The log would otherwise grow from round to round and count as lost memory.
        render.progress.text = std::string();
        memory.push_back(mallinfo2().uordblks);
    }
    render.stop();
    testing::internal::GetCapturedStdout();
    EXPECT_THAT(errors, testing::Each(testing::Lt(0.02)));
    // Three rounds, or 600 edits, lie between the two pairs, so a steady loss of more than about
    // 1.7 kB for each edit shows.
    EXPECT_THAT(steps, testing::Each(testing::Gt(0.1)));
    // What is in work comes and goes; what is lost stays.
    EXPECT_LT(std::min(memory[3], memory[4]), std::min(memory[0], memory[1]) + 1'000'000);
}
