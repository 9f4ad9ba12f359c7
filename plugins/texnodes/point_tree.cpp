/*
 * Sorts the finite points into a binary tree of boxes, so that a search can pass over whole groups
 * at once. The root owns the full range of items, and each split reorders only the range of its
 * own node. A node therefore needs just two indices into the items, and its two children stand
 * side by side among the nodes.
 */
#include "plugins/texnodes/point_tree.h"

#include <span>

namespace KUtils {

iKDTree::iKDTree(const std::vector<Vector>& points) {
    for (uint32_t i = 0; i < points.size(); i++)
        if (std::isfinite(points[i].lengthSqr())) items.push_back({points[i], i});
    nodes.push_back({{}, 0, uint32_t(items.size())});
    divide(0, 0);
}

// Splits a node at the mean of its points, along an axis on which it is long and falls into even halves.
void iKDTree::divide(size_t at, int depth) {
    constexpr size_t leafSize = 15;
    constexpr int deepest = 100;
    const uint32_t first = nodes[at].first, last = nodes[at].last;
    const std::span<Item> own(items.data() + first, last - first);
    StaticBox& bounds = nodes[at].bounds;
    TracePoint sum;
    for (const Item& item : own) {
        bounds.add(item.point);
        sum += TracePoint(item.point);
    }
    if (own.size() <= leafSize || depth == deepest) return;

    const TracePoint mean = sum * (1 / double(own.size()));
    auto isBelow = [&](int axis) {
        return [&, axis](const Item& item) { return item.point[axis] < mean[axis]; };
    };
    int best = 0;
    double bestWorth = -1;
    size_t bestBelow = 0;
    for (int axis = 0; axis < 3; axis++) {
        const size_t below = size_t(std::ranges::count_if(own, isBelow(axis)));
        // The length is divided by the size of the fuller half: an axis 4 long that splits 10 to
        // 30 is worth 4/30, while one 3 long that splits 20 to 20 is worth 3/20 and wins.
        const double worth =
            (double(bounds.max[axis]) - bounds.min[axis]) / double(std::max(below, own.size() - below));
        if (worth <= bestWorth) continue;
        best = axis;
        bestWorth = worth;
        bestBelow = below;
    }
    // A split that leaves one side empty, as with equal points, would repeat itself down to the
    // depth limit, so the node stays a leaf.
    if (bestBelow == 0 || bestBelow == own.size()) return;

    std::ranges::partition(own, isBelow(best));
    // The push_backs below may move the nodes and leave bounds dangling, so it must not be used
    // from here on.
    const uint32_t middle = first + uint32_t(bestBelow),
                   children = nodes[at].children = uint32_t(nodes.size());
    nodes.push_back({{}, first, middle});
    nodes.push_back({{}, middle, last});
    divide(children, depth + 1);
    divide(children + 1, depth + 1);
}

} // namespace KUtils
