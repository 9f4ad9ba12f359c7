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
        const bool isSmaller = cos >= other.cos;
        return {isSmaller ? 1 : cos * other.cos + sin * other.sin,
                isSmaller ? 0 : sin * other.cos - cos * other.sin};
    }
};

Vector getCentre(const StaticBox& box) { return (Vector(box.min) + Vector(box.max)) / 2; }
Vector getSize(const StaticBox& box) { return Vector(box.max) - Vector(box.min); }

// Puts the lights of a node's first child first, and returns how many they are. The cut halves the longest
// side of the box around their centres, but leaves no child less than an eighth of them: so the tree stays
// shallow.
size_t divide(std::span<LightTree::Entry> entries) {
    StaticBox centres;
    for (const auto& entry : entries) centres.add(getCentre(entry.bounds.box));
    const Vector size = getSize(centres);
    const int axis = size.x >= std::max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;
    const auto getPlace = [axis](const LightTree::Entry& entry) { return getCentre(entry.bounds.box)[axis]; };
    const auto isFirst = [middle = getCentre(centres)[axis]](float place) { return place < middle; };
    const size_t half = entries.size() - std::ranges::stable_partition(entries, isFirst, getPlace).size();
    const size_t least = std::max<size_t>(1, entries.size() / 8);
    const size_t count = std::clamp(half, least, entries.size() - least);
    if (count != half) std::ranges::stable_sort(entries, {}, getPlace);
    return count;
}

} // namespace

void LightTree::build(std::vector<Entry> entries) {
    nodes.clear();
    if (!entries.empty()) addNode(entries);
}

int LightTree::addNode(std::span<Entry> entries) {
    std::vector<std::span<Entry>> groups{entries};
    while (groups.size() < width) {
        auto& largest = *std::ranges::max_element(groups, {}, &std::span<Entry>::size);
        if (largest.size() < 2) break;
        const size_t count = divide(largest);
        const std::span<Entry> rest = largest.subspan(count);
        largest = largest.first(count);
        groups.push_back(rest);
    }
    const size_t index = nodes.size();
    nodes.emplace_back();
    for (size_t i = 0; i < groups.size(); i++) {
        nodes[index].setGroup(i, groups[i]);
        if (groups[i].size() == 1)
            nodes[index].lights[i] = groups[i][0].light;
        else {
            const int child = addNode(groups[i]);
            nodes[index].children[i] = child;
        }
    }
    return int(index);
}

void LightTree::Node::setGroup(size_t i, std::span<const Entry> entries) {
    StaticBox box;
    Vector axis;
    for (const auto& [light, bounds] : entries) {
        box.add(bounds.box);
        intensity[i] += bounds.intensity;
        axis += bounds.axis;
    }
    const Vector centre = getCentre(box);
    std::tie(x[i], y[i], z[i]) = std::tie(centre.x, centre.y, centre.z);
    radius[i] = getSize(box).length() / 2;

    axis = normalize0(axis);
    std::tie(axisX[i], axisY[i], axisZ[i]) = std::tie(axis.x, axis.y, axis.z);
    const auto getAngle = [](float cosine) { return std::acos(std::clamp(cosine, -1.0f, 1.0f)); };
    float spread = axis == Vector() ? pi : 0;
    for (const auto& [light, bounds] : entries)
        spread = std::max(spread, getAngle(dot(bounds.axis, axis)) + getAngle(bounds.cosSpread));
    cosSpread[i] = spread < pi ? std::cos(spread) : -1;
    sinSpread[i] = Angle::fromCos(cosSpread[i]).sin;
}

// Intensity x both cosines / distance squared, with the best cosines that any place in the ball has. It is
// zero only where no light can come from.
LightTree::Guesses LightTree::Node::guessLight(const Point& point) const {
    const auto& [p, n] = point;
    const float leastArriving = n == Vector() ? 1 : leastCosine;
    Guesses guesses;
    for (int i = 0; i < width; i++) {
        const float dx = x[i] - p.x, dy = y[i] - p.y, dz = z[i] - p.z;
        const float distance2 = dx * dx + dy * dy + dz * dz, radius2 = radius[i] * radius[i];
        // Inside the ball around a group, most of its lights are still some way off: the distance counts as a
        // third of the radius at least.
        const float light = intensity[i] / std::max(std::max(distance2, radius2 / 8), 1e-20f);

        const float inverse = 1 / std::sqrt(std::max(distance2, 1e-30f));
        const Angle size{std::sqrt(std::max(distance2 - radius2, 0.0f)) * inverse, radius[i] * inverse};
        const float alongAxis = dx * axisX[i] + dy * axisY[i] + dz * axisZ[i];
        const Angle leaving = Angle::fromCos(-alongAxis * inverse) - Angle{cosSpread[i], sinSpread[i]} - size;
        const Angle arriving = Angle::fromCos((dx * n.x + dy * n.y + dz * n.z) * inverse) - size;
        const float cosines = std::max(leaving.cos, 0.0f) * std::max(arriving.cos, leastArriving);
        guesses.values[i] = distance2 <= radius2 ? light : light * cosines;
    }
    return guesses;
}

} // namespace KUtils
