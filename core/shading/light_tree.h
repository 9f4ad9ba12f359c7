#pragma once

// Chooses among many lights by what each may give to a point. A walk from the root goes into one child or the
// other by their guessed light, so that its cost grows with the logarithm of their number.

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
    // The normal is zero where light comes from all around.
    struct Point {
        Vector position, normal;
    };

    void build(std::vector<Entry>);

    // Draws count lights, evenly spread, from one number in [0, 1). Each that was drawn is told once, as
    // visit(light, times, probability of one draw).
    template<class Visit> void choose(const Point& point, int count, float u, const Visit& visit) const {
        if (!nodes.empty()) walk(point, 0, {u / double(count), 1 / double(count), count, 1}, visit);
    }

    // Tells visit(light, guess) what each light may give.
    template<class Visit> void guessAll(const Point& point, const Visit& visit) const {
        for (const Node& node : nodes)
            if (node.light) visit(*node.light, node.guessLight(point));
    }

private:
    // A ball around its lights, and the cone of their axes.
    struct Node {
        Vector centre;
        float radius = 0;
        Vector axis;
        float cosSpread = -1, sinSpread = 0;
        float intensity = 0;
        int second = 0;                  // the first child is the next node
        LightInterface* light = nullptr; // of a leaf

        float guessLight(const Point&) const;
    };
    // The numbers first, first + step, ... in [0, 1) that have come to a node.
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
