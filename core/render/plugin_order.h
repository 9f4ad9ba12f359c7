#pragma once

// Which plug-in refers to which, and an order in which everything comes after what it refers to.

#include "core/scene/param_copy.h"

#include <vector>

namespace KUtils {

// visit(object, output) for what a parameter holds at one time, those in nested lists included.
template<class Visit> void forEachReference(KeloPluginParameter& parameter, double time, const Visit& visit) {
    const auto visitElement = [&](int i) {
        const char* output = nullptr;
        if (PluginBase* object = parameter.getObject(i, time, &output)) visit(object, output);
    };
    const int count = parameter.getCount(time);
    if (count < 0) return visitElement(0);
    if (parameter.getType(-1, time) <= paramtype_string) return; // numbers and texts, maybe millions
    for (int i = 0; i < count; i++) {
        if (parameter.getType(i, time) == paramtype_list) {
            ListHandle list = parameter.openList(i);
            forEachReference(parameter, time, visit);
            parameter.closeList(list);
        } else {
            visitElement(i);
        }
    }
}

// The same at all times.
template<class Visit> void forEachReference(KeloPluginParameter& parameter, const Visit& visit) {
    forEachReference(parameter, 0, visit);
    for (double time : keyTimes(parameter)) forEachReference(parameter, time, visit);
}

// The references among some plug-ins, which go by their index. Chains may be of any length.
class ReferenceGraph {
public:
    struct Link {
        size_t target;
        KeloPluginParameter* parameter;
        const char* output; // null: the plug-in itself
    };
    // Plug-ins that refer to one another, the one with the smallest id last. Nearly all are alone.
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
