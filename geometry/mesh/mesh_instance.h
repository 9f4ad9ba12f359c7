#pragma once

// A mesh whose faces stand in the ray server as triangles.

#include "geometry/mesh/mesh_generators.h"
#include "geometry/mesh/mesh_sampler.h"

#include <memory>

namespace KUtils {

class MeshInstance
    : public WithInterfaces<BaseMeshInstance, QueryShadeDataInterface, RTMeshFaceMtlInterface> {
public:
    using WithInterfaces::WithInterfaces;

    PluginInterface* newInterface(InterfaceID) override;

    void compile(KeloRenderer*, const TraceTransform* transforms, const double* times, int count) override;
    void clear(KeloRenderer*) override;
    void setInstanceInfo(MaterialInterface*, BSDFInterface*, int renderID, VolumetricInterface*,
                         Table<LightInterface*>* lights, int objectID) override;
    KeloShadeData* getShadeData(KeloContext&) override;
    KeloShadeInstance* getShadeInstance(KeloContext&) override;
    int invertMapping(const float uvw[3], int channel, IntersectionData& out, float radius) override;
    int getFaceID(KeloContext&) override;

    void prepareShadeData(KeloRenderer*, const TraceTransform* transforms, const double* times,
                          int count) override;
    KeloShadeData* getShadeData(double time) override;

    int64_t initGeometrySampler(float density) override;
    void resetSampler() override { sampler = nullptr; }
    int getSamplerItemCount() override { return sampler ? sampler->getItemCount() : 0; }
    void generateSamples(int item, int) override {
        if (sampler) sampler->generateSamples(item);
    }
    void freeItem(int item) override {
        if (sampler) sampler->freeItem(item);
    }
    int enumerateSamples(int item, int start, GeometrySampleCallback* callback) override {
        return sampler ? sampler->enumerateSamples(item, start, callback) : 0;
    }
    GeometrySampleInterface* newGeometrySample() override { return new NormalMeshGeometrySample; }
    void sampleGeometry(int face, int thread, const float weights[3], GeometrySampleInterface*) override;
    int canSample() override { return 1; }

    int getFaceCount() override { return getMesh(0) ? getMesh(0)->getNumFaces() : 0; }
    int getFaceMaterialID(int face) override { return getMesh(0) ? getMesh(0)->getFaceMtlID(face) : 0; }

private:
    size_t partAt(double fraction) const { return moving ? size_t(getSegment(fraction)) : 0; }
    MeshGeomGen* getStaticGenerator() const {
        return moving || generators.empty() ? nullptr : generators[0].get();
    }

    // One for an instance that stands still, else one a segment.
    bool moving = false;
    std::vector<std::unique_ptr<BaseMeshShadeData>> shadeData;
    std::vector<std::unique_ptr<MeshGeomGen>> generators;
    std::unique_ptr<NormalMeshUtils> sampler;
};

} // namespace KUtils
