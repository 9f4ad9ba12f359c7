/*
 * Tests reading scenes from JSON files, the messages for mistakes in them, and exporting. The
 * fixture writes a text to a temporary file, has KeloScene read it, and the tests then look at the
 * instances in the manager. Two channels report problems: the returned ErrorCode for a file that
 * cannot be used at all, and messages for parts that were skipped while the rest was loaded.
 * Several tests read more than once, and delete the plug-ins in between so that names stay unique.
 */
#include "core/scene/tests/test_plugins.h"

#include <gmock/gmock.h>

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

using namespace testplugins;
using testing::HasSubstr;

namespace {

// Gives an empty text when there is no error, so comparing with "" shows the actual error text
// when a test fails.
std::string textOf(const ErrorCode& error) {
    char text[512] = {};
    if (error.error()) error.getErrorString(text, sizeof text);
    return text;
}

struct SceneFiles : testing::Test {
    // The plug-ins go while their manager is alive, and the temporary file is removed with them.
    ~SceneFiles() override {
        manager->deleteAll();
        std::filesystem::remove(path);
    }
    // Binary mode keeps line ends and stray bytes as given, on which the expected lines and
    // columns depend. The stream is a temporary, so the file is closed before it is read.
    void write(std::string_view text) { std::ofstream(path, std::ios::binary) << text; }
    ErrorCode read(std::string_view text) {
        write(text);
        return scene.readFile(path.c_str(), &messages);
    }
    // One instance "a" with these parameters.
    ErrorCode readParams(const std::string& params) {
        return read(R"({"kelo_scene":1,"plugins":[{"type":"Node","name":"a","params":{)" + params + "}}]}");
    }
    // Writes to the same path that read uses, so it replaces the scene that was read from there.
    std::string exported() {
        SceneInfoWithPlugMan info(manager.get());
        auto* exporter = KeloPluginsExporterBase::newKeloPluginsExporter(info, path.c_str(), 1);
        EXPECT_TRUE(exporter->exportPlugins(1, 0, 0, 1, 0));
        KeloPluginsExporterBase::deleteKeloPluginsExporter(exporter);
        return (std::stringstream() << std::ifstream(path).rdbuf()).str();
    }

    // The process id keeps test runs that go on at the same time out of each other's file.
    std::string path = testing::TempDir() + "scene_" + std::to_string(getpid()) + ".klscene";
    Manager manager = newManager();
    KeloScene scene{manager.get()};
    Messages messages;
};

} // namespace

TEST_F(SceneFiles, ValuesTakeTheDeclaredTypes) {
    EXPECT_EQ(
        textOf(readParams(R"("on": true, "subdivs": 12, "mult": 2.5e-1, "span": 0.1, "file": "a\u00e4\"b",
        "tint": [1, 0.5, 0], "axes": [1,2,3, 4,5,6, 7,8,9], "cover": [1,2,3,4],
        "place": {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [0, 0, 12345678.9]},
        "vertices": [0e50,0.0000000000000000000000000,0, 1,1e-999,0], "faces": [0, 1, 2], "weights": [0.5], "names": ["x", "y"], "covers": [[1,2,3,4]])")),
        "");
    EXPECT_EQ(messages.text, "");
    Plugin* a = find(*manager, "a");
    EXPECT_EQ(param(a, "on")->getBool(0, 0), 1);
    EXPECT_EQ(param(a, "subdivs")->getInt(0, 0), 12);
    EXPECT_EQ(param(a, "mult")->getFloat(0, 0), 0.25f);
    EXPECT_EQ(param(a, "span")->getDouble(0, 0), 0.1);
    EXPECT_STREQ(param(a, "file")->getString(0, 0), "a\xc3\xa4\"b");
    EXPECT_EQ(param(a, "tint")->getColor(0, 0), Color(1, 0.5f, 0));
    EXPECT_EQ(param(a, "axes")->getMatrix(0, 0), Matrix({1, 2, 3}, {4, 5, 6}, {7, 8, 9}))
        << "column after column";
    EXPECT_EQ(param(a, "cover")->getAColor(0, 0), AColor(1, 2, 3, 4));
    // Near this number floats are a whole unit apart, so the .9 survives only if the offset is
    // kept in doubles.
    EXPECT_EQ(param(a, "place")->getTransform(0, 0).offs.z, 12345678.9);
    // Six numbers make two vectors. In the second, 1e-999 is too small for a double and becomes 0
    // instead of an error.
    EXPECT_EQ(param(a, "vertices")->getVectorList(0)[1], Vector(1, 0, 0));
    EXPECT_EQ(param(a, "faces")->getIntList(0).count(), 3);
    EXPECT_EQ(param(a, "weights")->getFloatList(0)[0], 0.5f);
    EXPECT_STREQ(param(a, "names")->getString(1, 0), "y");
    EXPECT_EQ(param(a, "covers")->getAColor(0, 0), AColor(1, 2, 3, 4));
    // A parameter the file does not mention is not created, not even with its default.
    EXPECT_EQ(param(a, "up"), nullptr);
    // Four hundred zeros before the first digit also put the number below the smallest double; it
    // has to be read without complaint.
    EXPECT_EQ(textOf(readParams("\"mult\": -0." + std::string(400, '0') + "1")), "");
}

TEST_F(SceneFiles, ReferencesReachLaterInstancesAndFollowTheFilesIds) {
    // Takes id 7 before the file is read, in which b claims the same id.
    Plugin* earlier = manager->newPlugin("Node", nullptr, 7);
    earlier->setName("of another file");
    // The first instance gives its parameters before its type and refers to one that comes later,
    // so neither types nor references can be settled while going through the text once.
    EXPECT_EQ(textOf(read(R"({"plugins": [
        {"params": {"part": {"plugin": 7}, "parts": [{"plugin": "b"}, null, {"plugin": "nobody"}, {"plugin": "of another file"}],
                    "map": {"plugin": "b", "output": "OUT_ALPHA"}, "maps": [{"plugin": "b"}, [1, 0, 0]]}, "name": "a", "type": "Node"},
        {"type": "Node", "name": "b", "id": 7}], "kelo_scene": 1})")),
              "");
    Plugin *a = find(*manager, "a"), *b = find(*manager, "b");
    EXPECT_EQ(manager->getPlugin(7), earlier) << "a taken id stays where it is";
    // The file's 7 means the file's own b, although that id belongs to another plug-in in the
    // manager.
    EXPECT_EQ(param(a, "part")->getObject(0, 0), b);
    // The null and the unknown name keep their places in the list, so the entries after them do
    // not move up.
    ASSERT_EQ(param(a, "parts")->getCount(0), 4);
    EXPECT_EQ(param(a, "parts")->getObject(0, 0), b);
    EXPECT_EQ(param(a, "parts")->getObject(2, 0), nullptr);
    // A name that is not in the file is looked for among the plug-ins already there.
    EXPECT_EQ(param(a, "parts")->getObject(3, 0), earlier);
    const char* output = nullptr;
    EXPECT_EQ(param(a, "map")->getObject(0, 0, &output), b);
    // The output is found whatever its case and is returned in its declared spelling.
    EXPECT_STREQ(output, "out_alpha");
    EXPECT_EQ(param(a, "maps")->getObject(0, 0), b);
    EXPECT_TRUE(queryInterface<TextureInterface>(param(a, "maps")->getObject(1, 0)))
        << "a constant among textures";
    EXPECT_THAT(messages.text, HasSubstr("nobody"));
}

TEST_F(SceneFiles, NestedLists) {
    EXPECT_EQ(textOf(readParams(R"(
        "channels": [{"channel": 3, "faces": [0,1,1], "vertices": [0,0,0, 1,1,0]}],
        "parts": [{"id": 5, "material": {"plugin": "a"}}],
        "anything": {"list": [4, {"ints": [5, 10]}, {"plugins": [{"plugin": "a"}]}]})")),
              "");
    Plugin* a = find(*manager, "a");
    KeloPluginParameter* channels = param(a, "channels");
    ASSERT_EQ(channels->getCount(0), 1);
    // In a channel index 0 is the number, 1 the vertices and 2 the faces, whatever order the file
    // has them in.
    ListHandle channel = channels->openList(0);
    EXPECT_EQ(channels->getInt(0, 0), 3);
    ListHandle faces = channels->openList(2);
    EXPECT_EQ(channels->getIntList(0).count(), 3);
    // Lists are closed in the reverse order of opening, the inner one first.
    channels->closeList(faces);
    channels->closeList(channel);

    // "parts" is declared as a list of plug-ins but also takes materials with ids; each entry is
    // then a list of id and plug-in.
    KeloPluginParameter* materials = param(a, "parts");
    materials->openList(0);
    EXPECT_EQ(materials->getInt(0, 0), 5);
    EXPECT_EQ(materials->getObject(1, 0), a);
    materials->closeList(nullptr);

    KeloPluginParameter* frames = param(a, "anything");
    ASSERT_EQ(frames->getCount(0), 3);
    ListHandle single = frames->openList(0);
    // The first entry is a plain number, so inside it the count is -1, which means no list. The
    // number itself is read from outside by its index.
    EXPECT_EQ(frames->getCount(0), -1);
    frames->closeList(single);
    EXPECT_EQ(frames->getInt(0, 0), 4);
    ListHandle interval = frames->openList(1);
    EXPECT_EQ(frames->getCount(0), 2);
    EXPECT_EQ(frames->getInt(1, 0), 10);
    frames->closeList(interval);
}

// What people write first: a list of one without its brackets, and plain arrays where only lists can stand.
TEST_F(SceneFiles, ListsTakeTheirShortForms) {
    EXPECT_EQ(
        textOf(readParams(R"("parts": {"plugin": "a"}, "maps": {"plugin": "a"}, "names": "x", "faces": 7,
        "channels": [[3, [0,0,0, 1,1,0], [0,1,1]]], "anything": [4, [5, 10], [{"plugin": "a"}, null], [0.5]])")),
        "");
    EXPECT_EQ(messages.text, "");
    Plugin* a = find(*manager, "a");
    // Each short form gives a list with one entry.
    for (const char* name : {"parts", "maps", "names", "faces", "channels"})
        EXPECT_EQ(param(a, name)->getCount(0), 1) << name;
    EXPECT_EQ(param(a, "parts")->getObject(0, 0), a);
    EXPECT_STREQ(param(a, "names")->getString(0, 0), "x");
    KeloPluginParameter* lists = param(a, "anything");
    ASSERT_EQ(lists->getCount(0), 4);
    EXPECT_EQ(lists->getInt(0, 0), 4);
    // An entry of a free list has no declared type, so a whole number has to stay an integer.
    EXPECT_EQ(lists->getType(0, 0), paramtype_int);
    // Reads one value from inside entry i and closes the list again, so the next call starts from
    // the outer level.
    const auto inList = [&](int i, auto read) {
        const ListHandle list = lists->openList(i);
        const auto value = read();
        lists->closeList(list);
        return value;
    };
    EXPECT_EQ(inList(1, [&] { return lists->getInt(1, 0); }), 10);
    EXPECT_EQ(inList(2, [&] { return lists->getObject(0, 0); }), a);
    EXPECT_EQ(inList(3, [&] { return lists->getFloat(0, 0); }), 0.5f);

    // Without this there would be two plug-ins named "a", and find could return the old one.
    manager->deleteAll();
    // The outer brackets are missing here; the number in front shows that this is one channel and
    // not a list of them.
    EXPECT_EQ(textOf(readParams(R"("channels": [3, [0,0,0, 1,1,0], [0,1,1]])")), "");
    EXPECT_EQ(param(find(*manager, "a"), "channels")->getCount(0), 1);

    // A byte order mark at the start is skipped.
    EXPECT_EQ(textOf(read("\xEF\xBB\xBF{\"kelo_scene\":1,\"plugins\":[]}")), "");
}

TEST_F(SceneFiles, SlipsAreToldWithTheirPlaceAndWhatWouldFit) {
    // Beginnings shared by the cases, with brackets left open for each case to close.
    const std::string start = R"({"kelo_scene":1,"plugins":[)",
                      node = R"({"type":"Node","name":"a","params":{)";
    const std::pair<std::string, const char*> cases[] = {
        {R"({"kelo_scene":1,"plugin":[]})",
         R"("plugin" means nothing in a scene file; did you mean "plugins"?)"},
        {start + R"({"type":"Nod"}]})", R"(no plug-in type "Nod"; did you mean "Node"?)"},
        {start + "\n{\"type\":\"Node\"},\n{\"name\":\"a\"\n}]}", R"(Plug-in 2 "a" in line 3 has no "type")"},
        {start + "{\"type\":\"Node\"},\n5]}", R"(Plug-in 2 in line 2 has no "type")"},
        {start + R"({"type":"Node","parms":{}}]})",
         R"("parms", which means nothing; did you mean "params"?)"},
        {start + R"({"type":"Node","tint":[1,0,0]}]})",
         R"("tint", which means nothing: its parameters belong)"},
        {start + node + R"("tnit":[1,0,0]}}]})", R"(Node "a" has no parameter "tnit"; did you mean "tint"?)"},
        {start + node + R"("tint":[1,0]}}]})",
         R"("tint" of Node "a" has a value that does not fit: write [red, green, blue])"},
        {start + "\n{\"type\":\"Node\",\"params\":{\n\"tint\":[1,0],\"part\":{\"plugin\":\"b\"}}}]}",
         R"("tint" of Node in line 2 has a value that does not fit)"},
        {start + "\n{\"type\":\"Node\",\"params\":{\n\"part\":{\"plugin\":\"b\"}}}]}",
         R"("part" of Node in line 2 refers to "b")"},
        {start + node + R"("part":"b"}}]})", R"(write {"plugin": "NAME"})"},
        {start + node + R"("vertices":[1,2]}}]})", "write [x, y, z, x, y, z, ...]"},
        {start + node + R"("subdivs":2.5}}]})", R"("subdivs" of Node "a" takes whole numbers)"},
        {start + node + R"("faces":[0,1.5]}}]})", R"("faces" of Node "a" takes whole numbers)"},
        {start + node + R"("mult":{"keys":[0,1]}}}]})",
         R"(write {"keys": [[TIME, VALUE], ...]}, and each VALUE as)"},
        {start + R"({"type":"Node","name":"a","params":[{"mult":1}]}]})",
         R"(Node "a" has "params" that do not fit)"},
        {start + node + R"("map":{"plugin":"a","Outptu":"b"}}}]})",
         R"("map" of Node "a" has "Outptu" in a reference, which means nothing; did you mean "output"?)"},
        {start + node + R"("part":{"plugin":"b"}}}]})",
         R"("part" of Node "a" refers to "b", which is not in the scene)"},
        {start + node + R"("part":{"plugin":"a"}}},{"type":"Node","name":"a"}]})",
         "several plug-ins have that name"},
        {start + node + R"("map":{"plugin":"a","output":"b"}}}]})", R"(asks Node "a" for an output "b")"},
    };
    for (const auto& [text, expected] : cases) {
        messages.text.clear();
        // These mistakes are warnings, so reading itself succeeds and the explanation is found in
        // messages.
        EXPECT_EQ(textOf(read(text)), "");
        EXPECT_THAT(messages.text, HasSubstr(expected));
        // A leftover "a" would make the references in the next case ambiguous.
        manager->deleteAll();
    }
    // In contrast to the cases above, nothing can be loaded from this one, so it is an error.
    EXPECT_THAT(textOf(read(R"({"kelo_scene":1,"plugins":{"type":"Node"}})")), HasSubstr("not a list"));
}

TEST_F(SceneFiles, KeyFramesBlendWhatCanBlend) {
    EXPECT_EQ(textOf(readParams(R"("mult": {"keys": [[0, 1], [2, 3]]}, "subdivs": {"keys": [[0, 1], [2, 3]]},
        "span": {"keys": [[0.9999999, 1], [1, 3]]},
        "tint": {"keys": [[0, [0,0,0]], [4, [4,8,0]]]}, "vertices": {"keys": [[1, [0,0,0]], [0, [2,0,0]]]})")),
              "");
    Plugin* a = find(*manager, "a");
    // Halfway between 1 at time 0 and 3 at time 2 is 2; after the last key its value stays.
    EXPECT_EQ(param(a, "mult")->getFloat(0, 1), 2);
    EXPECT_EQ(param(a, "mult")->getFloat(0, 9), 3);
    // Integers do not blend, so 1 holds until the key at time 2.
    EXPECT_EQ(param(a, "subdivs")->getInt(0, 1), 1);
    EXPECT_EQ(param(a, "subdivs")->getInt(0, 2 - 1e-7), 3) << "a frame's time may be rounded";
    // The two keys lie just 1e-7 apart. The tolerance for rounded times must not reach over to the
    // second key while the first one is due.
    for (const double time : {0.9999998, 0.9999999})
        EXPECT_EQ(param(a, "span")->getFloat(0, time), 1) << "a step between near keys";
    // A quarter of the way from [0,0,0] to [4,8,0].
    EXPECT_EQ(param(a, "tint")->getColor(0, 1), Color(1, 2, 0));
    // The file has the key at time 1 before the one at time 0; they are put in order, and halfway
    // between 2 and 0 is 1.
    EXPECT_EQ(param(a, "vertices")->getVectorList(0.5)[0], Vector(1, 0, 0));
    EXPECT_EQ(queryInterface<MyInterpolatingInterface>(param(a, "mult"))->getNumKeyFrames(), 2);
}

TEST_F(SceneFiles, WhatDoesNotFitIsSkippedWithAWarning) {
    EXPECT_EQ(textOf(read(R"({"kelo_scene":1,"plugins":[{"type":"Sun","name":"s"}, 5, [{"a":[1]}],
        {"type":"Node","name":"a","params":{"colour":1,"tint":[1,2],"subdivs":"many","faces":[0,3e9],"out_alpha":1,
        "amount":1e300,"map":1e39,"weights":[1,-1e39],"cover":[3.40282347e38,0,0,1],
        "vertices":[1,2],"mult":3}}]})")),
              "");
    // Each skipped item is named. 3e9 does not fit an int, 1e39 and 1e300 do not fit a float, and
    // two numbers make neither a colour nor a vector.
    for (const char* name :
         {"Sun", "colour", "tint", "subdivs", "out_alpha", "vertices", "faces", "amount", "map", "weights"})
        EXPECT_THAT(messages.text, HasSubstr(name));
    Plugin* a = find(*manager, "a");
    EXPECT_EQ(param(a, "tint"), nullptr);
    EXPECT_EQ(param(a, "mult")->getFloat(0, 0), 3);
    // One number out of range drops the whole list, not just that entry.
    EXPECT_EQ(param(a, "faces"), nullptr);
    // This decimal is slightly off the largest float but rounds to it, so it has to be accepted.
    EXPECT_EQ(param(a, "cover")->getColor(0, 0).r, std::numeric_limits<float>::max());
    EXPECT_EQ(Node::living, 1);
}

TEST_F(SceneFiles, ABrokenFileNamesThePlaceAndLeavesNothing) {
    // A good plug-in stands before the break, so a reader that created instances as it went would
    // leave one behind.
    const std::string start =
        "{\"kelo_scene\": 1, \"plugins\": [\n {\"type\": \"Node\", \"params\": {\"mult\": 2}},\n ";
    const std::pair<std::string, const char*> cases[] = {
        {start + "{\"type\" \"Node\"}]}", "line 3, column 10"},
        {start + "{\"type\": \"No", "line 3"},
        {start + std::string(100000, '['), "nested too deeply"},
        {start + "{\"id\": 9e308}]}", "Number too big"},
        {start + "{}]", "line 3"},
        {"\xEF\xBB\xBF[", "line 1, column 2"},
        {"", "line 1, column 1"},
        {"[[1, 2], {\"a\": 3}]", "no scene file"},
        {"{\"kelo_scene\": 2, \"plugins\": []}", "version 1"},
    };
    for (const auto& [text, expected] : cases) {
        // The 100000 brackets must end in an error and not exhaust the stack, and 9e308 lies
        // beyond the largest double.
        EXPECT_THAT(textOf(read(text)), HasSubstr(expected));
        EXPECT_EQ(Node::living, 0);
    }
    EXPECT_THAT(textOf(scene.readFile("/nowhere/x.klscene", nullptr)), HasSubstr("No such file"));
}

TEST_F(SceneFiles, WhatIsExportedReadsBackTheSame) {
    EXPECT_EQ(
        textOf(readParams(
            R"("on": 4, "subdivs": -3, "mult": 0.785398185, "span": 0.23333333333333334, "file": "\n\u00e4", "tint": [1, 2, 3],
        "place": {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [0.1, 0, 1e10]}, "cover": [1,2,3,4], "axes": [1,2,3, 4,5,6, 7,8,9],
        "part": {"plugin": "a"}, "parts": [{"plugin": "a"}, null], "map": {"plugin": "a", "output": "out_alpha"},
        "maps": [{"plugin": "a"}, [1,0,0,1]], "amount": 0.5, "vertices": [0.1,0,0], "faces": {"keys": [[-1, [1,2,3]], [2, [4,5]]]}, "weights": [], "names": ["x", null],
        "covers": [[1,2,3,4]], "channels": [{"channel": 3, "vertices": [0,0,0], "faces": [0,0,0]}],
        "anything": {"list": [4, {"ints": [5]}, {"list": [{"texts": ["t"]}, 0.5]}]}, "up": {"keys": [[0, [1,2,3]], [1.5, [4,5,6]]]})")),
        "");
    EXPECT_EQ(messages.text, "");
    std::string first = exported();
    // The number 4 given for a switch is kept and not reduced to 1.
    EXPECT_THAT(first, HasSubstr("\"on\":4,"));
    // Floats need up to nine digits and doubles up to seventeen to read back as the same number.
    EXPECT_THAT(first, HasSubstr("\"mult\":0.785398185,"));
    EXPECT_THAT(first, HasSubstr("\"span\":0.23333333333333334,"));
    EXPECT_THAT(first, HasSubstr("\"up\":{\"keys\":[[0,[1,2,3]],[1.5,[4,5,6]]]}"));
    EXPECT_THAT(first, HasSubstr("\"faces\":{\"keys\":[[-1,[1,2,3]],[2,[4,5]]]}"));
    EXPECT_THAT(first, HasSubstr("{\"list\":[4,{\"ints\":[5]},{\"list\":[{\"texts\":[\"t\"]},0.5]}]}"));
    manager->deleteAll();
    EXPECT_EQ(textOf(read(first)), "");
    // Reading the export and exporting again must give the same text, which covers every parameter
    // without checking them one by one.
    EXPECT_EQ(exported(), first);
    EXPECT_EQ(messages.text, "");
}

TEST_F(SceneFiles, MarkedInstancesAndBrokenNumbersAreLeftOut) {
    readParams(R"("part": {"plugin": "a"}, "mult": 1)");
    // Has no name and gets the marker below, so the exporter has to leave it out.
    Plugin* engine = manager->newPlugin("Node", nullptr, 0);
    DontExportInterface marker;
    engine->addInterface(&marker, false);
    DefPluginParam part("part", engine);
    DefFloatParam mult("mult", NAN);
    getKeloPlugin(find(*manager, "a"))->setParameter(&part);
    getKeloPlugin(find(*manager, "a"))->setParameter(&mult);
    std::string text = exported();
    // JSON has no spelling for NaN, and a reference to an instance that is left out would lead
    // nowhere, so both are written as null.
    EXPECT_THAT(text, HasSubstr("\"mult\":null,\"part\":null"));
    // Looks for a second "Node" after the first; there is none, as just "a" was exported.
    EXPECT_EQ(text.find("Node", text.find("Node") + 1), std::string::npos);
}
