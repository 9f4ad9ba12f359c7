/*
 * Runs the plug-in manager against real shared libraries and against types that live in the test
 * itself. The fixture gives each of its tests a fresh manager and a log, and the tests compare log
 * lines, enumerated names and instance ids with exact expectations. Types and flags that are
 * locals of a test die before the fixture does, so such tests reset the manager themselves while
 * these still exist. The last test needs no manager: it checks how a bare Plugin finds, removes
 * and releases its interfaces.
 */
#include "sdk/files/memory_stream.h"
#include "sdk/plugin/plugin_manager.h"
#include "sdk/plugin/tests/test_library.h"
#include "sdk/progress/simplified_progress.h"
#include "sdk/types/made.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

using namespace testing;

namespace {

// The text comes straight from WriteMessage, without PrepareLine, so the line feeds are part of
// what the tests expect.
struct Log : SimplifiedProgressCallback {
    void WriteLine(const char* text) override { lines.push_back(text); }
    std::vector<std::string> lines;
};

struct Libraries : EnumLibraryCallback {
    int process(PluginLibDesc* library) override {
        names.push_back(library->getName());
        return 1;
    }
    std::vector<std::string> names;
};

struct Descs : EnumPluginDescCallback {
    int process(PluginDesc* desc) override {
        names.push_back(desc->getName());
        // The name is stored before the check, so with most = 2 the first call goes on (1 < 2),
        // the second stops, and two names remain.
        return names.size() < most;
    }
    std::vector<std::string> names;
    size_t most = 100;
};

struct BuiltIn : PluginDesc {
    explicit BuiltIn(PluginID id) : id(id) {}
    PluginID getPluginID() override { return id; }
    Plugin* newPlugin(PluginHost*) override {
        struct Instance : Plugin {
            explicit Instance(PluginDesc* desc) : desc(desc) {}
            PluginDesc* getPluginDesc() override { return desc; }
            PluginDesc* desc;
        };
        alive++;
        return new Instance(this);
    }
    void deletePlugin(Plugin* plugin) override {
        alive--;
        delete plugin;
    }
    int supportsInterface(InterfaceID) override { return 0; }
    const char* getName() override { return "BuiltIn"; }
    void registerParameters(PluginHost*) override { registered++; }
    void unregisterParameters(PluginHost*) override { registered--; }

    PluginID id;
    // Both are balances: registered is 1 while the manager holds the type and 0 after it let go,
    // and alive is the number of instances not yet deleted.
    int registered = 0, alive = 0;
};

class PluginLibraries : public Test {
protected:
    // File names are appended without a separator, so the path has to end in a slash. It is
    // normalized because the log lines are compared as text.
    std::string folder = std::filesystem::path(TEST_PLUGINS).lexically_normal();
    KUtils::Made<DefaultPluginManager, deleteDefaultPluginManager> manager{newDefaultPluginManager()};
    Log log;
};

// The system lists every mapped file here with its path, so a library that is missing from the
// text has really left the process.
std::string mapsOfThisProcess() {
    std::ifstream file("/proc/self/maps");
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST_F(PluginLibraries, MaskLoadsSortedAndRefusesIdsThatAreTaken) {
    // The mask ignores case, as it matches both tex_a.so and Tex_b.so. So does the sorting: by
    // plain character codes "Tex_b.so" would come first. TexC is refused because TexB has its id,
    // yet its library stays loaded for the sake of TexD.
    PluginLibDesc* last = manager->loadLibrary((folder + "TEX_?.so").c_str(), nullptr, &log);
    EXPECT_THAT(log.lines,
                ElementsAre("loadLibrary(" + folder + "TEX_?.so)\n", "Found plugin \"TexA\"\n",
                            "Found plugin \"TexB\"\n", "Plugin library \"" + folder + "tex_a.so\" loaded.\n",
                            "Duplicate plugin IDs: TexB and TexC\n", "Found plugin \"TexD\"\n",
                            "Plugin library \"" + folder + "Tex_b.so\" loaded.\n",
                            "2 plugin(s) loaded successfully\n"));
    ASSERT_TRUE(last);
    // The result is the library loaded last. Its getLibDesc returns the address of a static, so
    // calling it again must give the same pointer.
    EXPECT_EQ(last, static_cast<PluginLibDesc*>(reinterpret_cast<PluginLibDesc* (*)()>(
                        manager->getLibraryProcAddress("Tex_b.so", "getLibDesc"))()));
    // Unlike the mask, the name of a loaded library has to match in case.
    EXPECT_FALSE(manager->getLibraryProcAddress("tex_b.so", "getLibDesc"));

    // The refused name leads to the type that had the id first.
    Plugin* plugin = manager->newPlugin("TexC", nullptr, 0);
    ASSERT_TRUE(plugin);
    EXPECT_EQ(plugin->instanceID, 1u);
    EXPECT_STREQ(plugin->getPluginTypeName(), "TexB");
    char file[512];
    EXPECT_TRUE(manager->getPluginFileName(plugin, file, sizeof file));
    EXPECT_EQ(file, folder + "tex_a.so");
    manager->deletePlugin(plugin);

    Descs all, two;
    two.most = 2;
    EXPECT_EQ(manager->enumPluginDescs(&all), 4);
    // The library loaded last comes first, with its types in their own order. TexC is listed
    // although it was refused, since the library itself enumerates its types.
    EXPECT_THAT(all.names, ElementsAre("TexC", "TexD", "TexA", "TexB"));
    EXPECT_EQ(manager->enumPluginDescs(&two), 2);
    EXPECT_EQ(manager->unloadAll(nullptr), 1);
    EXPECT_EQ(manager->enumPluginDescs(nullptr), 0);
}

TEST_F(PluginLibraries, OtherOutcomesOfLoading) {
    // A mask that matches no file gives null and logs the call alone, without an error or a final
    // count.
    EXPECT_FALSE(manager->loadLibrary((folder + "none*").c_str(), nullptr, &log));
    EXPECT_THAT(log.lines, ElementsAre("loadLibrary(" + folder + "none*)\n"));

    log.lines.clear();
    EXPECT_TRUE(manager->loadLibrary((folder + "same_ids.so").c_str(), nullptr, &log));
    // The two types of this library share one id, and each is reported against the other. Further
    // lines may stand between these.
    EXPECT_THAT(log.lines, IsSupersetOf({"Duplicate plugin IDs: TexF and TexE\n",
                                         "Duplicate plugin IDs: TexE and TexF\n"}));

    std::string text = testing::TempDir() + "text.so";
    // The temporary stream closes at the end of this statement, so the text is in the file before
    // the manager opens it.
    std::ofstream(text) << "no library";
    log.lines.clear();
    EXPECT_FALSE(manager->loadLibrary(text.c_str(), nullptr, &log));
    ASSERT_EQ(log.lines.size(), 3u);
    // Only the start is compared, because the rest of the reason is worded by the system.
    EXPECT_THAT(log.lines[1], StartsWith("Error loading plugin library \"" + text + "\" (0): " + text));
    EXPECT_EQ(log.lines[2], "0 plugin(s) loaded successfully\n");

    log.lines.clear();
    // Folders and masks are both lists split at semicolons, and each folder is tried with each
    // mask. The blank before the first folder and the surplus slash after it disappear, "/nowhere"
    // gets the slash it lacks, and a folder that does not exist does not end the search.
    EXPECT_TRUE(
        manager->loadPluginFolders((" " + folder + "/;/nowhere").c_str(), "tex_a.so;x*", nullptr, &log));
    EXPECT_EQ(log.lines.front(), "Loading plugins from \"" + folder + "tex_a.so\"\n");
    EXPECT_THAT(log.lines, Contains("Loading plugins from \"/nowhere/x*\"\n"));
    EXPECT_EQ(log.lines.back(), "Finished loading plugins.\n");
    EXPECT_TRUE(manager->getPluginDesc("TexA"));
}

// Both are built from one source: every class, template and static has the same name in both.
TEST_F(PluginLibraries, EachKeepsItsOwnStateAndReallyGoes) {
    PluginLibDesc* a = manager->loadLibrary((folder + "tex_a.so").c_str(), nullptr, nullptr);
    PluginLibDesc* b = manager->loadLibrary((folder + "Tex_b.so").c_str(), nullptr, nullptr);
    ASSERT_TRUE(a && b);
    auto *inA = queryInterface<TestLibrary>(a), *inB = queryInterface<TestLibrary>(b);
    EXPECT_EQ(inA->countCall(), 1);
    EXPECT_EQ(inA->countCall(), 2);
    // With a shared counter this would be 3.
    EXPECT_EQ(inB->countCall(), 1);

    bool aGone = false, bGone = false;
    inA->tellUnloading(&aGone);
    inB->tellUnloading(&bGone);
    EXPECT_EQ(manager->unloadLibrary(a, nullptr), 1);
    EXPECT_TRUE(aGone);
    EXPECT_FALSE(bGone);
    // Looking for b as well shows that unloading one library leaves the other mapped; its counter
    // then goes on from 1 to 2.
    EXPECT_THAT(mapsOfThisProcess(), AllOf(Not(HasSubstr("tex_a.so")), HasSubstr("Tex_b.so")));
    EXPECT_EQ(inB->countCall(), 2);

    // The manager unloads what is left when it is destroyed. That has to happen while bGone
    // exists, as the library writes to it on its way out.
    manager.reset();
    EXPECT_TRUE(bGone);
    EXPECT_THAT(mapsOfThisProcess(), Not(HasSubstr("Tex_b.so")));
}

TEST_F(PluginLibraries, BuiltInTypes) {
    Libraries libraries;
    // A new manager already has one library of its own.
    EXPECT_EQ(manager->enumLibraries(&libraries), 1);
    EXPECT_THAT(libraries.names, ElementsAre("SystemLib"));

    BuiltIn first(7), second(8);
    manager->registerPluginDesc(&first, nullptr);
    manager->registerPluginDesc(&second, nullptr);
    // Registering a type again first unregisters it, so the balance stays at 1 instead of rising
    // to 2.
    manager->registerPluginDesc(&first, nullptr);
    EXPECT_EQ(first.registered, 1);
    EXPECT_EQ(manager->getPluginDesc("BuiltIn"), &second); // first was taken out and came back as the last
    manager->unregisterPluginDesc(&second, nullptr);
    // Taking out a type that is no longer there does nothing; otherwise the balance would be -1.
    manager->unregisterPluginDesc(&second, nullptr);
    EXPECT_EQ(second.registered, 0);
    EXPECT_EQ(manager->getPluginDesc(8), nullptr);
    manager.reset();
    EXPECT_EQ(first.registered, 0);
}

TEST_F(PluginLibraries, InstancesKeepTheirIds) {
    BuiltIn desc(7);
    manager->registerPluginDesc(&desc, nullptr);
    auto make = [&](InstanceID id) -> InstanceID {
        Plugin* plugin = manager->newPlugin(PluginID(7), nullptr, id);
        return plugin ? plugin->instanceID : 0;
    };
    // Zero asks for the next free id. A wanted id is granted if it is free, and a higher one moves
    // the counter: after 10 comes 11. The 5 lies below the counter and leaves it alone, so 12
    // follows later. The second 5 is taken and yields no plug-in, which make reports as 0.
    for (auto [wanted, given] : std::vector<std::pair<InstanceID, InstanceID>>{
             {0, 1}, {0, 2}, {10, 10}, {0, 11}, {5, 5}, {5, 0}, {0, 12}})
        EXPECT_EQ(make(wanted), given) << wanted;

    Plugin* five = manager->getPlugin(5);
    manager->setPluginInstanceID(five, 10); // taken
    EXPECT_EQ(five->instanceID, 5u);
    manager->setPluginInstanceID(five, 13);
    EXPECT_EQ(manager->getPlugin(5), nullptr);
    EXPECT_EQ(make(0), 14u); // 13 is in use although it was not counted
    manager->setLastInstanceID(1);
    // Counting restarts after 1; 2 is still in use, so 3 is given.
    EXPECT_EQ(make(0), 3u);

    PBufStream stream;
    stream.allocate(12);
    stream.open();
    manager->writeInstanceCounter(&stream);
    // The counter stands at 3 after the last make. The length is passed explicitly because the
    // literal contains zeros and would otherwise end at the first one.
    EXPECT_THAT(std::string(stream.getBuffer(), 12), Eq(std::string("\0\1\0\0\3\0\0\0\0\0\0\0", 12)));
    manager->deleteAll();
    EXPECT_EQ(desc.alive, 0);
    EXPECT_EQ(manager->enumPlugins(nullptr), 0);
    // deleteAll also sets the counter back; reading the saved 3 below makes the next id 4, not 2.
    EXPECT_EQ(make(0), 1u);
    stream.seek(0);
    EXPECT_TRUE(manager->readInstanceCounter(&stream));
    EXPECT_FALSE(manager->readInstanceCounter(&stream)); // at its end
    EXPECT_EQ(make(0), 4u);
    manager->deleteAll();
    // The manager must go before desc, which it still has registered.
    manager.reset();
}

// Releasing a part only notes its letter, so parts can live on the stack and the test can see
// which were released and in what order.
struct Part : Interface<42> {
    Part(std::string& released, char name) : released(released), name(name) {}
    PluginBase* getPlugin() override { return nullptr; }
    void release() override { released += name; }
    std::string& released;
    char name;
};

TEST(PluginObjects, ListTheirInterfaces) {
    std::string released;
    Part a(released, 'a'), b(released, 'b'), c(released, 'c'), d(released, 'd');
    {
        Plugin object;
        EXPECT_EQ(object.newInterface(42), nullptr);
        // The second argument says whether the object releases the part at its end: 1 for a, c and
        // d, 0 for b.
        object.addInterface(&a, 1);
        object.addInterface(&b, 0);
        object.addInterface(&d, 1);
        object.addInterface(&c, 1);
        // All parts have the same id, and the one added last is found.
        EXPECT_EQ(object.newInterface(42), &c);
        // The low 32 bits equal 42, so this fails if the id is cut to 32 bits anywhere.
        EXPECT_EQ(object.newInterface(42 + (InterfaceID(1) << 32)), nullptr);
        EXPECT_TRUE(object.removeInterface(&d));
        EXPECT_FALSE(object.removeInterface(&d));

        object.setName("one");
        object.setName("two");
        EXPECT_STREQ(object.getName(), "two");
        EXPECT_EQ(object.getPluginID(), 0u);
        EXPECT_EQ(object.getPluginTypeName(), nullptr);
    }
    // b was added without ownership, and d was removed before the end, which does not release it.
    EXPECT_EQ(released, "ac");
}

} // namespace
