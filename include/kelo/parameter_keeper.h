#pragma once

// A host keeps the parameters that it gives to plug-ins. During an interactive render it learns here when
// those that it has replaced may go.

#include <kelo/plugin.h>

#include <unordered_set>
#include <vector>

namespace KUtils {

// Asked of the renderer.
class ParameterKeeperInterface : public Interface<2026122612, "EXT_PARAMETER_KEEPER"> {
public:
    // These are between two frames, and will read all their parameters anew.
    virtual void dropReplacedParams(const std::vector<Plugin*>&) = 0;
};

// Those that the plug-in has now, and those for which they stand in.
KELO_API std::unordered_set<KeloPluginParameter*> findParamsInUse(KeloPlugin&);

} // namespace KUtils
