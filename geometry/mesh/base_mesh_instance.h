#pragma once

// One placement of a mesh: the meshes at its motion samples, and what a hit on it can ask them.

#include "geometry/mesh/mesh_shade.h"

namespace KUtils {

class KeloFrameData;

class BaseMeshInstance : public WithInterfaces<BaseInstance, InvertMappingInterface> {
public:
    using WithInterfaces::WithInterfaces;
    ~BaseMeshInstance() override { releaseMeshes(); }

    void compile(KeloRenderer*, const TraceTransform* transforms, const double* times, int count) override;
    void clear(KeloRenderer*) override;
    void setInstanceInfo(MaterialInterface*, BSDFInterface*, int renderID, VolumetricInterface*,
                         Table<LightInterface*>* lights, int objectID) override;
    int invertMapping(const float uvw[3], int channel, IntersectionData& out, float radius) override;
    virtual int getFaceID(KeloContext&) { return 0; } // of the hit face, unique in the render

    MeshInfo* getMesh(int sample) const {
        return size_t(sample) < meshes.size() ? meshes[size_t(sample)] : nullptr;
    }
    // The mesh at the next sample; the one at this sample where they differ in their number of vertices or
    // faces.
    MeshInfo* getNextMesh(int sample) const;
    bool hasFixedTopology() const; // all samples have the same counts
    // Whether rays see it move: an open shutter gives every node several samples, but most stay where they
    // are.
    bool isInMotion(const KeloRenderer&) const;

    // At the first sample; normals are of any length.
    Vector getWorldGeometricNormal(int face) const {
        return normalMatrices[0] * meshes[0]->getGeometricNormal(face);
    }
    Vector getWorldInterpolatedNormal(int face, const float weights[3]) const {
        return normalMatrices[0] * meshes[0]->getInterpolatedNormal(face, weights);
    }
    WorldTriangle getWorldTriangle(int face) const;

    // The compiled instance as GPU engines see it.
    const DynamicGeometryRecord& getDynamicRecord() const { return dynamicRecord; }

    MeshInfo* referenceMesh = nullptr; // null: none
    TraceTransform referenceTransform = TraceTransform::identity();

protected:
    bool isMeshMoving(const KeloFrameData&) const;

private:
    void releaseMeshes();
    MeshInfoInterface* findReferenceMesh();

    MeshInfoInterface* meshSource = queryInterface<MeshInfoInterface>(owner);
    MeshInfoInterface* referenceMeshSource = findReferenceMesh();
    std::vector<MeshInfo*> meshes; // one a sample, may be null
    DynamicGeometryRecord dynamicRecord = {};
};

} // namespace KUtils
