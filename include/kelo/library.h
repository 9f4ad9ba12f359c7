#pragma once

// How a library tells the core what it has. A plug-in type is one declaration in the plug-in's file:
//
//     KeloPluginDesc& texInvert() {
//         static PluginType<TexInvert> type("TexInvert", 2007062901, {TextureInterface::ID}, [](auto& params)
//         {
//             params.addParamTexture("texture", {0, 0, 0, 1}, -1, "The texture to invert");
//         });
//         return type;
//     }
//
// and the library is one list, which gives the order of enumeration:
//
//     KeloPluginDesc& texInvert(); // where it stands in a file of its own
//     KELO_PLUGIN_LIBRARY("TexInvert", "Inverts a texture", texInvert)

#include <kelo/plugin.h>

#include <algorithm>
#include <initializer_list>
#include <vector>

namespace KUtils {

// Instances are made as Class(KeloPluginDesc*).
template<class Class> class PluginType : public KeloPluginDesc {
public:
    template<class Declare>
    PluginType(const char* name, PluginID id, std::initializer_list<InterfaceID> interfaces, Declare declare)
        : KeloPluginDesc(&params), name(name), id(id), interfaces(interfaces) {
        declare(params);
    }

    PluginID getPluginID() override { return id; }
    const char* getName() override { return name; }
    Plugin* newPlugin(PluginHost*) override { return new Class(this); }
    void deletePlugin(Plugin* plugin) override { delete plugin; }
    int supportsInterface(InterfaceID wanted) override {
        return wanted == KeloPluginInterface::ID ||
               std::find(interfaces.begin(), interfaces.end(), wanted) != interfaces.end();
    }

private:
    const char* name;
    PluginID id;
    std::vector<InterfaceID> interfaces;
    KeloParameterListDesc params;
};

class PluginLibrary : public PluginLibDesc {
public:
    PluginLibrary(const char* name, const char* description, std::initializer_list<KeloPluginDesc*> types)
        : name(name), description(description), types(types) {}

    const char* getName() override { return name; }
    const char* getDescription() override { return description; }
    int enumPluginDescs(EnumPluginDescCallback* callback) override {
        if (callback)
            for (KeloPluginDesc* type : types)
                if (!callback->process(type)) break;
        return int(types.size());
    }

private:
    const char *name, *description;
    std::vector<KeloPluginDesc*> types;
};

template<class... Types>
PluginLibDesc* pluginLibrary(const char* name, const char* description, Types... types) {
    static PluginLibrary library(name, description, {&types()...});
    return &library;
}

} // namespace KUtils

#define KELO_PLUGIN_LIBRARY(name, description, ...)                                                          \
    extern "C" KELO_API PluginLibDesc* getLibDesc() {                                                        \
        return KUtils::pluginLibrary(name, description, __VA_ARGS__);                                        \
    }
