/*
 * Keeps a running sum of triangle areas and picks a triangle by searching it. Triangles enter
 * through addFace, directly or after add has measured them, and sampleFace then looks up a share
 * of the total. The sum starts with a 0, so it has one entry more than there are triangles.
 */
#include "geometry/mesh/primitive_sampler.h"

namespace KUtils {

DynamicPrimitiveSampler::DynamicPrimitiveSampler(int expectedCount) {
    primitives.reserve(size_t(expectedCount));
    areaBefore.reserve(size_t(expectedCount) + 1);
}

void DynamicPrimitiveSampler::addFace(const GenericPrimitive* primitive, float area) {
    primitives.push_back(primitive);
    // An area that is not finite counts as 0, since it would spoil all later sums. The triangle
    // still keeps its index.
    areaBefore.push_back(getTotalArea() + (std::isfinite(area) ? area : 0));
}

// A triangle's normal is as long as twice its area.
void DynamicPrimitiveSampler::add(const GenericPrimitive* triangle, float time) {
    RayQuery ray;
    ray.time = time;
    addFace(triangle, const_cast<GenericPrimitive*>(triangle)->getGeomNormal(ray).length() / 2);
}

void DynamicPrimitiveSampler::addMoving(const GenericPrimitive* triangle) {
    add(triangle,
        static_cast<DynamicPrimitive<MovingBox>*>(const_cast<GenericPrimitive*>(triangle))->getBBox().t0);
}

int DynamicPrimitiveSampler::sampleFace(float u, float v, const GenericPrimitive*& primitive,
                                        float weights[3]) const {
    if (primitives.empty()) return -1;
    const double target = std::max(u * getTotalArea(), 0.0);
    // Finds the first sum above the target. Areas 1 and 3 give the sums 0, 1, 4; u = 0.5 makes the
    // target 2, which picks index 1 with along = 1/3. The last sum is left out of the search, so a
    // target rounded up to the total still gives the last triangle.
    const auto end = std::upper_bound(areaBefore.begin() + 1, areaBefore.end() - 1, target);
    // Where the target lies within the triangle's share is as good as another random number.
    const double area = end[0] - end[-1], along = area > 0 ? std::min((target - end[-1]) / area, 1.0) : 0;
    // The square root spreads the points evenly over the area. The three weights add up to 1.
    const double s = std::sqrt(double(v));
    weights[0] = float(s * (1 - along));
    weights[1] = float(s * along);
    weights[2] = float(1 - s);
    const auto index = size_t(end - areaBefore.begin() - 1);
    primitive = primitives[index];
    return int(index);
}

} // namespace KUtils
