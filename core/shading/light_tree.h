#pragma once

// Many-light sampling: chooses among the lights by how much each may give to a point. A draw walks from the
// root down to a light. At each node it picks one of the groups of lights there, by how much light it guesses
// each group to give. So the cost of a draw grows with the logarithm of the number of lights.

#include <kelo/light.h>

#include <span>
#include <vector>

namespace KUtils {

class LightTree {
public:
    struct Entry {
        LightInterface* light;
        LightBounds bounds;
    };
    // The shading point. Its normal is zero where light from all sides counts, as in fog.
    struct Point {
        Vector position, normal;
    };

    void build(std::vector<Entry>);

    // Draws count lights, evenly spread, from the one number u in [0, 1). Calls visit(light, times,
    // probability of one draw) once for each light that was drawn.
    template<class Visit> void choose(const Point& point, int count, float u, const Visit& visit) const {
        if (!nodes.empty()) walk(point, nodes[0], {u / double(count), 1 / double(count), count, 1}, visit);
    }

    // Calls visit(light, guess) for every light. The guess is how much light it may give to the point.
    template<class Visit> void guessAll(const Point& point, const Visit& visit) const {
        for (const Node& node : nodes) {
            const Guesses guesses = node.guessLight(point);
            for (int i = 0; i < width; i++)
                if (node.lights[i]) visit(*node.lights[i], guesses[i]);
        }
    }

private:
    static constexpr int width = 4;
    using Row = float[width];
    struct Guesses {
        Row values;
        float operator[](int i) const { return values[i]; }
        // Gives each of them at least this share of their sum, but for those that are zero.
        void raise(float share) {
            const float least = share * (values[0] + values[1] + values[2] + values[3]);
            for (float& value : values) value = value > 0 ? std::max(value, least) : 0;
        }
    };
    // Up to four groups of lights: the balls around them, and the cones that hold the directions they face.
    // They stand in rows, so that the compiler can guess the light of all four at once.
    struct Node {
        Row x = {}, y = {}, z = {}, radius = {};
        Row axisX = {}, axisY = {}, axisZ = {}, cosSpread = {}, sinSpread = {};
        Row intensity = {};                 // 0: there is no such group
        LightInterface* lights[width] = {}; // null where the group has a node of its own
        int children[width] = {};           // indices of these nodes

        void setGroup(size_t i, std::span<const Entry>);
        Guesses guessLight(const Point&) const;
    };
    // The draws that have come to a node, as evenly spaced numbers in [0, 1): first, first + step, ...
    struct Draws {
        double first, step;
        int count;
        double probability;
    };

    int addNode(std::span<Entry>);

    template<class Visit>
    void walk(const Point& point, const Node& node, const Draws& draws, const Visit& visit) const {
        // The guesses know no walls: some draws go to the groups that seem faint, too.
        constexpr float leastShare = 0.05f;
        Guesses guesses = node.guessLight(point);
        guesses.raise(leastShare);
        double sum = 0;
        for (int i = 0; i < width; i++) sum += guesses[i];
        // The guesses, one behind the other, fill the line from 0 to their sum, on which the draws are
        // spread.
        const double first = draws.first * sum, step = draws.step * sum, perLength = 1 / step;
        double end = 0; // where the group's part of that line ends
        for (int i = 0, drawn = 0; drawn < draws.count && i < width; i++) {
            if (!(guesses[i] > 0)) continue;
            const double start = end;
            end += guesses[i];
            const int before = end < sum ? int((end - first) * perLength + 1) : draws.count;
            const int taken = std::min(before, draws.count) - drawn;
            if (taken <= 0) continue;
            const double scale = 1 / double(guesses[i]), probability = draws.probability * guesses[i] / sum;
            const Draws own{(first + drawn * step - start) * scale, step * scale, taken, probability};
            drawn += taken;
            if (node.lights[i])
                visit(*node.lights[i], taken, own.probability);
            else
                walk(point, nodes[size_t(node.children[i])], own, visit);
        }
    }

    std::vector<Node> nodes;
};

} // namespace KUtils
