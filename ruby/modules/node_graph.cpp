// Kelo::NodeGraph: the scripts' mirror of the model's hierarchy. Keys match by identity. Values answer `ent`,
// `definition` and `id`.

#include "ruby/modules/node_graph.h"

#include "ruby/modules/modules.h"

using ruby::Value;

namespace {

struct RubyNodeGraph : NodeGraph<VALUE, VALUE> {
    // The graph stores raw VALUEs in C++ memory, where Ruby's collector does not look. Keys are
    // marked as well as values: a collected key's VALUE could be reused by another object, which
    // would then match. Marking this way also keeps the objects from being moved.
    void mark() const {
        for (const auto& [key, node] : allNodes()) {
            rb_gc_mark(key);
            rb_gc_mark(node.value);
        }
    }
};
using Node = RubyNodeGraph::Node;
using Path = RubyNodeGraph::Path;

Value valuesOf(const std::vector<Node*>& nodes) {
    const Value values = Value::array();
    for (const Node* node : nodes) values.push(Value(node->value));
    return values;
}

Value initialize(ruby::Object<RubyNodeGraph> self) { return self.value; }

// A parent key that is not in the graph is passed on as a null parent. The value is returned for
// the script's convenience.
Value addNode(RubyNodeGraph& graph, Value key, Value parentKey, Value value) {
    graph.addNode(key.raw(), value.raw(), graph.find(parentKey.raw()));
    return value;
}

Value findNode(RubyNodeGraph& graph, Value key) {
    const Node* node = graph.find(key.raw());
    return node ? Value(node->value) : Value();
}

// Cuts the link to this one parent only, and does nothing if either key is unknown.
void removeNode(RubyNodeGraph& graph, Value key, Value parentKey) {
    Node *node = graph.find(key.raw()), *parent = graph.find(parentKey.raw());
    if (node && parent) graph.unlink(*parent, *node);
}

void addChildToNode(RubyNodeGraph& graph, Value parentKey, Value childKey) {
    Node *parent = graph.find(parentKey.raw()), *child = graph.find(childKey.raw());
    if (parent && child) graph.link(*parent, *child);
}

void removeNodeChildren(RubyNodeGraph& graph, Value key) {
    if (Node* node = graph.find(key.raw())) graph.unlinkChildren(*node);
}

// The member pointer selects parents or children, so one body serves both Ruby methods. An unknown
// key gives nil, a node without such relatives an empty array.
template<std::vector<Node*> Node::*relatives> Value findRelatives(RubyNodeGraph& graph, Value key) {
    const Node* node = graph.find(key.raw());
    return node ? valuesOf(node->*relatives) : Value();
}

Value preorder(RubyNodeGraph& graph) {
    std::vector<Node*> nodes;
    graph.visit([&](const Path& path) {
        // A path runs from the root to the current node, so a path of length one is the root
        // itself, which is left out.
        if (path.size() > 1) nodes.push_back(path.back());
        return true;
    });
    return valuesOf(nodes);
}

// Collects each path that ends in a matching node, as an array of values that includes the root's.
template<class Condition> Value searchPaths(RubyNodeGraph& graph, const Condition& endsPath) {
    const Value paths = Value::array();
    graph.visit([&](const Path& path) {
        const bool found = endsPath(*path.back());
        if (found) paths.push(valuesOf(path));
        // Returning false keeps the walk from going below a match, so no reported path continues
        // another.
        return !found;
    });
    return paths;
}

Value depthFirstSearch(RubyNodeGraph& graph, Value key) {
    // Compares raw VALUEs, which is identity: an equal but different Ruby object does not match.
    return searchPaths(graph, [&](const Node& node) { return node.key == key.raw(); });
}

Value depthFirstSearchLeaf(RubyNodeGraph& graph) {
    return searchPaths(graph, [](const Node& node) { return node.children.empty(); });
}

// Each node but the root, once. The visitor calls Ruby, which may change the graph: it gets values, not
// nodes.
template<class Visitor> void forEachItem(RubyNodeGraph& graph, const Visitor& visitor) {
    std::vector<Value> keys;
    std::unordered_set<const Node*> seen;
    graph.visit([&](const Path& path) {
        // True on the first visit only. Returning it also stops the walk from entering a shared
        // subtree a second time.
        const bool isNew = seen.insert(path.back()).second;
        if (isNew && path.size() > 1) keys.emplace_back(path.back()->key);
        return isNew;
    });
    // Each key is looked up again just before its visit, so a node that an earlier visitor removed
    // is skipped and no stale pointer is used. Nodes with a nil value are skipped too.
    for (const Value& key : keys)
        if (const Node* node = graph.find(key.raw()); node && node->value != Qnil)
            visitor(Value(node->value), valuesOf(node->parents));
}

Value replyModule() { return Value::constant("KeloForDizuruZe"); }

// An item whose `ent` is nil counts as invalid, and `valid?` is then not called.
bool isValid(const Value& item) {
    const Value entity = item.call("ent");
    return !entity.isNil() && entity.call("valid?").isTrue();
}

// A nil parent means the top level, whose entities belong to the active model; otherwise they
// belong to the parent's definition. If there is no owner, the nil is passed on.
Value entitiesOf(const Value& parent) {
    const Value owner = parent.isNil() ? replyModule().call("active_model") : parent.call("definition");
    return owner.isNil() ? owner : owner.call("entities");
}

Value findNodesReferencingDefinition(RubyNodeGraph& graph, Value id) {
    const Value found = Value::array();
    forEachItem(graph, [&](const Value& item, const Value&) {
        // The definition is asked for only when the item is valid, so erased entities are passed
        // over.
        const Value definition = isValid(item) ? item.call("definition") : Value();
        if (!definition.isNil() && definition.call("entityID") == id) found.push(item);
    });
    return found;
}

// Tells the observers of what was erased or has moved away; they decide what becomes of the graph.
void pruneDeadItems(RubyNodeGraph& graph) {
    forEachItem(graph, [](const Value& item, const Value& parents) {
        const Value id = item.call("id");
        // Observers are told by id, so an item without one cannot be reported.
        if (id.isNil()) return;
        const bool valid = isValid(item);
        // Each parent is checked by itself: an item with two parents that has left one of them is
        // reported for that one alone.
        for (long i = 0; i < parents.size(); i++) {
            const Value entities = entitiesOf(parents[i]);
            // An erased item is reported for each parent that has entities, without asking
            // `include?`; a valid one only where it is no longer included.
            if (entities.isNil() || (valid && entities.call("include?", {item.call("ent")}).isTrue()))
                continue;
            // Entities without an observer are passed over, as there is nobody to tell.
            const Value observer = replyModule().call("get_observer_for_object", {entities});
            if (!observer.isNil()) observer.call("onElementRemoved", {entities, id});
        }
    });
}

} // namespace

void defineNodeGraph(const ruby::Module& kelo) {
    ruby::Class<RubyNodeGraph>(kelo, "NodeGraph")
        .method<initialize>("initialize")
        .method<addNode>("addNode")
        .method<findNode>("findNode")
        .method<removeNode>("removeNode")
        .method<addChildToNode>("addChildToNode")
        .method<removeNodeChildren>("removeNodeChildren")
        .method<findRelatives<&Node::parents>>("findParentsForNode")
        .method<findRelatives<&Node::children>>("findChildrenForNode")
        .method<preorder>("preorder")
        .method<depthFirstSearch>("depthFirstSearch")
        .method<depthFirstSearchLeaf>("depthFirstSearchLeaf")
        .method<findNodesReferencingDefinition>("findNodesReferencingDefinition")
        .method<pruneDeadItems>("pruneDeadItems");
}
