/*
 * Tests how edits to a scene are logged as bytes, handed to an engine and applied to another
 * plug-in. Changes go into a CommandQueue, become readable after commit and flushCommit, and are
 * taken apart by fetch; ParamChange then splits a payload so that KeloScene can apply it. Later
 * tests cover the scene itself, the editing utilities that log while they change plug-ins, and a
 * renderer that hands its queue to an engine. The fixture supplies two instances, a and b, in one
 * manager.
 */
#include "core/scene/tests/test_plugins.h"
#include "sdk/params/animated_params.h"
#include "sdk/params/nested_params.h"

#include <kelo/engine.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <gmock/gmock.h>

#include <cstring>
#include <random>

using namespace testplugins;

namespace {

// The default comparison lets a test state the whole expected record, payload included.
struct Record {
    int kind;
    uint64_t type, instance;
    std::string payload;
    bool operator==(const Record&) const = default;
};

// Everything after an index, the way engines fetch it.
std::vector<Record> fetch(CommandQueue& queue, int& dataIndex) {
    int last = 0;
    // With no buffer the call returns the size and stores the last change it covers in last. The
    // second call passes the same last, so both speak of the same changes.
    int size = queue.copySceneChangesToBuffer(nullptr, dataIndex, &last);
    std::vector<char> bytes(static_cast<size_t>(size));
    EXPECT_EQ(queue.copySceneChangesToBuffer(bytes.data(), dataIndex, &last), size);
    // The buffer starts with two 32-bit numbers: how many records follow, and the index to
    // continue from.
    int32_t header[2];
    std::memcpy(header, bytes.data(), 8);
    std::vector<Record> records;
    const char* at = bytes.data() + 8;
    // A record has 33 bytes before its payload: the kind at 4, the type at 5, the instance at 13
    // and the payload's length at 21. These fields are not aligned, hence memcpy. A payload of 2
    // bytes makes a record of 35.
    for (int i = 0; i < header[0]; i++) {
        Record& record = records.emplace_back();
        uint32_t length;
        record.kind = at[4];
        std::memcpy(&record.type, at + 5, 8);
        std::memcpy(&record.instance, at + 13, 8);
        std::memcpy(&length, at + 21, 4);
        record.payload.assign(at + 33, length);
        at += 33 + length;
    }
    // The records must fill the buffer exactly; a wrong length in one of them would shift all that
    // follow.
    EXPECT_EQ(at, bytes.data() + size);
    // The caller's index moves on, so the next fetch returns just what was committed since.
    dataIndex = header[1];
    return records;
}

// Name and type stand before the value.
struct ParamChange {
    // The name ends with a zero and four bytes of type follow. For "mult" the zero is at 4, the
    // type at 5 to 8 and the value starts at 9, which is the name's size plus 5.
    explicit ParamChange(const std::string& payload)
        : name(payload.c_str()), value(payload.substr(name.size() + 5)) {
        std::memcpy(&type, payload.data() + name.size() + 1, 4);
    }
    // The name has to be declared before the value, whose initializer uses the name's length.
    std::string name, value;
    KeloParameterType type;
};

struct SceneChanges : testing::Test {
    // Runs before the members are destroyed, so the plug-ins go while their manager still exists.
    ~SceneChanges() override { manager->deleteAll(); }
    KeloPlugin* make(const char* name) {
        Plugin* plugin = manager->newPlugin("Node", nullptr, 0);
        plugin->setName(name);
        return getKeloPlugin(plugin);
    }
    // Uses a queue of its own, so a test's queue is not disturbed. Besides producing input for
    // apply, it serves to compare parameters: equal bytes mean equal values.
    std::string bytesOf(KeloPluginParameter& param) {
        CommandQueue log;
        log.logParamChange(a, &param);
        log.commit();
        log.flushCommit();
        int index = 0;
        return fetch(log, index)[0].payload;
    }
    // Returns 1 when the value was taken and 0 when it was refused. Callers pass the exact number
    // of bytes, or -1 to give no size.
    int apply(Plugin* target, const ParamChange& change, int size) {
        return scene.indirectParamValueChange(target->instanceID, change.name.c_str(), change.value.data(),
                                              change.type, size);
    }

    // The order matters: the scene needs the manager, and make needs it too when a and b are
    // created.
    Manager manager = newManager();
    KeloScene scene{manager.get()};
    KeloPlugin *a = make("a"), *b = make("b");
};

} // namespace

TEST_F(SceneChanges, BecomeVisibleInCommittedSets) {
    CommandQueue queue;
    int index = 0;
    queue.logNewPlugin(a);
    queue.logRecompileGeometry();
    // Nothing is visible yet, because flushCommit passes on committed changes and these are merely
    // logged.
    EXPECT_EQ(queue.flushCommit(), 0);
    EXPECT_TRUE(fetch(queue, index).empty());
    queue.commit();
    // A second commit with nothing in between adds no record.
    queue.commit();
    queue.logDeletePlugin(b);
    // Three are the new plug-in, the recompile and the record of kind 8 that closes the set. The
    // deletion was logged after the commit and has to wait.
    EXPECT_EQ(queue.flushCommit(), 3);
    EXPECT_EQ(queue.getNumSceneChanges(), 3);
    // The payload is the name with its closing zero, so the expected string is given its length of
    // 2; a plain "a" would lack the zero.
    EXPECT_THAT(fetch(queue, index), testing::ElementsAre(Record{2, 1001, a->instanceID, std::string("a", 2)},
                                                          Record{4, 0, 0, ""}, Record{8, 0, 0, ""}));
    EXPECT_EQ(index, 3);

    int announced = 0;
    // The size is asked for before the deletion is committed and the copy is made afterwards.
    // Passing announced back keeps the copy to the old size, so a buffer allocated in between
    // cannot overflow.
    int size = queue.copySceneChangesToBuffer(nullptr, index, &announced);
    queue.commit();
    queue.flushCommit();
    std::vector<char> room(static_cast<size_t>(size));
    EXPECT_EQ(queue.copySceneChangesToBuffer(room.data(), index, &announced), size)
        << "never more than was announced";
    // The deletion and the record closing its set, now that a fresh size is asked for.
    EXPECT_EQ(fetch(queue, index).size(), 2u);

    queue.logging = false;
    queue.logNewPlugin(a);
    EXPECT_EQ(queue.countPending(), 0);
}

TEST_F(SceneChanges, KnowTheTextsAmongTheirValues) {
    CommandQueue queue;
    DefStringParam file("file", "a.png");
    DefStringListParam list("list");
    list.setCount(2, 0);
    list.setString("b.png", 0, 0);
    list.setString("c.png", 1, 0);
    DefIntParam number("number", 7);
    for (KeloPluginParameter* param : std::initializer_list<KeloPluginParameter*>{&file, &number, &list})
        queue.logParamChange(a, param);
    // The integer adds nothing, and the texts come in the order in which they were logged.
    EXPECT_THAT(queue.getTexts(*manager), testing::ElementsAre("a.png", "b.png", "c.png"));
}

TEST_F(SceneChanges, ValuesArriveAsTheyLeft) {
    AnimatedFloat moving(true);
    // The value comes first and the time second: 1 at time 0 and 3 at time 2, which makes 2 at
    // time 1. The end of the test checks this on the copy.
    moving.SetValue(1, 0);
    moving.SetValue(3, 2);
    DefIntListParam faces("faces");
    for (int i = 0; i < 6; i++) faces.setInt(i, -1, 0);
    DefPluginListParam parts("parts");
    parts.addPlugin(b, "out_alpha");
    parts.addPlugin(nullptr);
    MapChannelParam channels("channels");
    KUtils::MapChannel channel;
    channel.idx = 4;
    channel.verts.append({1, 2, 3});
    channel.faces.append(7);
    channels.addChannel(channel);
    DefMtlMultiParam materials("anything");
    materials.addMaterial(9, b);
    // 0.1 has no exact float, so finding exactly 0.1 in the copy shows that offsets travel as
    // doubles.
    DefTransformParam place("place", TraceTransform(Matrix::identity(), {0.1, 1e10, 0}));
    DefTransformListParam places("anything");
    places.setCount(3, 0);
    *places.elementAt(2) = TraceTransform(Matrix::identity(), {0.1, 1e10, 0});
    DefAnimatedFloatParam mult("mult", moving);
    DefStringParam file("file", "x\xc3\xa4");
    DefStringListParam names("names");
    // Just the second text is set, so the list also carries an entry without one.
    names.setCount(2, 0);
    names.setString("n", 1, 0);
    DefPluginParam map("map", b, "out_alpha");
    DefAColorParam amount("amount", AColor(1, 2, 3, 4));

    for (KeloPluginParameter* param : std::initializer_list<KeloPluginParameter*>{
             &faces, &parts, &channels, &materials, &place, &places, &mult, &file, &names, &map, &amount}) {
        std::string payload = bytesOf(*param);
        ParamChange change(payload);
        ASSERT_EQ(apply(a, change, int(change.value.size())), 1) << param->getName();
        // Logging the received parameter again must give the same bytes, which compares all kinds
        // without a getter for each.
        EXPECT_EQ(bytesOf(*a->paramList.getParam(param->getName())), payload) << param->getName();

        // whatever is missing at the end or wrong on the way
        for (size_t size = 0; size < change.value.size(); size++) {
            std::vector<char> exact(change.value.begin(), change.value.begin() + long(size));
            EXPECT_EQ(scene.indirectParamValueChange(a->instanceID, change.name.c_str(), exact.data(),
                                                     change.type, int(size)),
                      0)
                << param->getName() << " cut to " << size;
        }
        // The fixed seed repeats the same damage in each run. Three bytes are overwritten per
        // round, about a quarter of them with 255, and the type is drawn from 0 to 19.
        std::minstd_rand random(1);
        for (int i = 0; i < 2000; i++) {
            ParamChange damaged(change);
            for (int k = 0; k < 3; k++)
                damaged.value[random() % damaged.value.size()] = char(random() % 4 ? random() : 255);
            damaged.type = KeloParameterType(random() % 20);
            // The result is not checked, since a damaged value may still be a valid one; the point
            // is to get through. It goes to b, so that a keeps the good values for the checks
            // below.
            apply(b, damaged, int(damaged.value.size()));
        }
    }
    EXPECT_EQ(a->paramList.getParam("place")->getTransform(0, 0).offs.x, 0.1);
    EXPECT_EQ(a->paramList.getParam("mult")->getFloat(0, 1), 2);
}

TEST_F(SceneChanges, ValuesThatJumpStillDoInACopy) {
    // Without blending a key holds until the next one: 1.999 still gives 1, and 2 gives 3. The
    // copy has to keep this and not just the keys.
    AnimatedFloat steps(false);
    steps.SetValue(1, 0);
    steps.SetValue(3, 2);
    DefAnimatedFloatParam mult("mult", steps);
    const ParamChange change(bytesOf(mult));
    ASSERT_EQ(apply(b, change, -1), 1);
    for (const auto& [time, value] : {std::pair(1.0, 1), {1.999, 1}, {2.0, 3}, {5.0, 3}})
        EXPECT_EQ(b->paramList.getParam("mult")->getFloat(0, time), float(value)) << time;
}

TEST_F(SceneChanges, ANewPluginMayLieWhereADeletedOneDid) {
    DefPluginParam part("part", b);
    const ParamChange change(bytesOf(part));
    ASSERT_EQ(apply(a, change, -1), 1);
    // After the reference is dropped, the very same bytes have to set it again. Treating them as
    // an unchanged value would leave the parameter empty.
    scene.dropReference(*a, "part", b);
    EXPECT_EQ(a->paramList.getParam("part")->getObject(0, 0), nullptr);
    ASSERT_EQ(apply(a, change, -1), 1);
    EXPECT_EQ(a->paramList.getParam("part")->getObject(0, 0), b);
}

TEST_F(SceneChanges, SettableValuesAreWrittenInPlace) {
    DefFloatParam mult("mult", 1), next("mult", 5);
    a->setParameter(&mult);
    ParamChange change(bytesOf(next));
    EXPECT_EQ(apply(a, change, -1), 1);
    // The plug-in still holds the same parameter object and just its value changed, so pointers to
    // the parameter stay valid.
    EXPECT_EQ(a->paramList.getParam("mult"), &mult);
    EXPECT_EQ(mult.getFloat(0, 0), 5);
    // An unknown instance or an unknown parameter gives 0.
    EXPECT_EQ(scene.indirectParamValueChange(999, "mult", change.value.data(), change.type), 0);
    EXPECT_EQ(scene.indirectParamValueChange(a->instanceID, "nothing", change.value.data(), change.type), 0);
}

TEST_F(SceneChanges, ScenesKeepTheEngineWhenCleared) {
    static PluginType<Node> engineType("RTEngine", 2007032001, {},
                                       [](auto& params) { params.addParamInt("enabled", 0); });
    manager->registerPluginDesc(&engineType, nullptr);
    Plugin* engine = scene.newPlugin(2007032001, "/RTEngine", 50);
    // Instance 50 is already taken by the engine, so nothing is created.
    EXPECT_EQ(scene.newPlugin(1001, "c", 50), nullptr);
    DefIntParam enabled("enabled", 1);
    ParamChange change(bytesOf(enabled));
    apply(engine, change, -1);
    scene.clear();
    // Both a and b are gone, and the engine is left with its parameter value.
    EXPECT_EQ(manager->enumPlugins(nullptr), 1);
    EXPECT_EQ(param(engine, "enabled")->getInt(0, 0), 1);
    // The engine moves from instance 50 to 7 and is found there.
    scene.changeInstanceID(7, 0, 50);
    EXPECT_EQ(scene.touchPlugin(7), engine);
}

TEST_F(SceneChanges, EditsFindNamesAndReplacePluginsEverywhere) {
    CommandQueue queue;
    PluginManagerUtilsBase edits;
    bool isNew = true;
    EXPECT_EQ(edits.newPlugin("c", "Node", isNew, true, false, false), nullptr) << "no scene yet";
    edits.configure(manager.get(), nullptr, &queue);
    // Names match whatever their case, so asking for "A" returns a and makes nothing.
    EXPECT_EQ(edits.newPlugin("A", "Node", isNew, true, false, false), a);
    EXPECT_FALSE(isNew);
    KeloPlugin* c = edits.newPlugin("c", "Node", isNew, true, false, false);
    EXPECT_TRUE(isNew);
    EXPECT_EQ(edits.getPlugin("C"), c);
    EXPECT_EQ(edits.getPlugin("d"), nullptr);
    KeloPlugin* d = make("d");
    // The lookup just before failed, and d was then made through the manager directly. A failed
    // lookup must therefore not be remembered.
    EXPECT_EQ(edits.getPlugin("d"), d) << "made behind its back";

    DefPluginParam part("part", b, "out_alpha");
    DefMtlMultiParam materials("anything");
    materials.addMaterial(1, b);
    a->setParameter(&part);
    a->setParameter(&materials);
    // References to b are changed to c, both the single one, which keeps its output, and the one
    // nested in the material list; afterwards b is no longer found.
    edits.replacePlugin(b, c, true);
    const char* output = nullptr;
    EXPECT_EQ(part.getObject(0, 0, &output), c);
    EXPECT_STREQ(output, "out_alpha");
    KeloPluginParameter* list = a->paramList.getParam("anything");
    // Steps into the first material, where index 0 is its id and index 1 the plug-in.
    list->openList(0);
    EXPECT_EQ(list->getObject(1, 0), c);
    EXPECT_EQ(edits.getPlugin("b"), nullptr);
    EXPECT_EQ(edits.commitChanges(), 4) << "one creation, two parameters, one deletion";

    // While the queue is being replayed a deletion hides the plug-in from the edits but leaves it
    // in the manager, since a render may still be using it.
    queue.setReplayed(true);
    edits.deletePluginAndParams(d, true);
    EXPECT_EQ(edits.getPlugin("d"), nullptr);
    EXPECT_EQ(find(*manager, "d"), d) << "the running render deletes it";

    edits.logScene();
    int index = 0;
    // Reading from the start gives the scene as it is now and not the earlier edits: three
    // plug-ins, two parameters and the record that closes the set.
    EXPECT_EQ(fetch(queue, index).size(), 3u + 2u + 1u);
}

namespace {

// A renderer whose image comes from a progressive engine.
class ProgressiveRenderer : public KeloPluginRenderer, public CommandQueueInterface {
public:
    explicit ProgressiveRenderer(PluginManager* manager) { init(manager); }
    PluginBase* getPlugin() override { return this; }
    CommandQueue* getCommandQueue() override { return &queue; }
    // Answers for the queue with itself and for the engine with a member object; other ids go to
    // the base class.
    PluginInterface* newInterface(InterfaceID id) override {
        if (id == CommandQueueInterface::ID) return static_cast<CommandQueueInterface*>(this);
        if (id == RTRendererInterface::ID) return &engine;
        return KeloPluginRenderer::newInterface(id);
    }
    CommandQueue queue;

private:
    // Just enough of an engine to be recognised: it belongs to no plug-in, and its locks do
    // nothing.
    struct : RTRendererInterface {
        PluginBase* getPlugin() override { return nullptr; }
        int getEngineKind() override { return 1; }
        void lockScene(int) override {}
        void unlockScene(int) override {}
    } engine;
};

} // namespace

TEST_F(SceneChanges, AreLeftToAnEngineWhileItRenders) {
    ProgressiveRenderer renderer(manager.get());
    KeloSequenceData sequence;
    sequence.setDefaults();
    // Starting a sequence marks the queue as replayed, because the engine applies the changes
    // itself; ending it takes the mark away. No image is rendered.
    EXPECT_TRUE(renderer.beginSequence(&sequence));
    EXPECT_TRUE(renderer.queue.isReplayed());
    renderer.endSequence();
    EXPECT_FALSE(renderer.queue.isReplayed());
}
