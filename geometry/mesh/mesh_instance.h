/*
 * Declares the instance that joins shade data, generators and a sampler for one mesh. A renderer
 * either calls compile, or uses the dynamic calls in the order prepareDynamicShadeData, build,
 * release, releaseShadeData. The moving and static variants of build and release check the state
 * of the instance themselves, and the one that does not fit does nothing.
 */
#pragma once

// A mesh whose faces stand in the ray server as triangles, or, with dynamic geometry, in a tree that all its
// instances share.

#include "geometry/mesh/mesh_generators.h"
#include "geometry/mesh/mesh_sampler.h"

#include <memory>

namespace KUtils {

class MeshInstance
    : public WithInterfaces<WithSampler<BaseMeshInstance, NormalMeshUtils>, QueryShadeDataInterface,
                            RTMeshFaceMtlInterface, DynamicGeometryInterface> {
public:
    using WithInterfaces::WithInterfaces;

    static constexpr InterfaceID ownMaterial = 0xBAD7832AA903; // newInterface answers it with the material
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

    // Makes shade data only; no geometry exists until one of the build calls below succeeds.
    void prepareDynamicShadeData(KeloRenderer* renderer, const TraceTransform* placements, const double* when,
                                 int count) override {
        prepareShadeData(renderer, placements, when, count);
    }
    // Drops the generators and the sampler as well, so meshes in a collector have to be released
    // before this call.
    void releaseShadeData(KeloRenderer* renderer) override { clear(renderer); }
    int buildMovingDynamicMeshes(KeloRenderer*, int thread, DynamicRaycaster<MovingBox>*,
                                 GeometryGenerator* owner, GeometryGenerator*) override;
    // Here the owner is the second of the two generators, whereas the moving variant takes it as
    // the first.
    int buildStaticDynamicMesh(KeloRenderer*, int thread, DynamicRaycaster<StaticBox>*, GeometryGenerator*,
                               GeometryGenerator* owner) override;
    void releaseMovingDynamicMeshes(KeloRenderer*, int thread, DynamicRaycaster<MovingBox>*) override;
    void releaseStaticDynamicMesh(KeloRenderer*, int thread, DynamicRaycaster<StaticBox>*) override;

    int64_t initGeometrySampler(float density) override;
    // The caller owns the result and gives it back through freeGeometrySample, which deletes it.
    GeometrySampleInterface* newGeometrySample() override { return new NormalMeshGeometrySample; }
    void sampleGeometry(int face, int thread, const float weights[3], GeometrySampleInterface*) override;

    // Zero without a mesh, which makes sampleGeometry reject every face before it touches the
    // mesh.
    int getFaceCount() override { return getMesh(0) ? getMesh(0)->getNumFaces() : 0; }
    int getFaceMaterialID(int face) override { return getMesh(0) ? getMesh(0)->getFaceMtlID(face) : 0; }

private:
    // Index into shadeData and generators. The lists must not be empty, which the callers check
    // first.
    size_t partAt(double fraction) const { return moving ? size_t(getSegment(fraction)) : 0; }
    bool hasSomethingToShow(KeloRenderer*) const;
    std::unique_ptr<MeshGenerator> makeGenerator(KeloRenderer*, int part);
    // Null while moving, since there is then one generator for each segment and no single one
    // could answer for the whole instance.
    MeshGenerator* getStaticGenerator() const {
        return moving || generators.empty() ? nullptr : generators[0].get();
    }

    // Looked up once, at construction, and kept for the life of the instance.
    GeomMeshInterface* const source = queryInterface<GeomMeshInterface>(owner); // may be null

    // shadeData and generators have one entry when the instance stands still, else one for each segment.
    bool moving = false;
    // Declared before generators, so that on destruction the generators go first and their
    // references to these objects stay valid.
    std::vector<std::unique_ptr<BaseMeshShadeData>> shadeData;
    std::vector<std::unique_ptr<MeshGenerator>> generators;
    bool inCollector = false; // the generators are on-demand meshes inside another primitive
};

} // namespace KUtils
