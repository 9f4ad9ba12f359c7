#pragma once

// Points spread evenly over a placed mesh file, the same ones each time. Every voxel that shows is an item,
// which is read only while its samples are made.

#include "geometry/mesh/mesh_sampler.h"
#include "geometry/meshplugins/mesh_file/proxy_frame.h"

namespace KUtils {

class ProxyMeshGeometrySample final : public NormalMeshGeometrySample {
public:
    GenericPrimitive* getSamplePrimitive() override { return primitive; }
    void setupContext(KeloContext& ctx) override { ctx.voxelIndex = voxelIndex; }

    GenericPrimitive* primitive = nullptr;
    int voxelIndex = 0;
};

class ProxyMeshUtils {
public:
    // The primitive answers for the samples. density: samples per unit of area.
    ProxyMeshUtils(const ProxyInstance&, GenericPrimitive&, float density);

    int getItemCount() const { return int(items.size()); }
    void generateSamples(int item);
    void freeItem(int item);
    int enumerateSamples(int item, int start, GeometrySampleCallback*);

private:
    struct Item {
        int voxelIndex;
        std::vector<ProxyMeshGeometrySample> samples = {};
    };

    Item* findItem(int item) { return size_t(item) < items.size() ? &items[size_t(item)] : nullptr; }
    WorldTriangle placeFace(const MeshVoxel&, int face) const;
    ProxyMeshGeometrySample makeSample(const MeshVoxel&, int face, const float weights[3]) const;

    const ProxyInstance& instance;
    GenericPrimitive& primitive;
    float density;
    std::vector<Item> items;
};

} // namespace KUtils
