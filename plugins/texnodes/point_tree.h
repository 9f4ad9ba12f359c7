#pragma once

// Finds the points within a distance of a place, in about the logarithm of their number.

#include <kelo/box.h>

#include <vector>

namespace KUtils {

class iKDTree {
public:
    iKDTree() = default;
    explicit iKDTree(const std::vector<Vector>& points); // those that are not finite are never found

    // visit(index of the point, squared distance) for all that are strictly nearer than the radius.
    template<class Visit> void query(const Vector& place, float radius, Visit&& visit) const {
        if (!nodes.empty()) query(nodes[0], place, radius * radius, visit);
    }

private:
    struct Item {
        Vector point;
        uint32_t index;
    };
    struct Node {
        StaticBox bounds;
        uint32_t first = 0, last = 0; // its items
        uint32_t children = 0;        // the first of two; 0 in a leaf
    };

    void divide(size_t node, int depth);

    template<class Visit>
    void query(const Node& node, const Vector& place, float radius2, Visit& visit) const {
        if (!(node.bounds.distance2(place) < radius2)) return;
        if (node.children) {
            query(nodes[node.children], place, radius2, visit);
            query(nodes[node.children + 1], place, radius2, visit);
            return;
        }
        for (uint32_t i = node.first; i < node.last; i++) {
            const Vector away = items[i].point - place;
            if (dot(away, away) < radius2) visit(size_t(items[i].index), dot(away, away));
        }
    }

    std::vector<Item> items; // those of a node stand together
    std::vector<Node> nodes;
};

} // namespace KUtils
