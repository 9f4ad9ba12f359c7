/*
 * Puts mesh instances before the ray server as boxes and finds their hits in the mesh's own space.
 * The constructors measure the world box, which must be done before registerGeometry, as an empty
 * box is not registered. When the primitive is expanded, its tree is built and entered; rays then
 * reach intersect, and setIntersectionData turns the face that was hit into world data.
 * StaticDMesh works with one fixed placement, MovingDMesh with two neighbouring samples and the
 * ray's time between them.
 */
#include "geometry/mesh/dynamic_meshes.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

// The box of the placed vertices is tighter than the placed box of the mesh, but every instance pays for it.
bool isWorthMeasuring(MeshInfo& mesh) {
    // That is 16384: a mesh of this size is still measured vertex by vertex, while one with 16385
    // gets by with the eight corners of its box.
    constexpr int mostVertices = 1 << 14;
    return mesh.getNumVertices() <= mostVertices;
}

MovingBox measureRigid(MeshInfo& mesh, const TraceTransform& from, const TraceTransform& to, float t0,
                       float t1) {
    // The same mesh stands at both ends, so only the placement moves.
    return isWorthMeasuring(mesh) ? mesh.getMovingBox(&mesh, from, to, t0, t1)
                                  : placeBox(mesh.getBox(), from, to, t0, t1);
}

} // namespace

// While this runs, the Mesh part of the object does not exist yet. The primitive may keep a
// reference to it but must not call it.
template<class Mesh, class Box>
DynamicMesh<Mesh, Box>::DynamicMesh(KeloRenderer* renderer, BaseMeshInstance& instance,
                                    BaseMeshShadeData& shadeData, Segment segment)
    : MeshGenerator(instance, shadeData, segment), threadManager(renderer->getSequenceData()->threadManager) {
    // Set in the body because it is a base class member, which an initializer list cannot name.
    rayServer = renderer->getSequenceData()->rayServer;
}

// Copies the first sample's transforms, so the instance must be compiled before, and a later
// compile does not reach this object.
StaticDMesh::StaticDMesh(KeloRenderer* renderer, BaseMeshInstance& instance, BaseMeshShadeData& shadeData)
    : DynamicMesh(renderer, instance, shadeData, Segment()),
      worldToObject(instance.inverseTransforms[0]),
      shape(static_cast<DefMeshInfo&>(mesh())),
      objectToWorld(instance.transforms[0]),
      normalMatrix(instance.normalMatrices[0]) {
    primitive.bounds = isWorthMeasuring(shape) ? shape.getTransformedBox(objectToWorld)
                                               : placeBox(shape.getBox(), objectToWorld);
    // Reserved once here and not in buildTree, so the faces keep their IDs when the tree is
    // released and built again.
    firstFaceID = rayServer->newRayIDs(shape.getNumFaces());
}

void StaticDMesh::registerGeometry(KeloRenderer*) {
    if (primitive.bounds.isEmpty()) return;
    rayServer->addStaticPrimitive(&primitive, nullptr, rayServer->newRayID());
    // The server receives the address of the record inside the instance, not a record of this
    // object.
    rayServer->addDynamicStaticMesh(&instance.getDynamicRecord());
}

int StaticDMesh::addToCollector(int thread, DynamicRaycaster<StaticBox>& collector, GeometryGenerator* owner,
                                int id) {
    return collector.insert(thread, &primitive, owner, id);
}

void StaticDMesh::removeFromCollector(int thread, DynamicRaycaster<StaticBox>& collector) {
    collector.remove(thread, &primitive);
}

int StaticDMesh::intersect(Tree& tree, RayQuery& ray) {
    return shape.intersectPlaced(ray, worldToObject, tree, firstFaceID);
}

void StaticDMesh::setIntersectionData(const RayQuery& ray, IntersectionData& hit) {
    fillHitRecord(hit);
    const int face = hit.faceIndex = ray.hitFaceIndex;
    const Vector normal = shape.getInterpolatedNormal(face, hit.bary); // from slow memory, so asked for first
    const Vector* vertices = shape.getVertices();
    const int* corner = shape.getFaces() + 3 * face;
    // The corner is placed as a point, but the edges only by the matrix: a translation must not
    // change them.
    const Vector p = vertices[corner[0]], e1 = vertices[corner[1]] - p, e2 = vertices[corner[2]] - p;
    WorldTriangle{Vector(objectToWorld * p), objectToWorld.m * e1, objectToWorld.m * e2}.describe(hit);
    setVector(hit.geomNormal, normalMatrix * cross(e1, e2));
    setVector(hit.smoothNormal, normalMatrix * normal);
}

// Needs a sample after the given one: with 3 samples the segments are 0 and 1. The moving mesh is
// borrowed from the source, and the destructor gives it back.
MovingDMesh::MovingDMesh(KeloRenderer* renderer, BaseMeshInstance& instance, GeomMeshInterface& source,
                         int segment, BaseMeshShadeData& shadeData)
    : DynamicMesh(renderer, instance, shadeData, {segment, true}),
      source(source),
      way(*source.getMovingMeshInfo(instance.times[size_t(segment)], instance.times[size_t(segment) + 1])) {
    primitive.bounds = measure();
}

// The box of a moving mesh. Where the mesh changes its shape while its matrix changes, vertices move on
// curves. These lie between the ways that the vertices would go in the first shape and in the last one.
MovingBox MovingDMesh::measure() const {
    const TraceTransform &from = instance.transforms[size_t(segment.index)],
                         &to = instance.transforms[size_t(segment.index) + 1];
    const float t0 = instance.getSampleFraction(segment.index),
                t1 = instance.getSampleFraction(segment.index + 1);
    MeshInfo &start = *way.getStartMesh(), &end = *way.getEffectiveEndMesh();
    // With one matrix at both ends, each vertex goes straight even if the mesh changes its shape,
    // so a single box from the first mesh to the last is exact.
    if (from.m == to.m && isWorthMeasuring(start)) return start.getMovingBox(&end, from, to, t0, t1);
    MovingBox box = measureRigid(start, from, to, t0, t1);
    // Compares the arrays' addresses, not their contents: a shared array means that the shape
    // stays and the first box is enough.
    if (end.getVertices() != start.getVertices()) merge(box, measureRigid(end, from, to, t0, t1));
    return box;
}

void MovingDMesh::registerGeometry(KeloRenderer*) {
    if (primitive.bounds.isEmpty()) return;
    rayServer->addMovingPrimitive(&primitive, nullptr, rayServer->newRayID());
    rayServer->addDynamicMovingMesh(&instance.getDynamicRecord(), segment.index, &primitive.bounds);
}

int MovingDMesh::addToCollector(int thread, DynamicRaycaster<MovingBox>& collector, GeometryGenerator* owner,
                                int id) {
    // An empty box is not inserted. removeFromCollector makes the same test, so that it removes
    // only what was put in; the two must stay alike.
    return primitive.bounds.isEmpty() ? 1 : collector.insert(thread, &primitive, owner, id);
}

void MovingDMesh::removeFromCollector(int thread, DynamicRaycaster<MovingBox>& collector) {
    if (!primitive.bounds.isEmpty()) collector.remove(thread, &primitive);
}

int MovingDMesh::intersect(Tree& tree, RayQuery& ray) {
    const float t0 = primitive.bounds.t0, t1 = primitive.bounds.t1;
    // The end is left out, so a ray at the time shared by two segments is tested in the later one
    // only. The test also turns away a time that is not a number, and an interval of no length,
    // which would lead to a division by zero below.
    if (!(ray.time >= t0 && ray.time < t1)) return 0;
    // From 0.25 to 0.5, a ray at 0.375 has w = 0.5.
    const float w = (ray.time - t0) / (t1 - t0);
    const TraceTransform now = instance.getTransformAt(segment, ray.time);
    // Two good placements can have a flat one between them: a scale of 1 at one end and -1 at the
    // other passes through 0, where no inverse exists.
    if (determinant(now.m) == 0) return 0;
    return tree.intersectIn(inverse(now), ray,
                            [&](RayQuery& local) { return way.intersect(local, int(tree.id), w); });
}

void MovingDMesh::setIntersectionData(const RayQuery& ray, IntersectionData& hit) {
    fillHitRecord(hit);
    const int face = hit.faceIndex = ray.hitFaceIndex;
    // Interpolates get(mesh, sample) to the ray's time.
    const auto now = [&](const auto& get) {
        // k is the segment's first sample or the one after it. getNextMesh gives the first mesh
        // again where the counts differ, so an index that is valid in the first mesh is valid in
        // both.
        return instance.blend(segment, ray.time, [&](int k) {
            return get(k == segment.index ? mesh() : *instance.getNextMesh(segment.index), size_t(k));
        });
    };
    Vector p[3];
    for (int c = 0; c < 3; c++) {
        // The corners' indices come from the first mesh for both ends.
        const int vertex = mesh().getFaces()[3 * face + c];
        p[c] = Vector(
            now([&](MeshInfo& at, size_t k) { return instance.transforms[k] * at.getVertices()[vertex]; }));
    }
    // A mirrored placement turns the cross product of these edges over, hence the sign below. With
    // x mirrored, (1, 0, 0) and (0, 1, 0) become (-1, 0, 0) and (0, 1, 0), and their product
    // changes from (0, 0, 1) to (0, 0, -1).
    const WorldTriangle triangle{p[0], p[1] - p[0], p[2] - p[0]};
    triangle.describe(hit);
    // The normal of the face as it lies now: a blend of its normals at both ends leans away while it turns.
    setVector(hit.geomNormal, cross(triangle.e1, triangle.e2) * (instance.mirrored ? -1.0f : 1.0f));
    // Each end's normal goes through the normal matrix of its own sample before the blend, so the
    // result need not have unit length.
    setVector(hit.smoothNormal, now([&](MeshInfo& at, size_t k) {
                  return instance.normalMatrices[k] * at.getInterpolatedNormal(face, hit.bary);
              }));
}

} // namespace KUtils
