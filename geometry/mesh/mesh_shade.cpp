/*
 * Answers what a material or texture asks about a hit on a mesh: mapping, IDs, normals, velocity,
 * reference positions and topology. Each object serves one segment of the motion. Values that
 * change smoothly are computed at both ends of the segment and blended by time, while IDs, edge
 * flags and counts come from a single sample. The meshes and matrices stay with the instance,
 * which must outlive these objects.
 */
#include "geometry/mesh/mesh_shade.h"

#include "geometry/mesh/base_mesh_instance.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

BaseMeshShadeData::BaseMeshShadeData(BaseMeshInstance& mesh, Segment segment)
    : WithInterfaces(mesh), mesh(mesh), segment(segment) {}

// Takes absolute sample numbers, as blend passes them. In segment 2, sample 2 is the mesh at the
// start, and any other number means the mesh at the end.
MeshInfo& BaseMeshShadeData::meshAt(int sample) const {
    return sample == segment.index ? *mesh.getMesh(sample) : *mesh.getNextMesh(segment.index);
}

Transform BaseMeshShadeData::getUVWTransform(KeloContext& ctx, int channel) {
    // Each end uses its own world-to-object matrix, so the motion of the instance enters the blend
    // along with that of the mesh.
    return instance.blend(segment, ctx.time, [&](int k) {
        return meshAt(k).getUVWTransform(ctx, channel, instance.getWorldToObject(k).m);
    });
}
Vector BaseMeshShadeData::getUVW(KeloContext& ctx, int channel) {
    return instance.blend(segment, ctx.time, [&](int k) { return meshAt(k).getUVW(ctx, channel); });
}
double BaseMeshShadeData::getLastVertexWeight(KeloContext& ctx, int channel) {
    return mesh.getMesh(0)->getLastMapVertexWeight(ctx, channel);
}
int BaseMeshShadeData::getMapChannelByName(const char* name) {
    const int position = mesh.getMesh(0)->findMapChannelByName(name);
    // A position in the list of channels is not a channel number, hence the second lookup. An
    // unknown name gives -1.
    return position < 0 ? -1 : mesh.getMesh(0)->getMapChannel(position)->channel;
}
// An ID cannot be blended, so the mesh at the start of the segment decides, as it does for the two
// methods below.
int BaseMeshShadeData::getMaterialID(KeloContext& ctx) { return meshAt(segment.index).getHitMaterialID(ctx); }
int BaseMeshShadeData::getFaceValue(KeloContext& ctx) { return meshAt(segment.index).reserved(&ctx); }
int BaseMeshShadeData::getEdgeMask(KeloContext& ctx) {
    return meshAt(segment.index).getEdgeFlags(ctx.faceIndex);
}
StaticBox BaseMeshShadeData::getBounds(KeloContext&) { return mesh.getMesh(0)->getBox(); }

Vector BaseMeshShadeData::getChamferedNormal(KeloContext& ctx, float radius) {
    // The rounded normal is found once, at the start of the segment; only the matrices that carry
    // it into the world are blended. Blending shortens vectors, so the result is normalized:
    // halfway between (1,0,0) and (0,1,0) lies (0.5,0.5,0), of length 0.71.
    const Vector rounded = meshAt(segment.index).getRoundedEdgeNormal(ctx.faceIndex, ctx.bary, radius, 1);
    const Vector n = normalize0(instance.blend(
        segment, ctx.time, [&](int k) { return instance.normalMatrices[size_t(k)] * rounded; }));
    return ctx.normalFlipped ? -n : n;
}

// Carries the two world offsets of the hit point into object space and asks the mesh how the
// normal changes along them. Only the matrix is applied, as an offset has no position. A flipped
// normal flips its derivatives too. The start of the segment stands for all of it.
void BaseMeshShadeData::getNormalDerivatives(KeloContext& ctx, Vector& dN1, Vector& dN2) {
    const auto k = size_t(segment.index);
    auto derivative = [&](const Vector& moved) {
        const Vector change =
            meshAt(segment.index)
                .getNormalDerivative(ctx.faceIndex, instance.getWorldToObject(segment.index).m * moved,
                                     instance.normalMatrices[k]);
        return ctx.normalFlipped ? -change : change;
    };
    dN1 = derivative(ctx.dPdx);
    dN2 = derivative(ctx.dPdy);
}

BaseShadeInstanceReferenceMesh::BaseShadeInstanceReferenceMesh(BaseMeshInstance& mesh, Segment segment)
    : WithInterfaces(mesh, segment), mesh(mesh) {}

PluginInterface* BaseShadeInstanceReferenceMesh::newInterface(InterfaceID id) {
    const bool reference = id == ReferencedSurface::ID || id == ReferencedSurface2::ID;
    // Answering null tells the caller that there is no reference mesh, although the class itself
    // has the interface.
    return reference && !mesh.referenceMesh ? nullptr : WithInterfaces::newInterface(id);
}

Vector BaseShadeInstanceReferenceMesh::getReferencePoint(KeloContext& ctx) {
    MeshInfo* reference = mesh.referenceMesh;
    // The reference mesh may have fewer faces than the one that was hit. Faces beyond its end use
    // the hit point, moved by the scene offset when a renderer is at hand.
    if (reference && ctx.faceIndex < reference->getNumFaces())
        return Vector(mesh.referenceTransform * reference->getInterpolatedPoint(ctx.faceIndex, ctx.bary));
    const KeloFrameData* frame = ctx.renderer ? ctx.renderer->getFrameData() : nullptr;
    return Vector(frame ? ctx.hitPoint + frame->getSceneOffset() : ctx.hitPoint);
}

Vector BaseShadeInstanceReferenceMesh::getReferenceNormal(KeloContext& ctx) {
    MeshInfo* reference = mesh.referenceMesh;
    // Falls back to the shading normal under the same conditions as getReferencePoint.
    if (!reference || ctx.faceIndex >= reference->getNumFaces()) return ctx.normal;
    return normalTransformMatrix(mesh.referenceTransform.m) *
           reference->getInterpolatedNormal(ctx.faceIndex, ctx.bary);
}

Vector BaseMeshShadeInstance::getObjectPoint(KeloContext& ctx) {
    return mesh.getMesh(segment.index)->getInterpolatedPoint(ctx.faceIndex, ctx.bary);
}

Vector BaseMeshShadeInstance::getVelocity(KeloContext& ctx) {
    if (!segment.moving) return {};
    auto place = [&](int sample, MeshInfo& at) {
        return instance.transforms[size_t(sample)] * at.getInterpolatedPoint(ctx.faceIndex, ctx.bary);
    };
    const int k = segment.index;
    const TracePoint way = place(k + 1, *mesh.getNextMesh(k)) - place(k, *mesh.getMesh(k));
    return Vector(way * (instance.getSampleCount() - 1));
}

// Follows the same flip flag as getGeometricNormal, so that both normals change sides together.
Vector BaseMeshShadeInstance::getSmoothNormal(KeloContext& ctx, int firstSample) {
    const Vector n =
        placeNormal(mesh.getMesh(segment.index)->getInterpolatedNormal(ctx.faceIndex, ctx.bary), firstSample);
    return ctx.normalFlipped ? -n : n;
}
Vector BaseMeshShadeInstance::getGeometricNormal(KeloContext& ctx, int firstSample) {
    const Vector n = placeNormal(mesh.getMesh(segment.index)->getGeometricNormal(ctx.faceIndex), firstSample);
    return ctx.normalFlipped ? -n : n;
}

// With a MeshInstance this is 0 during motion, because its getFaceID needs a static generator.
int BaseMeshShadeInstance::getSourceFaceIndex(KeloContext& ctx) { return mesh.getFaceID(ctx); }

// Blending vertex by vertex makes sense only if a number means the same vertex in both samples.
// When the topology changes, the default segment is used instead.
Segment BaseMeshShadeInstance::infoSegment() const { return mesh.hasFixedTopology() ? segment : Segment(); }
int BaseMeshShadeInstance::getPolygonCount(double) { return mesh.getMesh(0)->getNumPolygons(); }
// The polygon number is not checked; it must lie below getPolygonCount.
int BaseMeshShadeInstance::getPolygonVertexCount(double, int polygon) {
    return mesh.getMesh(0)->getPolygons()[polygon].vertexCount;
}
int BaseMeshShadeInstance::getPolygonVertex(double, int polygon, int k) {
    return mesh.getMesh(0)->getPolygons()[polygon].vertices[k];
}
Vector BaseMeshShadeInstance::getPolygonCenter(double time, int polygon) {
    return instance.blend(infoSegment(), time,
                          [&](int k) { return mesh.getMesh(k)->getPolygonCenter(polygon); });
}
int BaseMeshShadeInstance::getFacePolygon(double, int face) { return mesh.getMesh(0)->getFacePolygon(face); }
// Blends the stored positions without applying a transform here, so the result is in the space of
// the mesh, like the polygon centers.
Vector BaseMeshShadeInstance::getVertexPosition(double time, int vertex) {
    return instance.blend(infoSegment(), time, [&](int k) { return mesh.getMesh(k)->getVertices()[vertex]; });
}
int BaseMeshShadeInstance::getVertexCount(double) { return mesh.getMesh(0)->getNumVertices(); }
int BaseMeshShadeInstance::getFaceCount(double) { return mesh.getMesh(0)->getNumFaces(); }
int BaseMeshShadeInstance::getFaceVertex(double, int face, int corner) {
    // Faces are stored as three vertex numbers in a row: corner 2 of face 4 is entry 14.
    return mesh.getMesh(0)->getFaces()[3 * face + corner];
}

} // namespace KUtils
