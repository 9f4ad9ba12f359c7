#pragma once

// A plug-in of another library that works for this one, with the parameters that it is given.

#include <kelo/renderer.h>

#include <map>
#include <memory>
#include <string>

namespace KUtils {

// For hooks only. Whoever begins one ends it, at the latest at renderEnd.
class HelperPlugin {
public:
    // False where there is no such type. One that stands is kept.
    bool create(KeloRenderer*, const char* typeName);
    // Counts from the next frameBegin on. False: the plug-in has no such parameter.
    bool set(std::unique_ptr<KeloPluginParameter>);
    void frameBegin(KeloRenderer*); // the first time with its renderBegin
    void end(KeloRenderer*);

    KeloPlugin* get() const { return plugin; } // null: there is none

private:
    PluginManager* manager = nullptr;
    KeloPlugin* plugin = nullptr;
    bool begun = false;
    std::map<std::string, std::unique_ptr<KeloPluginParameter>> params;
};

} // namespace KUtils
