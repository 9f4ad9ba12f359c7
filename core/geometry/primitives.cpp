// What geometry generators and plain triangles answer about a hit: whose it is, and how its surface lies.

#include <kelo/material.h>
#include <kelo/primitive.h>

namespace KUtils {

// A generator with a parent hands the whole packet to its owner; without one the rays are answered
// one by one.
void GeometryGenerator::setIntersectionDataPacket(RayPacket& packet, PacketHits& hits, const uint8_t* rays,
                                                  int count) {
    if (parent) return owner()->setIntersectionDataPacket(packet, hits, rays, count);
    setEachIntersectionData(packet, hits, rays, count);
}

// Serves a packet through the method for single rays. The array rays lists count positions in the
// packet, and each of them must have a hit, since its primitive is dereferenced.
void GeometryGenerator::setEachIntersectionData(RayPacket& packet, PacketHits& hits, const uint8_t* rays,
                                                int count) {
    for (int i = 0; i < count; i++) {
        const int r = rays[i];
        RayQuery ray = packet.getRay(r);
        // Overwrites just the RayHit part of the query; the rest stays as getRay gave it.
        static_cast<RayHit&>(ray) = hits.getHit(r);
        const IntersectionData hit = getIntersectionData(ray, *ray.hitPrimitive);

        hits.shadeable[r] = hit.shadeable;
        hits.shadeInstance[r] = hit.shadeInstance;
        hits.shadeData[r] = hit.shadeData;
        hits.volume[r] = hit.volume;
        hits.surfaceProperties[r] = hit.surfaceProperties;
        hits.faceIndex[r] = hit.faceIndex;
        hits.voxelIndex[r] = hit.voxelIndex;
        for (int k = 0; k < 3; k++) {
            // The packet keeps one component of many rays together, so k comes before r.
            hits.point[k][r] = hit.point[k];
            hits.smoothNormal[k][r] = hit.smoothNormal[k];
            hits.geomNormal[k][r] = hit.geomNormal[k];
            hits.bary[k][r] = hit.bary[k];
            hits.p0[k][r] = hit.p0[k];
            hits.e1[k][r] = hit.e1[k];
            hits.e2[k][r] = hit.e2[k];
        }
    }
}
// Without a parent, data is left untouched.
void GeometryGenerator::setIntersectionData(const RayQuery& ray, IntersectionData& data) {
    if (parent) owner()->setIntersectionData(ray, data);
}
Shadeable* GeometryGenerator::getHitShadeable() { return parent ? owner()->getHitShadeable() : nullptr; }
bool blocksAllLight(GenericPrimitive& hit) {
    Shadeable* surface = hit.getHitShadeable();
    // A hit without a shadeable counts as letting light through.
    return surface && surface->blocksAllLight();
}

KeloShadeInstance* GeometryGenerator::getHitShadeInstance() {
    return parent ? owner()->getHitShadeInstance() : nullptr;
}
KeloShadeData* GeometryGenerator::getHitShadeData() { return parent ? owner()->getHitShadeData() : nullptr; }
KeloVolume* GeometryGenerator::getHitVolume() { return parent ? owner()->getHitVolume() : nullptr; }
KeloSurfaceProperties* GeometryGenerator::getHitSurfaceProperties() {
    return parent ? owner()->getHitSurfaceProperties() : nullptr;
}

namespace {

// The normal of a triangle with the edges a and b. Thin triangles need the double precision.
Vector normalOf(const Vector& a, const Vector& b) {
    // The product of two floats is exact in double, so the difference of nearly equal products
    // survives. The length of the result is twice the triangle's area.
    return {float(double(a.y) * b.z - double(a.z) * b.y), float(double(a.z) * b.x - double(a.x) * b.z),
            float(double(a.x) * b.y - double(a.y) * b.x)};
}

// Fills out with a corner and the two edges from it. A linear blend of edges equals the edges of
// the blended corners. With t0 = 0, t1 = 2 and time 0.5, f is 0.25, a quarter of the way from
// start to end. t0 and t1 must differ.
void blendEdges(float out[9], const SimpleMovingTriangle& triangle, float time) {
    float f = (time - triangle.t0) / (triangle.t1 - triangle.t0);
    for (int i = 0; i < 9; i++) out[i] = triangle.start[i] + (triangle.end[i] - triangle.start[i]) * f;
}

} // namespace

// Uses the same layout as moving triangles: p0, then the edges to p1 and p2. The time is ignored,
// so the answer is true whatever it is.
bool SimpleStaticTriangle::getEdges(float out[9], const SimpleStaticTriangle& triangle, float) {
    for (int i = 0; i < 3; i++) {
        out[i] = triangle.p0[i];
        out[3 + i] = triangle.p1[i] - triangle.p0[i];
        out[6 + i] = triangle.p2[i] - triangle.p0[i];
    }
    return true;
}

Vector SimpleStaticTriangle::getGeomNormal(const RayQuery&) {
    float edges[9];
    getEdges(edges, *this, 0);
    return normalOf(Vector(edges + 3), Vector(edges + 6));
}
Vector SimpleStaticTriangle::getGeomNormalPacket(const RayPacket&, const PacketHits&, int) {
    // An empty query will do, as the normal of a triangle at rest does not depend on the ray.
    return getGeomNormal({});
}

// Never asked: the ray trees test triangles themselves.
int SimpleStaticTriangle::intersect(RayQuery&) { return 0; }
int SimpleMovingTriangle::intersect(RayQuery&) { return 0; }

bool SimpleMovingTriangle::getEdgesAtTime(float out[9], const SimpleMovingTriangle& triangle, float time) {
    // The negation also refuses a time that is not a number. An interval without length is refused
    // before blendEdges would divide by zero.
    if (!(time >= triangle.t0 && time <= triangle.t1 && triangle.t0 < triangle.t1)) return false;
    blendEdges(out, triangle, time);
    return true;
}

Vector SimpleMovingTriangle::getGeomNormal(const RayQuery& ray) {
    float edges[9];
    blendEdges(edges, *this, ray.time);
    return normalOf(Vector(edges + 3), Vector(edges + 6));
}
Vector SimpleMovingTriangle::getGeomNormalPacket(const RayPacket& packet, const PacketHits&, int ray) {
    float edges[9];
    // Only the low eight bits select the entry: 259 reads entry 3.
    blendEdges(edges, *this, packet.time[ray & 0xff]);
    return normalOf(Vector(edges + 3), Vector(edges + 6));
}

// Fills in the corner, the edges and the normal; the other fields of hit are left as they are. For
// other kinds of primitive it returns false before it has written anything.
bool describeTriangle(const RayQuery& ray, IntersectionData& hit) {
    Vector corner, a, b;
    const uint32_t type = ray.hitPrimitive->getTypeCode();
    if (type == primitiveStaticTriangle) {
        const auto& triangle = static_cast<SimpleStaticTriangle&>(*ray.hitPrimitive);
        corner = Vector(triangle.p0);
        a = Vector(triangle.p1) - corner;
        b = Vector(triangle.p2) - corner;
    } else if (type == primitiveMovingTriangle) {
        float edges[9];
        blendEdges(edges, static_cast<SimpleMovingTriangle&>(*ray.hitPrimitive), ray.time);
        corner = Vector(edges);
        a = Vector(edges + 3);
        b = Vector(edges + 6);
    } else {
        return false;
    }
    const Vector normal = normalOf(a, b);
    std::copy_n(&corner.x, 3, hit.p0);
    std::copy_n(&a.x, 3, hit.e1);
    std::copy_n(&b.x, 3, hit.e2);
    std::copy_n(&normal.x, 3, hit.geomNormal);
    return true;
}

} // namespace KUtils
