// Shades and describes points of a mesh that no ray has hit.

#include "geometry/mesh/mesh_info.h"
#include "geometry/mesh/mesh_shade_data.h"

#include <kelo/material.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

using namespace KUtils;

namespace {

// Reads the three floats in a row from x on, so it relies on x, y and z lying next to each other
// in a Vector.
void copy(const Vector& from, float to[3]) { std::copy_n(&from.x, 3, to); }

// Needs a valid face, which both callers check first. The first corner takes the whole transform,
// but the edges take only its matrix: they are differences of points, and the offset would falsify
// them.
void setFace(IntersectionData& hit, MeshInfo& mesh, int face, const float w[3], const TraceTransform& tm) {
    const Vector* vertices = mesh.getVertices();
    const int* corner = mesh.getFaces() + 3 * face;
    const Vector p = vertices[corner[0]];
    hit.faceIndex = face;
    std::copy_n(w, 3, hit.bary);
    copy(Vector(tm * p), hit.p0);
    copy(tm.m * (vertices[corner[1]] - p), hit.e1);
    copy(tm.m * (vertices[corner[2]] - p), hit.e2);
}

} // namespace

// Builds the hit that a ray would have left in the context, then runs the shader on it. A face out
// of range leaves the context as it was. A given point or normal is used as it stands, without tm
// or nm.
void DefMeshInfo::shadePoint(KeloContext& ctx, int face, const float w[3], int fromFrameOrigin, int rayFlags,
                             float time, const TraceTransform& tm, const Matrix& nm, Shadeable* shader,
                             KeloShadeData* next, KeloShadeInstance* instance, const Vector* givenNormal,
                             const TracePoint* givenPoint) {
    if (!isFace(face)) return;
    const TracePoint point = givenPoint ? *givenPoint : tm * getInterpolatedPoint(face, w);
    Vector normal = givenNormal ? *givenNormal : nm * getInterpolatedNormal(face, w);
    Vector faceNormal = givenNormal ? *givenNormal : nm * getGeometricNormal(face);
    const bool noNormal = normal.lengthSqr() < 1e-12, noFaceNormal = faceNormal.lengthSqr() < 1e-12;
    // Each normal stands in for the other when that one has no length. If both have none, they
    // stay as they are.
    if (noNormal && !noFaceNormal) normal = faceNormal;
    if (noFaceNormal && !noNormal) faceNormal = normal;

    // Unless the frame's origin is asked for, the ray starts at the point itself and runs against
    // the normal, so its hit distance is 0.
    ContextRay ray{point, -normal};
    const KeloFrameData* frame = ctx.renderer ? ctx.renderer->getFrameData() : nullptr;
    if (fromFrameOrigin && frame) {
        ray.origin = frame->camToWorld.offs;
        ray.dir = normalize0(Vector(point - ray.origin));
    }
    // These two must outlast the clearing of the context, so they are put back before the ray is
    // set.
    KeloRenderer* renderer = ctx.renderer;
    const int threadIndex = ctx.threadIndex;
    ctx.clear();
    ctx.renderer = renderer;
    ctx.threadIndex = threadIndex;
    ctx.setRay(0, 0, ray, rayFlags, time, 0, 1e18, nullptr, Color::white());

    MeshShadeData shadeData(tm.m, *this, next);
    IntersectionData hit;
    setFace(hit, *this, face, w, tm);
    hit.shadeData = &shadeData;
    hit.shadeInstance = instance;
    const double length2 = ray.dir.lengthSqr();
    // Counts in lengths of ray.dir: with a direction of (0, 0, -2) and a point 4 below the origin
    // this is 8 / 4 = 2. A direction without length gives 0 instead of a division by zero.
    hit.hitDistance = length2 > 0 ? dot(Vector(point - ray.origin), ray.dir) / length2 : 0;
    std::copy_n(&point.x, 3, hit.point);
    copy(normal, hit.smoothNormal);
    copy(faceNormal, hit.geomNormal);
    ctx.setRayResult(hitSurface, &hit);
    if (shader) shader->shade(ctx);
    ctx.shadeData = nullptr; // it ends with this function
}

// Finds the place on the mesh that a mapping coordinate belongs to, and describes it like a hit at
// distance 0. Returns 0 when the channel or a fitting face is missing; the head of the hit has
// been cleared by then.
int DefMeshInfo::invertMapping(const float uvw[3], int number, IntersectionData& hit,
                               const TraceTransform& tm, const Matrix& nm, float radius) {
    hit.clearHead();
    const auto channel = std::find_if(channels.begin(), channels.end(),
                                      [number](const auto& one) { return one.channel == number; });
    if (channel == channels.end()) return 0;
    float w[3];
    const int face = channel->findFace(uvw, w, radius);
    if (!isFace(face)) return 0;
    setFace(hit, *this, face, w, tm);
    hit.hitDistance = 0;
    copy(nm * getGeometricNormal(face), hit.geomNormal);
    copy(nm * getInterpolatedNormal(face, w), hit.smoothNormal);
    const TracePoint point = tm * getInterpolatedPoint(face, w);
    std::copy_n(&point.x, 3, hit.point);
    return 1;
}
