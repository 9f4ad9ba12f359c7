#pragma once

// A graph with one root and no cycle, in which a node may have several parents. A node that loses its last
// parent goes, so all that it holds can be reached from the root. No walk recurses: graphs may be deep.

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

template<class Key, class Value> class NodeGraph {
public:
    struct Node {
        Key key;
        Value value;
        std::vector<Node*> parents, children; // in the order of linking
    };
    using Path = std::vector<Node*>;

    const std::unordered_map<Key, Node>& allNodes() const { return nodes; }

    Node* find(Key key) {
        const auto found = nodes.find(key);
        return found == nodes.end() ? nullptr : &found->second;
    }

    // Without a parent it goes under the root; the first node is the root.
    void addNode(Key key, Value value, Node* parent) {
        Node& node = nodes[key];
        node.key = key;
        node.value = value;
        if (!root) root = &node;
        link(parent ? *parent : *root, node);
    }

    void link(Node& parent, Node& child) {
        if (isLinked(parent, child) || isAtOrAbove(child, parent)) return;
        child.parents.push_back(&parent);
        parent.children.push_back(&child);
    }

    void unlink(Node& parent, Node& child) {
        if (std::erase(parent.children, &child)) release(parent, {&child});
    }
    void unlinkChildren(Node& parent) { release(parent, std::exchange(parent.children, {})); }

    // Every path from the root, a parent before its children. The visitor says whether to go on below its
    // end.
    template<class Visitor> void visit(const Visitor& goesDeeper) {
        Path path;
        std::vector<std::pair<Node*, size_t>> waiting; // with the length of the path above
        if (root) waiting.emplace_back(root, 0);
        while (!waiting.empty()) {
            const auto [node, depth] = waiting.back();
            waiting.pop_back();
            path.resize(depth);
            path.push_back(node);
            if (!goesDeeper(path)) continue;
            for (auto child = node->children.rbegin(); child != node->children.rend(); ++child)
                waiting.emplace_back(*child, depth + 1);
        }
    }

private:
    static bool isLinked(const Node& parent, const Node& child) {
        return std::ranges::find(child.parents, &parent) != child.parents.end();
    }

    static bool isAtOrAbove(const Node& upper, const Node& lower) {
        if (upper.children.empty()) return &upper == &lower;
        std::vector<const Node*> waiting{&lower};
        std::unordered_set<const Node*> seen;
        while (!waiting.empty()) {
            const Node* node = waiting.back();
            waiting.pop_back();
            if (node == &upper) return true;
            if (seen.insert(node).second)
                waiting.insert(waiting.end(), node->parents.begin(), node->parents.end());
        }
        return false;
    }

    // The parent has let these children go.
    void release(const Node& parent, const std::vector<Node*>& children) {
        std::vector<Node*> orphans;
        const auto leave = [&](const Node& former, const std::vector<Node*>& left) {
            for (Node* child : left) {
                std::erase(child->parents, &former);
                if (child->parents.empty()) orphans.push_back(child);
            }
        };
        leave(parent, children);
        while (!orphans.empty()) {
            const Node* orphan = orphans.back();
            orphans.pop_back();
            leave(*orphan, orphan->children);
            nodes.erase(Key(orphan->key));
        }
    }

    std::unordered_map<Key, Node> nodes;
    Node* root = nullptr;
};
