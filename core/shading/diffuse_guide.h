#pragma once

// Path guiding: where diffuse rays find most light. Before a frame is rendered, rays from points all over the
// scene tell from which directions light comes to each place. The frame's own diffuse rays go there more
// often, and each counts less by as much: the picture stays as bright, with less noise.

#include <kelo/renderer.h>

#include <array>
#include <vector>

namespace KUtils {

class KELO_API DiffuseGuide {
public:
    // A diffuse ray gets its direction from two numbers in [0, 1). u is the square of its cosine, and turn
    // its share of a whole turn around the normal. Their square is divided into side * side parts.
    static constexpr int side = 8;
    using Parts = std::array<float, side * side>;

    struct Place {
        uint32_t key;
        Parts light; // how bright each part is
    };
    // fineness: how many places lie side by side in a unit of length
    DiffuseGuide(const std::vector<Place>&, float fineness);

    // Moves u and turn, which are spread evenly, to where the light is. Returns their density there. Nothing
    // moves, and it is 1, where no ray has been before the frame.
    float aim(const TracePoint& from, const Vector& normal, float& u, float& turn) const;

    // Names the place of a point on a surface. Never 0.
    static uint32_t findKey(const TracePoint&, const Vector& normal, float fineness);

private:
    // Steps from 0 to 1, each as long as the share of the rays that go there.
    using Steps = std::array<float, side + 1>;
    struct Cell {
        Steps rows;
        std::array<Steps, side> columns; // of each row
    };
    struct Entry {
        uint32_t key = 0; // 0: the entry is free
        uint32_t cell;    // its index in cells
    };
    static Steps makeSteps(const float* shares);

    size_t find(uint32_t key) const;

    float fineness;
    std::vector<Cell> cells;
    std::vector<Entry> table; // an entry stands where its key says, or at the next free one
};

// Sends the rays, and sets the renderer's guide for the frame. There are as many of them as fit the number of
// the picture's samples; for very few samples there is no guide. It does not depend on the number of threads.
void learnDiffuseGuide(KeloRenderer&);

} // namespace KUtils
