// A plug-in library with two types, built several times under other names: equal classes, state of its own.

#include "sdk/plugin/tests/test_library.h"

#include "sdk/plugin/with_interfaces.h"

namespace {

// The one static object of this type is destroyed when its library is really unloaded, and that is
// when the flag is set. The flag belongs to the test and has to outlive the library.
struct Unloading {
    ~Unloading() {
        if (told) *told = true;
    }
    bool* told = nullptr;
} unloading;

} // namespace

// A static of a template is the kind of symbol that a loader may share between libraries, so a
// separate count in each one proves their separation.
template<class T> struct Shared { static inline int calls = 0; };

struct Desc : PluginDesc {
    struct Instance : Plugin {
        explicit Instance(PluginDesc* desc) : desc(desc) {}
        PluginDesc* getPluginDesc() override { return desc; }
        PluginDesc* desc;
    };

    Desc(const char* name, PluginID id) : name(name), id(id) {}
    PluginID getPluginID() override { return id; }
    Plugin* newPlugin(PluginHost*) override { return new Instance(this); }
    void deletePlugin(Plugin* plugin) override { delete plugin; }
    int supportsInterface(InterfaceID) override { return 0; }
    const char* getName() override { return name; }
    const char* name;
    PluginID id;
};

struct Library : WithInterfaces<PluginLibDesc, TestLibrary> {
    const char* getName() override { return "test"; }
    const char* getDescription() override { return "Two types"; }
    int enumPluginDescs(EnumPluginDescCallback* callback) override {
        int count = 0;
        for (Desc& desc : descs) {
            count++;
            // The type at which the callback stops is counted too; a null callback counts both.
            if (callback && !callback->process(&desc)) break;
        }
        return count;
    }
    int countCall() override { return ++Shared<int>::calls; }
    void tellUnloading(bool* told) override { unloading.told = told; }

    Desc descs[2] = {{FIRST_NAME, FIRST_ID}, {SECOND_NAME, SECOND_ID}};
};

#ifdef EXPORTED
extern "C" [[gnu::visibility("default")]] PluginLibDesc* getLibDesc() {
    // Built at the first call; later calls return the same address, which the test compares.
    static Library library;
    return &library;
}
#endif
