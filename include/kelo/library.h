#pragma once

// How a library tells the core what it has. A plug-in type is one declaration in the plug-in's file:
//
//     KeloPluginDesc& texInvert() {
//         static PluginType<TexInvert> type("TexInvert", 2007062901, {TextureInterface::ID});
//         return type;
//     }
//
// and the library is one list, which gives the order of enumeration:
//
//     KeloPluginDesc& texInvert(); // where it stands in a file of its own
//     KELO_PLUGIN_LIBRARY("TexInvert", "Inverts a texture", texInvert)

#include "kelo/parameters.h"
#include "kelo/plugin.h"

#include <algorithm>
#include <initializer_list>
#include <vector>

namespace KUtils {

// Instances are made as Class(KeloPluginDesc*). Their parameters are the rows of Class::describe.
template<class Class> class PluginType : public KeloPluginDesc {
public:
    PluginType(const char* name, PluginID id, std::initializer_list<InterfaceID> interfaces)
        : KeloPluginDesc(&params), name(name), id(id), interfaces(interfaces) {
        if constexpr (hasTable) {
            // Rows name members, so even declaring takes an instance.
            const auto sample = std::make_unique<Class>(this);
            describe(*sample, Parameters(*sample, params));
        }
    }
    // For parameters that no row of the table can describe: declare(KeloParameterListDesc&) adds them after
    // the table's.
    template<class Declare>
    PluginType(const char* name, PluginID id, std::initializer_list<InterfaceID> interfaces, Declare declare)
        : PluginType(name, id, interfaces) {
        declare(params);
    }

    PluginID getPluginID() override { return id; }
    const char* getName() override { return name; }
    Plugin* newPlugin(PluginHost*) override {
        auto plugin = std::make_unique<Class>(this);
        if constexpr (hasTable) describe(*plugin, Parameters(*plugin));
        return plugin.release();
    }
    void deletePlugin(Plugin* plugin) override { delete plugin; }
    int supportsInterface(InterfaceID wanted) override {
        return wanted == KeloPluginInterface::ID ||
               std::find(interfaces.begin(), interfaces.end(), wanted) != interfaces.end();
    }

private:
    static constexpr bool hasTable = requires { &Class::describe; };
    static void describe(Class& plugin, Parameters table) { plugin.describe(table); }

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
        int count = 0;
        for (KeloPluginDesc* type : types) {
            count++;
            if (callback && !callback->process(type)) break;
        }
        return count;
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
