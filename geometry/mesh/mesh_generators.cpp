/*
 * Registers the faces of an instance as world space triangles and later turns hits on them back
 * into faces and normals. Registration reserves ids, opens the instance at the ray server, adds
 * the triangles and closes it under a key. A still instance is placed by its first transform; a
 * moving one has a generator for a segment, which runs from sample k to k + 1. The key given at
 * the end must be the one that changeMaterial uses.
 */
#include "geometry/mesh/mesh_generators.h"

#include <kelo/environment.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

void MeshGenerator::fillHitRecord(IntersectionData& hit) {
    hit.shadeable = &shadeData;
    hit.shadeInstance = &shadeInstance;
    hit.shadeData = &shadeData;
    hit.volume = instance.volume;
}

void MeshGeomGen::registerGeometry(KeloRenderer* renderer) {
    KeloSequenceData* sequence = renderer->getSequenceData();
    rayServer = sequence->rayServer;
    id = uint32_t(rayServer->newRayID());
    // One run of ids in face order, from which setIntersectionData gets the face by subtraction.
    // It must be known before beginInstance and addFaces, which pass it on.
    firstFaceID = rayServer->newRayIDs(mesh().getNumFaces());

    auto* source = queryInterface<GeomMeshInterface>(instance.owner);
    auto* environment = source && source->isEnvironmentGeometry()
                            ? queryInterface<SequenceDataEnvironmentGeometry>(sequence)
                            : nullptr;
    // Environment geometry has a ray server of its own, for rays that leave the scene. GPU engines see it in
    // the scene itself.
    RayServerInterface2* around =
        environment && !isRenderingOnGPU(renderer) ? environment->getRayServer() : nullptr;
    // The instance is always announced to the scene's server, even when its faces go to the
    // environment's.
    beginInstance(*rayServer);
    addFaces(around ? *around : *rayServer, sequence->threadManager);
    endInstance(*rayServer);
    // Lets an instance count once, not once a segment: with 3 samples the segments are 0 and 1,
    // and only 1 + 2 equals 3.
    const bool isLastSegment = !segment.moving || segment.index + 2 == instance.getSampleCount();
    if (environment && isLastSegment) environment->objectAdded();
}

// The corner numbers are those of the segment's first mesh, whichever mesh gives the vertices, so
// both must number their vertices alike.
void MeshGeomGen::placeCorners(MeshInfo& from, int sample, int face, float out[9]) const {
    const TraceTransform& tm = instance.transforms[size_t(sample)];
    const int* corner = mesh().getFaces() + 3 * face;
    for (int k = 0; k < 3; k++) {
        const Vector p(tm * from.getVertices()[corner[k]]);
        std::copy_n(&p.x, 3, out + 3 * k);
    }
}

void MeshGeomGen::setIntersectionData(const RayQuery& ray, IntersectionData& hit) {
    fillHitRecord(hit);
    // Has to precede getSmoothNormalAt, which reads the face and also hit.bary. The caller must
    // have set the latter.
    hit.faceIndex = int(ray.hitPrimitive->id) - firstFaceID;
    // The mesh's normals come from slow memory, so they are asked for first.
    setVector(hit.smoothNormal, getSmoothNormalAt(ray, hit));
    describeTriangle(ray, hit);
    // A mirroring transform reverses the turn of the corners, and with it the side to which their
    // cross product points.
    if (instance.mirrored) setVector(hit.geomNormal, -Vector(hit.geomNormal));
}

void StaticMeshGeomGen::beginInstance(RayServerInterface2& server) {
    server.beginStaticInstance(&mesh(), &instance.transforms[0], firstFaceID);
}
void StaticMeshGeomGen::endInstance(RayServerInterface2& server) {
    server.endStaticInstance(&instance, key());
}
void StaticMeshGeomGen::changeMaterial(MaterialInterface* before, MaterialInterface* now) {
    // Before registration there is no server and nothing to update.
    if (rayServer) rayServer->updateStaticInstance(key(), before, now);
}

void StaticMeshGeomGen::addFaces(RayServerInterface2& server, ThreadManager* threadManager) {
    server.addStaticTriangles(
        this, firstFaceID, mesh().getNumFaces(),
        [this](int face, float v[9]) { placeCorners(mesh(), 0, face, v); }, threadManager);
}

Vector StaticMeshGeomGen::getSmoothNormalAt(const RayQuery&, const IntersectionData& hit) {
    return instance.getWorldInterpolatedNormal(hit.faceIndex, hit.bary);
}

void MovingMeshGeomGen::beginInstance(RayServerInterface2& server) {
    // Needs transforms side by side, and one after the segment's own.
    const TraceTransform* tm = &instance.transforms[size_t(segment.index)];
    server.beginMovingInstance(&mesh(), instance.getNextMesh(segment.index), tm, tm + 1, firstFaceID);
}
void MovingMeshGeomGen::endInstance(RayServerInterface2& server) {
    // The generator's own address is the key here, since several segments may share the instance.
    server.endMovingInstance(&instance, key());
}
void MovingMeshGeomGen::changeMaterial(MaterialInterface* before, MaterialInterface* now) {
    if (rayServer) rayServer->updateMovingInstance(key(), before, now);
}

void MovingMeshGeomGen::addFaces(RayServerInterface2& server, ThreadManager*) {
    const int k = segment.index;
    // Ray time 0 to 1 is split evenly: with 3 samples, segment 1 lasts from 0.5 to 1. Fewer than 2
    // samples would divide by zero.
    const auto segments = float(instance.getSampleCount() - 1);
    for (int face = 0; face < mesh().getNumFaces(); face++) {
        float start[9], end[9];
        placeCorners(mesh(), k, face, start);
        placeCorners(*instance.getNextMesh(k), k + 1, face, end);
        server.addMovingTriangle(this, firstFaceID + face, start, end, float(k) / segments,
                                 float(k + 1) / segments);
    }
}

Vector MovingMeshGeomGen::getSmoothNormalAt(const RayQuery& ray, const IntersectionData& hit) {
    const auto& triangle = static_cast<SimpleMovingTriangle&>(*ray.hitPrimitive);
    // The share of the segment that has passed: time 0.75 in [0.5, 1] gives 0.5. Each end's normal
    // is taken to the world by its own matrix before they are blended.
    const float s = (ray.time - triangle.t0) / (triangle.t1 - triangle.t0);
    const auto k = size_t(segment.index);
    MeshInfo& next = *instance.getNextMesh(segment.index);
    return instance.normalMatrices[k] * mesh().getInterpolatedNormal(hit.faceIndex, hit.bary) * (1 - s) +
           instance.normalMatrices[k + 1] * next.getInterpolatedNormal(hit.faceIndex, hit.bary) * s;
}

} // namespace KUtils
