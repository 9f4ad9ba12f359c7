/*
 * Decides once how many samples each face gets, then makes the samples of a face on request. The
 * constructor stores running totals, and these give both the count of a face and its place in the
 * sample sequence, so a freed face can be made again with the same points.
 */
#include "geometry/mesh/mesh_sampler.h"

#include "sdk/sampling/sampler_tables.h"

namespace KUtils {

NormalMeshUtils::NormalMeshUtils(BaseMeshInstance& instance, float density)
    : instance(instance), firstSamples{0} {
    initSamplerTables();
    MeshInfo* mesh = instance.getMesh(0);
    items.resize(mesh ? size_t(mesh->getNumFaces()) : 0);
    for (int face = 0; face < getItemCount(); face++) {
        const float none[3] = {};
        NormalMeshGeometrySample sample;
        fillSample(instance, face, none, sample);
        // Half the cross product is the area in the world: legs of 2 and 3 at a right angle give
        // 3, so a density of 10 expects 30 samples.
        const double expected = 0.5 * cross(sample.e1, sample.e2).length() * density;
        // Small faces get one sample or none: 0.3 yields one if the table value is below 0.3. The
        // cap keeps a face's count within int.
        const double count =
            expected >= 1 ? std::min(expected, 1e9) : expected > getSamplerValue(0, uint32_t(face), 0, 0);
        firstSamples.push_back(firstSamples.back() + int64_t(count));
    }
}

void NormalMeshUtils::generateSamples(int item) {
    if (!isItem(item)) return;
    std::vector<NormalMeshGeometrySample>& samples = items[size_t(item)];
    samples.assign(size_t(getCount(item)), {});
    auto index = uint32_t(firstSamples[size_t(item)]);
    for (NormalMeshGeometrySample& sample : samples) {
        const auto [r1, r2] = getSamplerValuePair(0, index++, 0, 0);
        // The square root keeps the points from crowding at the third corner. The weights add up
        // to 1: r1 = 0.5 and r2 = 0.25 give 0.25, 0.25 and 0.5.
        const float s = std::sqrt(r2), weights[3] = {s * (1 - r1), s * r1, 1 - s};
        fillSample(instance, item, weights, sample);
    }
}

void NormalMeshUtils::freeItem(int item) {
    if (isItem(item)) std::vector<NormalMeshGeometrySample>().swap(items[size_t(item)]);
}

int NormalMeshUtils::enumerateSamples(int item, int start, GeometrySampleCallback* callback) {
    if (!isItem(item)) return 0;
    // Without a callback the full count is returned, whatever start is and even before
    // generateSamples.
    return callback ? handOutSamples(items[size_t(item)], start, *callback) : getCount(item);
}

void NormalMeshUtils::fillSample(BaseMeshInstance& instance, int face, const float w[3],
                                 NormalMeshGeometrySample& out) {
    const WorldTriangle triangle = instance.getWorldTriangle(face);
    out.face = face;
    out.weights = Vector(w);
    out.point = Vector(instance.transforms[0] * instance.getMesh(0)->getInterpolatedPoint(face, w));
    out.normal = instance.getWorldInterpolatedNormal(face, w);
    out.geomNormal = instance.getWorldGeometricNormal(face);
    out.p0 = triangle.p0;
    out.e1 = triangle.e1;
    out.e2 = triangle.e2;
}

} // namespace KUtils
