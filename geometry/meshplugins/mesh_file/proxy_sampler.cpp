/*
 * Spreads sample points over the faces of a proxy, one voxel at a time, in proportion to
 * world-space area. The constructor lists the geometry voxels as items without reading them.
 * generateSamples then loads an item's voxel and stores its samples, enumerateSamples counts them
 * or hands them out, and freeItem drops them.
 */
#include "geometry/meshplugins/mesh_file/proxy_sampler.h"

#include "geometry/mesh/primitive_sampler.h"
#include "sdk/sampling/sampler_tables.h"

namespace KUtils {

ProxyMeshUtils::ProxyMeshUtils(const ProxyInstance& instance, GenericPrimitive& primitive, float density)
    : instance(instance), primitive(primitive), density(density) {
    initSamplerTables();
    MeshFile& file = *instance.proxy.file;
    // Items are numbered without gaps, so an item's index can differ from its voxel's: if only
    // voxels 0 and 2 have geometry, item 1 is voxel 2.
    for (int index = 0; index < file.getNumVoxels(); index++)
        if (file.getVoxelFlags(index) & voxelGeometry) items.push_back({index});
}

WorldTriangle ProxyMeshUtils::placeFace(const MeshVoxel& voxel, int face) const {
    const CornerValues p = voxel.getCorners(vertexChannel, faceChannel, face).value_or(CornerValues());
    // Only the first motion sample counts, so all points lie where the instance is at that time.
    return WorldTriangle::place(instance.transforms[0], p[0], p[1], p[2]);
}

ProxyMeshGeometrySample ProxyMeshUtils::makeSample(const MeshVoxel& voxel, int face, const float w[3]) const {
    const WorldTriangle triangle = placeFace(voxel, face);
    const std::optional<CornerValues> normals = voxel.getCorners(normalChannel, faceNormalChannel, face);
    ProxyMeshGeometrySample sample;
    sample.face = face;
    sample.weights = Vector(w);
    // The weights add up to 1, so w[0] is implied: (0.2, 0.3, 0.5) gives p0 + 0.3 e1 + 0.5 e2.
    sample.point = triangle.p0 + triangle.e1 * w[1] + triangle.e2 * w[2];
    sample.normal = normals ? instance.normalMatrices[0] * normals->at(w) : Vector(1, 0, 0);
    // This is not normalized: its length is twice the area of the face.
    sample.geomNormal = cross(triangle.e1, triangle.e2);
    sample.p0 = triangle.p0;
    sample.e1 = triangle.e1;
    sample.e2 = triangle.e2;
    sample.primitive = &primitive;
    sample.voxelIndex = voxel.index;
    return sample;
}

void ProxyMeshUtils::generateSamples(int index) {
    Item* item = findItem(index);
    if (!item) return;
    item->samples.clear();
    const HeldVoxel voxel(*instance.proxy.file, item->voxelIndex);
    if (!voxel) return;
    DynamicPrimitiveSampler faces(voxel->getNumFaces());
    for (int face = 0; face < voxel->getNumFaces(); face++) {
        const WorldTriangle triangle = placeFace(*voxel, face);
        faces.addFace(nullptr, cross(triangle.e1, triangle.e2).length() / 2);
    }
    // A voxel whose expected number of samples is below 1 gets one sample with that probability.
    const double expected = density * faces.getTotalArea(), chance = std::min(expected, 1.0);
    // An expected 3.7 gives 3 samples. An expected 0.25 gives one if r1 is below 0.25, and r1 /
    // chance then spreads over 0 to 1 again. Where the area is 0, the loop ends before it divides
    // by chance.
    for (uint32_t j = 1; j <= std::clamp(expected, 1.0, 1e9); j++) {
        const auto [r1, r2] = getSamplerValuePair(0, j, 0, 0);
        if (!(r1 < chance || chance == 1)) break;
        const GenericPrimitive* unused;
        float weights[3];
        const int face = faces.sampleFace(float(r1 / chance), r2, unused, weights);
        item->samples.push_back(makeSample(*voxel, face, weights));
    }
}

void ProxyMeshUtils::freeItem(int index) {
    // Assigning a new vector gives the memory back, whereas clear() would keep the capacity.
    if (Item* item = findItem(index)) item->samples = std::vector<ProxyMeshGeometrySample>();
}

int ProxyMeshUtils::enumerateSamples(int index, int start, GeometrySampleCallback* callback) {
    Item* item = findItem(index);
    if (!item) return 0;
    // Without a callback this only counts, and the count is 0 until generateSamples has run for
    // the item.
    return callback ? handOutSamples(item->samples, start, *callback) : int(item->samples.size());
}

} // namespace KUtils
