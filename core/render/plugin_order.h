#pragma once

// Which plug-in refers to which, and an order in which everything comes after what it refers to.

#include "core/params/param_copy.h"

#include <vector>

namespace KUtils {

// The references among some plug-ins, which are named by their index in the list. Chains of references may be
// of any length.
class ReferenceGraph {
public:
    struct Link {
        size_t target;
        KeloPluginParameter* parameter;
        const char* output; // null: the plug-in itself
    };
    // Plug-ins that refer to one another in a ring, the one with the smallest id last. Nearly every plug-in
    // is a group of its own.
    using Group = std::vector<size_t>;

    explicit ReferenceGraph(std::vector<Plugin*> plugins);

    // Each group stands after all that it refers to; the first plug-ins come first where that leaves a
    // choice.
    std::vector<Group> findGroups() const;

    std::vector<Plugin*> plugins;
    std::vector<std::vector<Link>> links; // of each plug-in
};

std::vector<Plugin*> orderByReference(const std::vector<Plugin*>& plugins);

} // namespace KUtils
