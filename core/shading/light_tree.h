#pragma once

// Chooses among many lights by how much each may give to a point. A draw walks from the root down to a light,
// and at each node picks a child by the guessed light of both: so its cost grows with the logarithm of the
// number of lights.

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
        if (!nodes.empty()) walk(point, 0, {u / double(count), 1 / double(count), count, 1}, visit);
    }

    // Calls visit(light, guess) for every light. The guess is how much light it may give to the point.
    template<class Visit> void guessAll(const Point& point, const Visit& visit) const {
        for (const Node& node : nodes)
            if (node.light) visit(*node.light, node.guessLight(point));
    }

private:
    // A group of lights: the ball around them, and the cone that holds the directions they face.
    struct Node {
        Vector centre;
        float radius = 0;
        Vector axis;
        float cosSpread = -1, sinSpread = 0;
        float intensity = 0;
        int second = 0;                  // index of the second child; the first is the next node
        LightInterface* light = nullptr; // null but in a leaf

        float guessLight(const Point&) const;
    };
    // The draws that have come to a node, as evenly spaced numbers in [0, 1): first, first + step, ...
    struct Draws {
        double first, step;
        int count;
        double probability;

        Draws between(double from, double share, int skipped, int taken) const {
            return {(first + skipped * step - from) / share, step / share, taken, probability * share};
        }
    };

    void addNodes(std::span<Entry>);

    template<class Visit> void walk(const Point& point, int index, Draws draws, const Visit& visit) const {
        while (!nodes[size_t(index)].light) {
            const int second = nodes[size_t(index)].second;
            const double a = nodes[size_t(index) + 1].guessLight(point),
                         b = nodes[size_t(second)].guessLight(point);
            if (!(a + b > 0)) return;
            const double share = a / (a + b);
            const double below =
                share < 1 ? std::ceil((share - std::max(draws.first, 0.0)) / draws.step) : draws.count;
            const int intoFirst = int(std::clamp(below, 0.0, double(draws.count)));
            if (intoFirst == draws.count) {
                draws = draws.between(0, share, 0, intoFirst);
                index++;
                continue;
            }
            if (intoFirst) walk(point, index + 1, draws.between(0, share, 0, intoFirst), visit);
            draws = draws.between(share, 1 - share, intoFirst, draws.count - intoFirst);
            index = second;
        }
        visit(*nodes[size_t(index)].light, draws.count, draws.probability);
    }

    std::vector<Node> nodes;
};

} // namespace KUtils
