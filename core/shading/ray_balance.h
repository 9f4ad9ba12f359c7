#pragma once

// How much of a render's time its diffuse rays are worth. Where most noise comes from them, as in a white
// room, a camera hit sends several. Where it comes from edges and shadows, as among leaves, they do little
// against it: then few are sent, and their paths end sooner.

#include <kelo/renderer.h>

#include <vector>

namespace KUtils {

struct RayBalance {
    int raysLog2 = 1; // of the number that a camera hit sends; below 0 only some samples of a pixel send one
    float endurance = 1; // paths go on with their usual chance times this

    // While the balance is being found: for each thread, the variance that the diffuse rays of the camera's
    // hit give to the sample. Empty at all other times.
    std::vector<float> spread;
};

// Looks at some pixels before the frame. The result does not depend on the number of threads.
void findRayBalance(KeloRenderer&);

} // namespace KUtils
