#pragma once

#include <iosfwd>

class PluginManager;
namespace KUtils {
class KeloPluginParameter;
}

// The loaded libraries with their plug-in types, as plain text.
void writeLibraries(PluginManager&, std::ostream&);
// Every instance with the parameters that it was given, as XML.
void writePlugins(PluginManager&, std::ostream&);
void writeParameter(KUtils::KeloPluginParameter&, std::ostream&);
