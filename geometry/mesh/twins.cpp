/*
 * Maps each vertex to the lowest-numbered one at its place that faces the same way, by sorting the
 * vertices by position and walking through the groups of equal ones. Within a group, the vertices
 * back to back with its first one get a representative of their own.
 */
#include "geometry/mesh/twins.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <numeric>

using KUtils::Vector;

std::vector<int> findTwins(MeshInfo& mesh) {
    std::vector<Vector> sides(size_t(mesh.getNumVertices())); // by vertex: the normal of one of its faces
    for (int corner = 0; corner < 3 * mesh.getNumFaces(); corner++)
        sides[size_t(mesh.getFaces()[corner])] = normalize0(mesh.getGeometricNormal(corner / 3));
    // the coordinates' bits, which can be sorted even for NaN; -0 becomes 0
    const auto place = [&](int vertex) {
        return std::bit_cast<std::array<uint32_t, 3>>(mesh.getVertices()[vertex] + Vector());
    };
    const auto areBackToBack = [&](int a, int b) {
        // For unit normals this means within about 2.6 degrees of opposite. A vertex without faces
        // keeps a zero normal and never passes.
        return dot(sides[size_t(a)], sides[size_t(b)]) < -0.999f;
    };

    std::vector<int> order(sides.size()), twins(sides.size());
    std::iota(order.begin(), order.end(), 0);
    std::sort(order.begin(), order.end(),
              [&](int a, int b) { return std::pair(place(a), a) < std::pair(place(b), b); });
    int first = -1, behind = -1;
    for (int vertex : order) {
        if (first < 0 || place(vertex) != place(first)) {
            first = vertex;
            behind = -1;
        }
        // If 2, 5 and 7 share a place and only 5 faces away from 2, then 2 and 7 get 2, and 5
        // becomes behind and gets itself.
        int& twin = areBackToBack(vertex, first) ? behind : first;
        if (twin < 0) twin = vertex;
        twins[size_t(vertex)] = twin;
    }
    return twins;
}
