#include "core/render/plugin_order.h"

#include <algorithm>
#include <unordered_map>

namespace KUtils {

namespace {

// Tarjan's algorithm: it finishes each group of plug-ins that refer to one another after all that the group
// refers to. Nearly every group is a single plug-in.
class ReferenceOrder {
public:
    explicit ReferenceOrder(const std::vector<Plugin*>& plugins) {
        nodes.reserve(plugins.size());
        for (Plugin* plugin : plugins) nodes.emplace(plugin, Node());
        order.reserve(plugins.size());
        for (Plugin* plugin : plugins)
            if (Node& node = nodes.at(plugin); !node.number) visit(plugin, node);
    }

    std::vector<Plugin*> order;

private:
    struct Node {
        int number = 0, lowest = 0; // order of discovery; the earliest one reached from here
        bool isOpen = false, isPlaced = false;
        std::vector<Plugin*> references;
    };

    void findReferences(Plugin* plugin, std::vector<Plugin*>& out) {
        struct Collect : EnumParamsCallback {
            int process(KeloPluginParameter* parameter) override {
                forEachReference(*parameter, [&](PluginBase* object) {
                    auto* plugin = dynamic_cast<Plugin*>(object);
                    if (plugin && nodes->contains(plugin)) out->push_back(plugin);
                });
                return 1;
            }
            std::unordered_map<Plugin*, Node>* nodes;
            std::vector<Plugin*>* out;
        } collect;
        collect.nodes = &nodes;
        collect.out = &out;
        if (auto* hooks = queryInterface<KeloPluginInterface>(plugin)) hooks->paramList.enumParams(&collect);
    }

    void visit(Plugin* plugin, Node& node) {
        node.number = node.lowest = ++discovered;
        node.isOpen = true;
        open.push_back(plugin);
        findReferences(plugin, node.references);
        for (Plugin* reference : node.references) {
            Node& other = nodes.at(reference);
            if (!other.number) visit(reference, other);
            if (other.isOpen) node.lowest = std::min(node.lowest, other.lowest);
        }
        if (node.lowest != node.number) return;
        auto group = std::find(open.begin(), open.end(), plugin);
        place(*std::min_element(group, open.end(),
                                [](Plugin* a, Plugin* b) { return a->instanceID < b->instanceID; }));
        for (auto i = group; i != open.end(); ++i) nodes.at(*i).isOpen = false;
        open.erase(group, open.end());
    }

    // What a group's member refers to inside the group, then the member.
    void place(Plugin* plugin) {
        Node& node = nodes.at(plugin);
        node.isPlaced = true;
        for (Plugin* reference : node.references) {
            Node& other = nodes.at(reference);
            if (other.isOpen && !other.isPlaced) place(reference);
        }
        order.push_back(plugin);
    }

    std::unordered_map<Plugin*, Node> nodes;
    std::vector<Plugin*> open;
    int discovered = 0;
};

} // namespace

std::vector<Plugin*> orderByReference(const std::vector<Plugin*>& plugins) {
    return ReferenceOrder(plugins).order;
}

} // namespace KUtils
