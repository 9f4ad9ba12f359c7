#pragma once

// A host keeps the parameters that it gives to plug-ins, even those that it has replaced since, as a render
// may still read them. Here an interactive render tells it when replaced ones may go.

#include <kelo/plugin.h>

#include <unordered_set>
#include <vector>

namespace KUtils {

// Answered by the renderer of a host that keeps parameters.
class ParameterKeeperInterface : public Interface<2026122612, "EXT_PARAMETER_KEEPER"> {
public:
    // Frees the replaced parameters of these plug-ins, which are between two frames and will read all their
    // parameters anew.
    virtual void dropReplacedParams(const std::vector<Plugin*>&) = 0;
};

// The parameters that the plug-in has now, and those behind them where one merely stands in for another.
KELO_API std::unordered_set<KeloPluginParameter*> findParamsInUse(KeloPlugin&);

} // namespace KUtils
