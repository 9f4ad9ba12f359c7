/*
 * Finds which small triangle covers a point, and works out corners, normals and bounds of a
 * tessellation. A TriangleFinder puts the triangles of its layers into one tree under running
 * numbers; find asks the tree for a number, and split turns it back into a layer and a triangle.
 * Tessellation::locate builds such a finder at its first call and keeps it, so places and
 * triangles must be final by then.
 */
#include "geometry/subdiv/surface/tessellation.h"

namespace KUtils {

namespace {

std::vector<int> numberTriangles(const std::vector<TriangleFinder::Layer>& layers) {
    // Layers of 5, 0 and 3 triangles give {0, 5, 5, 8}; the last entry sizes the tree.
    std::vector<int> firsts{0};
    for (const TriangleFinder::Layer& layer : layers)
        firsts.push_back(firsts.back() + layer.tessellation->triangleCount());
    return firsts;
}

} // namespace

TriangleFinder::TriangleFinder(std::vector<Layer> given, int firstAxis)
    : layers(std::move(given)),
      firstAxis(firstAxis),
      firstNumbers(numberTriangles(layers)),
      tree(firstNumbers.back(), [this, firstAxis](int number, Vector corners[3]) {
          // split reads layers and firstNumbers, so both must stay declared before tree.
          const auto [layer, point] = split(number);
          for (int k = 0; k < 3; k++) {
              const Vector& p =
                  (*layers[layer].coordinates)[layers[layer].tessellation->triangles[point.triangle][k]];
              corners[k] = {p[firstAxis], p[firstAxis + 1], 0};
          }
      }) {}

TriangleFinder::Found TriangleFinder::split(int number) const {
    // The last layer that starts at or before the number holds it. With {0, 5, 5, 8}, number 5
    // gives layer 3 - 1 = 2, triangle 0: the empty layer is passed over.
    const int layer = int(std::ranges::upper_bound(firstNumbers, number) - firstNumbers.begin()) - 1;
    return {layer, {number - firstNumbers[layer], {}}};
}

std::optional<TriangleFinder::Found> TriangleFinder::find(const Vector& coordinates, float radius) const {
    const float planar[2] = {coordinates[firstAxis], coordinates[firstAxis + 1]};
    float weights[3];
    const int number = tree.find(planar, radius, weights);
    if (number < 0) return {};
    Found found = split(number);
    found.point.weights = Vector(weights);
    return found;
}

int64_t Tessellation::getMemUsage() const {
    const size_t vectors = points[0].capacity() + points[1].capacity() + places.capacity();
    return int64_t(sizeof *this + vectors * sizeof(Vector) + triangles.capacity() * sizeof triangles[0]);
}

std::array<Vector, 3> Tessellation::getCorners(int triangle, float time) const {
    std::array<Vector, 3> corners;
    for (int k = 0; k < 3; k++)
        corners[k] = segment.blend(time, [&](int end) { return points[end][triangles[triangle][k]]; });
    return corners;
}

Vector Tessellation::getGeometricNormal(int triangle, float time) const {
    const auto [a, b, c] = getCorners(triangle, time);
    return cross(b - a, c - a) * segment.outside();
}

std::optional<TrianglePoint> Tessellation::locate(const Vector& place) const {
    // One thread builds the finder while others that arrive wait for it.
    std::call_once(finderMade, [this] {
        finder = std::make_unique<TriangleFinder>(std::vector{TriangleFinder::Layer{this, &places}}, 1);
    });
    constexpr float anywhere = 2;
    const auto found = finder->find(place, anywhere);
    return found ? std::optional(found->point) : std::nullopt;
}

MovingBox Tessellation::getBox() const {
    // Vertices that no triangle uses must not widen the box.
    std::vector<uint8_t> used(places.size());
    for (const auto& triangle : triangles)
        for (int vertex : triangle) used[vertex] = true;
    MovingBox box;
    for (size_t v = 0; v < used.size(); v++)
        if (used[v]) segment.add(box, points[0][v], points[segment.lastEnd()][v]);
    return widen(box, 0);
}

} // namespace KUtils
