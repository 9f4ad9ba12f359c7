#pragma once

// How many diffuse rays a camera hit sends. Where most noise comes from them, as in a white room, several
// pay. Where it comes from edges and shadows, as among leaves, one does.

#include <kelo/renderer.h>

#include <vector>

namespace KUtils {

struct RayBalance {
    float raysLog2 = 1; // between two powers of two, some pixels send the one number and some the other

    // While the balance is being found: for each thread, the variance that the diffuse rays of the camera's
    // hit give to the sample. Empty at all other times.
    std::vector<float> spread;
};

// Looks at some pixels before the frame. The result does not depend on the number of threads.
void findRayBalance(KeloRenderer&);

} // namespace KUtils
