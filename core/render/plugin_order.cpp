#include "core/render/plugin_order.h"

#include <algorithm>
#include <unordered_map>

namespace KUtils {

namespace {

// Walks along the references depth first, without recursion. enter(node, from) says whether to go into a
// node, leave(node, from) follows when all that it refers to is done. For the start, from is the start
// itself.
template<class Enter, class Leave>
void walk(const ReferenceGraph& graph, size_t start, const Enter& enter, const Leave& leave) {
    struct Step {
        size_t node, nextLink;
    };
    if (!enter(start, start)) return;
    std::vector<Step> path{{start, 0}};
    while (!path.empty()) {
        const size_t node = path.back().node;
        if (size_t& next = path.back().nextLink; next < graph.links[node].size()) {
            const size_t target = graph.links[node][next++].target;
            if (enter(target, node)) path.push_back({target, 0});
        } else {
            path.pop_back();
            leave(node, path.empty() ? node : path.back().node);
        }
    }
}

// Finds the groups of plug-ins that refer to one another, with Tarjan's algorithm.
class GroupSearch {
public:
    explicit GroupSearch(const ReferenceGraph& graph) : graph(graph), nodes(graph.plugins.size()) {
        for (size_t start = 0; start < nodes.size(); start++)
            walk(
                graph, start, [&](size_t node, size_t from) { return enter(node, from); },
                [&](size_t node, size_t from) { leave(node, from); });
    }

    std::vector<ReferenceGraph::Group> groups;

private:
    struct Node {
        size_t number = 0, lowest = 0; // order of discovery; that of the earliest node reached from here
        bool isOpen = false, isInGroup = false;
    };

    bool enter(size_t index, size_t from) {
        Node& node = nodes[index];
        if (node.isOpen) nodes[from].lowest = std::min(nodes[from].lowest, node.number);
        if (node.number) return false;
        node.number = node.lowest = ++discovered;
        node.isOpen = true;
        open.push_back(index);
        return true;
    }

    void leave(size_t index, size_t from) {
        if (nodes[index].lowest == nodes[index].number)
            closeGroup(index);
        else
            nodes[from].lowest = std::min(nodes[from].lowest, nodes[index].lowest);
    }

    // Adds a group. Each member comes after the members that it refers to.
    void closeGroup(size_t first) {
        const auto members = std::find(open.rbegin(), open.rend(), first).base() - 1;
        const size_t last = *std::ranges::min_element(
            members, open.end(), {}, [&](size_t member) { return graph.plugins[member]->instanceID; });
        for (auto member = members; member != open.end(); ++member) {
            nodes[*member].isOpen = false;
            nodes[*member].isInGroup = true;
        }
        open.erase(members, open.end());
        ReferenceGraph::Group& group = groups.emplace_back();
        walk(
            graph, last, [&](size_t node, size_t) { return std::exchange(nodes[node].isInGroup, false); },
            [&](size_t node, size_t) { group.push_back(node); });
    }

    const ReferenceGraph& graph;
    std::vector<Node> nodes;
    std::vector<size_t> open;
    size_t discovered = 0;
};

} // namespace

ReferenceGraph::ReferenceGraph(std::vector<Plugin*> all) : plugins(std::move(all)), links(plugins.size()) {
    std::unordered_map<PluginBase*, size_t> indices;
    for (size_t i = 0; i < plugins.size(); i++) indices.emplace(plugins[i], i);
    for (size_t i = 0; i < plugins.size(); i++)
        for (KeloPluginParameter* parameter : givenParameters(*plugins[i])) {
            const ParamDecl* declared = findDeclaration(plugins[i], parameter->getName());
            if (declared && declared->type <= paramtype_string)
                continue; // numbers, maybe of thousands of keys
            forEachReference(*parameter, [&](PluginBase* object, const char* output) {
                if (auto found = indices.find(object); found != indices.end())
                    links[i].push_back({found->second, parameter, output});
            });
        }
}

std::vector<ReferenceGraph::Group> ReferenceGraph::findGroups() const { return GroupSearch(*this).groups; }

std::vector<Plugin*> orderByReference(const std::vector<Plugin*>& plugins) {
    std::vector<Plugin*> order;
    for (const ReferenceGraph::Group& group : ReferenceGraph(plugins).findGroups())
        for (size_t member : group) order.push_back(plugins[member]);
    return order;
}

} // namespace KUtils
