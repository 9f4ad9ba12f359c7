/*
 * Bounds a placed box by taking its eight corners through one transform, or through two for a
 * motion.
 */
#include "geometry/mesh/boxed_primitive.h"

namespace KUtils {

StaticBox placeBox(const StaticBox& box, const TraceTransform& placement) {
    StaticBox placed;
    // An empty box has no real corners to place, so the result stays empty, too.
    if (box.isEmpty()) return placed;
    for (int k = 0; k < 8; k++) placed.add(Vector(placement * boxCorner(box, k)));
    return placed;
}

MovingBox placeBox(const StaticBox& box, const TraceTransform& from, const TraceTransform& to, float t0,
                   float t1) {
    MovingBox placed;
    if (box.isEmpty()) return placed;
    for (int k = 0; k < 8; k++) {
        const Vector corner = boxCorner(box, k);
        placed.addSegment(Vector(from * corner), Vector(to * corner), t0, t1);
    }
    return placed;
}

} // namespace KUtils
