#pragma once

// A plug-in of another library that a plug-in makes for its own use, and gives its parameters.

#include <kelo/renderer.h>

#include <map>
#include <memory>
#include <string>

namespace KUtils {

// To be used in hooks only. Whoever calls frameBegin also calls end, at renderEnd at the latest.
class HelperPlugin {
public:
    // False where there is no such type. A helper that exists already is kept.
    bool create(KeloRenderer*, const char* typeName);
    // The helper has the value from its next frameBegin on. False: it has no such parameter.
    bool set(std::unique_ptr<KeloPluginParameter>);
    void frameBegin(KeloRenderer*); // the first time also the helper's renderBegin
    void end(KeloRenderer*);

    KeloPlugin* get() const { return plugin; } // null: there is none

private:
    PluginManager* manager = nullptr;
    KeloPlugin* plugin = nullptr;
    bool begun = false;
    std::map<std::string, std::unique_ptr<KeloPluginParameter>> params;
};

} // namespace KUtils
