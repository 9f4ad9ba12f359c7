#pragma once

// Which plug-in refers to which, and an order in which everything comes after what it refers to.

#include <kelo/plugin.h>

#include <vector>

class PluginManager;

namespace KUtils {

// Textures and materials that a parameter holds, those in nested lists included.
template<class Visit> void forEachReference(KeloPluginParameter& parameter, const Visit& visit) {
    const int count = parameter.getCount(0);
    if (count < 0) return visit(parameter.getObject(0, 0));
    if (parameter.getType(-1, 0) <= paramtype_string) return; // numbers and texts, maybe millions
    for (int i = 0; i < count; i++) {
        if (parameter.getType(i, 0) == paramtype_list) {
            ListHandle list = parameter.openList(i);
            forEachReference(parameter, visit);
            parameter.closeList(list);
        } else {
            visit(parameter.getObject(i, 0));
        }
    }
}

// Starts with the first ones where references leave the choice. A ring is cut at its smallest id, which comes
// last.
std::vector<Plugin*> orderByReference(const std::vector<Plugin*>& plugins);

} // namespace KUtils
