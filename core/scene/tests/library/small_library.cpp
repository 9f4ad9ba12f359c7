// A plug-in library as small as they get.

#include <kelo/library.h>
#include <kelo/setup.h>

using namespace KUtils;

namespace {

class Grey : public KeloPlugin, public TextureFloatInterface {
public:
    // Binds "value" to the member, so both texture calls can return it without looking the
    // parameter up.
    explicit Grey(KeloPluginDesc* desc) : KeloPlugin(desc) { paramList.setParamCache("value", &value); }
    PluginBase* getPlugin() override { return this; }
    // The float texture is a second base class, so its pointer has to come from the cast to it;
    // other ids are left to the base class.
    PluginInterface* newInterface(InterfaceID id) override {
        return id == TextureFloatInterface::ID ? static_cast<TextureFloatInterface*>(this)
                                               : KeloPlugin::newInterface(id);
    }
    float getTexFloat(KeloContext&) override { return value; }
    void getTexFloatBounds(float& min, float& max) override { min = max = value; }

private:
    float value;
};

KeloPluginDesc& grey() {
    // Built on the first call and shared afterwards. The default 0.5 is what the library test
    // reads back through the bounds.
    static PluginType<Grey> type("Grey", 901, {TextureFloatInterface::ID},
                                 [](auto& params) { params.addParamFloat("value", 0.5f); });
    return type;
}

class Quality : public KeloRenderSettings {
public:
    using KeloRenderSettings::KeloRenderSettings;
    PluginBase* getPlugin() override { return this; }
};

KeloPluginDesc& quality() {
    static PluginType<Quality> type("Quality", 902, {});
    return type;
}

} // namespace

// The library test expects the types in this order, Quality before Grey.
KELO_PLUGIN_LIBRARY("Small", "Two types for tests", quality, grey)
