#include <kelo/material.h>
#include <kelo/primitive.h>

namespace KUtils {

void GeometryGenerator::setIntersectionDataPacket(RayPacket& packet, PacketHits& hits, const uint8_t* rays,
                                                  int count) {
    if (parent) return owner()->setIntersectionDataPacket(packet, hits, rays, count);
    setEachIntersectionData(packet, hits, rays, count);
}

void GeometryGenerator::setEachIntersectionData(RayPacket& packet, PacketHits& hits, const uint8_t* rays,
                                                int count) {
    for (int i = 0; i < count; i++) {
        const int r = rays[i];
        RayQuery ray = packet.getRay(r);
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
void GeometryGenerator::setIntersectionData(const RayQuery& ray, IntersectionData& data) {
    if (parent) owner()->setIntersectionData(ray, data);
}
Shadeable* GeometryGenerator::getHitShadeable() { return parent ? owner()->getHitShadeable() : nullptr; }
bool blocksAllLight(GenericPrimitive& hit) {
    Shadeable* surface = hit.getHitShadeable();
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

// The normal of a triangle that is given as a corner and the two edges at it. Thin triangles need the double
// precision.
Vector normalOf(const float edges[9]) {
    const float *a = edges + 3, *b = edges + 6;
    return {float(double(a[1]) * b[2] - double(a[2]) * b[1]),
            float(double(a[2]) * b[0] - double(a[0]) * b[2]),
            float(double(a[0]) * b[1] - double(a[1]) * b[0])};
}

void blendEdges(float out[9], const SimpleMovingTriangle& triangle, float time) {
    float f = (time - triangle.t0) / (triangle.t1 - triangle.t0);
    for (int i = 0; i < 9; i++) out[i] = triangle.start[i] + (triangle.end[i] - triangle.start[i]) * f;
}

} // namespace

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
    return normalOf(edges);
}
Vector SimpleStaticTriangle::getGeomNormalPacket(const RayPacket&, const PacketHits&, int) {
    return getGeomNormal({});
}

// Never asked: the ray trees test triangles themselves.
int SimpleStaticTriangle::intersect(RayQuery&) { return 0; }
int SimpleMovingTriangle::intersect(RayQuery&) { return 0; }

bool SimpleMovingTriangle::getEdgesAtTime(float out[9], const SimpleMovingTriangle& triangle, float time) {
    if (!(time >= triangle.t0 && time <= triangle.t1 && triangle.t0 < triangle.t1)) return false;
    blendEdges(out, triangle, time);
    return true;
}

Vector SimpleMovingTriangle::getGeomNormal(const RayQuery& ray) {
    float edges[9];
    blendEdges(edges, *this, ray.time);
    return normalOf(edges);
}
Vector SimpleMovingTriangle::getGeomNormalPacket(const RayPacket& packet, const PacketHits&, int ray) {
    float edges[9];
    blendEdges(edges, *this, packet.time[ray & 0xff]);
    return normalOf(edges);
}

bool describeTriangle(const RayQuery& ray, IntersectionData& hit) {
    float edges[9];
    const uint32_t type = ray.hitPrimitive->getTypeCode();
    if (type == primitiveStaticTriangle)
        SimpleStaticTriangle::getEdges(edges, static_cast<SimpleStaticTriangle&>(*ray.hitPrimitive), 0);
    else if (type == primitiveMovingTriangle)
        blendEdges(edges, static_cast<SimpleMovingTriangle&>(*ray.hitPrimitive), ray.time);
    else
        return false;
    std::copy_n(edges, 3, hit.p0);
    std::copy_n(edges + 3, 3, hit.e1);
    std::copy_n(edges + 6, 3, hit.e2);
    const Vector normal = normalOf(edges);
    std::copy_n(&normal.x, 3, hit.geomNormal);
    return true;
}

} // namespace KUtils
