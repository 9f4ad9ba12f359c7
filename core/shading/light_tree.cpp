#include "core/shading/light_tree.h"

namespace KUtils {

namespace {

// The least cosine at the surface that a guess reckons with: highlights, and lights that heed bumped normals,
// bring light from the horizon too.
constexpr float leastCosine = 0.02f;

struct Angle {
    float cos, sin;

    static Angle fromCos(float cos) { return {cos, std::sqrt(std::max(0.0f, 1 - cos * cos))}; }
    // The difference of two angles, but never below zero.
    Angle operator-(const Angle& other) const {
        if (cos >= other.cos) return {1, 0};
        return {cos * other.cos + sin * other.sin, sin * other.cos - cos * other.sin};
    }
};

Vector getCentre(const StaticBox& box) { return (Vector(box.min) + Vector(box.max)) / 2; }
Vector getSize(const StaticBox& box) { return Vector(box.max) - Vector(box.min); }

// Sorts the lights of a node and returns how many go into its first child. The cut halves the longest side of
// the box around their centres, but leaves no child less than an eighth of them: so the tree stays shallow.
size_t divide(std::span<LightTree::Entry> entries) {
    StaticBox centres;
    for (const auto& entry : entries) centres.add(getCentre(entry.bounds.box));
    const Vector size = getSize(centres);
    const int axis = size.x >= std::max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;
    const auto getPlace = [axis](const LightTree::Entry& entry) { return getCentre(entry.bounds.box)[axis]; };
    std::ranges::stable_sort(entries, {}, getPlace);
    const auto middle = std::ranges::lower_bound(entries, getCentre(centres)[axis], {}, getPlace);
    const size_t least = std::max<size_t>(1, entries.size() / 8);
    return std::clamp(size_t(middle - entries.begin()), least, entries.size() - least);
}

} // namespace

void LightTree::build(std::vector<Entry> entries) {
    nodes.clear();
    if (!entries.empty()) addNodes(entries);
}

void LightTree::addNodes(std::span<Entry> entries) {
    Node node;
    StaticBox box;
    for (const auto& [light, bounds] : entries) {
        box.add(bounds.box);
        node.intensity += bounds.intensity;
        node.axis += bounds.axis;
    }
    node.centre = getCentre(box);
    node.radius = getSize(box).length() / 2;
    node.axis = normalize0(node.axis);

    const auto getAngle = [](float cosine) { return std::acos(std::clamp(cosine, -1.0f, 1.0f)); };
    float spread = node.axis == Vector() ? pi : 0;
    for (const auto& [light, bounds] : entries)
        spread = std::max(spread, getAngle(dot(bounds.axis, node.axis)) + getAngle(bounds.cosSpread));
    node.cosSpread = spread < pi ? std::cos(spread) : -1;
    node.sinSpread = Angle::fromCos(node.cosSpread).sin;

    const size_t index = nodes.size();
    if (entries.size() == 1) node.light = entries[0].light;
    nodes.push_back(node);
    if (node.light) return;
    const size_t count = divide(entries);
    addNodes(entries.first(count));
    nodes[index].second = int(nodes.size());
    addNodes(entries.subspan(count));
}

// Intensity x both cosines / distance squared, with the best cosines that any place in the ball has. It is
// zero only where no light can come from.
float LightTree::Node::guessLight(const Point& point) const {
    const Vector toLight = centre - point.position;
    const float distance2 = toLight.lengthSqr(), radius2 = radius * radius;
    // Inside the ball, most of the lights are still some way off: the distance counts as a third of the
    // radius at least.
    const float light = intensity / std::max({distance2, radius2 / 8, 1e-20f});
    if (distance2 <= radius2) return light;

    const float inverse = 1 / std::sqrt(distance2);
    const Angle size{std::sqrt(distance2 - radius2) * inverse, radius * inverse};
    const Angle leaving = Angle::fromCos(-dot(toLight, axis) * inverse) - Angle{cosSpread, sinSpread} - size;
    if (leaving.cos <= 0) return 0;
    if (point.normal == Vector()) return light * leaving.cos;
    const Angle arriving = Angle::fromCos(dot(toLight, point.normal) * inverse) - size;
    return light * leaving.cos * std::max(arriving.cos, leastCosine);
}

} // namespace KUtils
