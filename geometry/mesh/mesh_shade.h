#pragma once

// What materials and textures can ask about a hit on a mesh instance.

#include "geometry/mesh/base_shade.h"

#include <kelo/mesh.h>

namespace KUtils {

class BaseMeshInstance;

class BaseMeshShadeData
    : public WithInterfaces<BaseShadeData, MappedSurface, SurfaceInfoInterface, ChamferedEdgesInterface,
                            NormalDerivativesInterface, MappedSurface2> {
public:
    BaseMeshShadeData(BaseMeshInstance&, Segment);

    Transform getUVWTransform(KeloContext&, int channel) override;
    Vector getUVW(KeloContext&, int channel) override;
    double getLastVertexWeight(KeloContext&, int channel) override;
    int getMapChannelByName(const char*) override;
    int getMaterialID(KeloContext&) override;
    int getFaceValue(KeloContext&) override;
    int getEdgeMask(KeloContext&) override;
    StaticBox getBounds(KeloContext&) override;
    Vector getChamferedNormal(KeloContext&, float radius) override;
    void getNormalDerivatives(KeloContext&, Vector& dN1, Vector& dN2) override;

private:
    // The mesh at either end of the segment.
    MeshInfo& meshAt(int sample) const;

    BaseMeshInstance& mesh;
    const Segment segment;
};

// Adds where the hit lies on the reference mesh, when the instance has one.
class BaseShadeInstanceReferenceMesh
    : public WithInterfaces<BaseShadeInstance, ReferencedSurface, ReferencedSurface2> {
public:
    BaseShadeInstanceReferenceMesh(BaseMeshInstance&, Segment);

    PluginInterface* newInterface(InterfaceID) override;
    Vector getReferencePoint(KeloContext&) override;
    Vector getReferenceNormal(KeloContext&) override;

protected:
    BaseMeshInstance& mesh;
};

// Answers exactly, from the mesh, where its base class works back from the point in the world.
class BaseMeshShadeInstance : public WithInterfaces<BaseShadeInstanceReferenceMesh, OriginalPointInterface,
                                                    MeshGeometryInfoInterface> {
public:
    using WithInterfaces::WithInterfaces;

    Vector getObjectPoint(KeloContext&) override;
    Vector getVelocity(KeloContext&) override;
    Vector getSmoothNormal(KeloContext&, int firstSample) override;
    Vector getGeometricNormal(KeloContext&, int firstSample) override;

    Vector getOriginalPoint(const TracePoint& world, KeloContext& ctx) override {
        return worldToObjectPoint(ctx, world);
    }
    int getSourceFaceIndex(KeloContext&) override;

    int getPolygonCount(double time) override;
    int getPolygonVertexCount(double time, int polygon) override;
    int getPolygonVertex(double time, int polygon, int k) override;
    Vector getPolygonCenter(double time, int polygon) override;
    int getFacePolygon(double time, int face) override;
    Vector getVertexPosition(double time, int vertex) override;
    int getVertexCount(double time) override;
    int getFaceCount(double time) override;
    int getFaceVertex(double time, int face, int corner) override;

private:
    // The segment along which positions move; the first sample alone when the meshes differ in their counts.
    Segment infoSegment() const;
};

} // namespace KUtils
