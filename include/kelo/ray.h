#pragma once

// Rays on their way through the ray trees, one by one or in packets, and what a hit tells about its surface.

#include "kelo/box.h"
#include "kelo/resource.h"

namespace KUtils {

// The hit of a ray, which can be copied, kept and restored as one block.
struct RayHit {
    double hitDistance = 1e18;                // in units of the ray direction
    GenericPrimitive* hitPrimitive = nullptr; // null: there is no hit, and what follows says nothing
    uint64_t hitFaceId = 0;                   // the next ray's skipFaceId
    float hitBary[3] = {};                    // weights of the primitive's corners 0, 1, 2
    int hitFaceIndex = 0;                     // face inside the mesh or voxel of a tree primitive
    float hitExtra[6]; // free for the primitive between its intersect and its hit-data operations

    void clear(double distance = 1e18) {
        hitDistance = distance;
        hitPrimitive = nullptr;
    }
};

enum RayQueryFlags : int {
    queryFrontFacesOnly = 1, // only faces whose front the ray meets
    querySideMask = 3,
    queryAnyBlocker = 4, // the query may end at any hit that blocks all light, even if it is not the nearest
};

// A ray's way through the ray trees. A hit lies strictly between segStart and segEnd; the code that accepts
// it lowers segEnd to its distance. A query restores everything but the hit.
struct RayQuery : RayHit {
    double origin[3] = {};
    float direction[3] = {}; // any length
    double segStart = 0, segEnd = 1e18;
    float time = 0; // fraction of the motion interval, in [0, 1)
    double minDistance = 0, maxDistance = 1e18;
    uint64_t skipFaceId = 0;        // the face that the ray leaves; 0: none
    KeloContext* context = nullptr; // for primitives that need the ray's differentials
    int threadIndex = 0;
    Resource* hitResource = nullptr; // stays loaded for the last hit
    int flags = 0;                   // RayQueryFlags

    int getSideMode() const { return flags & querySideMask; }

    void set(const double from[3], const float along[3], double minDist, double maxDist, float when) {
        for (int i = 0; i < 3; i++) {
            origin[i] = from[i];
            direction[i] = along[i];
        }
        segStart = minDistance = minDist;
        segEnd = maxDistance = maxDist;
        time = when;
        clear();
    }
};
using PrimitiveRay = RayQuery;

constexpr int packetSize = 64;

struct PacketHits {
    uint8_t hitFlag[packetSize]; // 1: the ray has a hit
    double hitDistance[packetSize];
    GenericPrimitive* hitPrimitive[packetSize];
    uint64_t hitFaceId[packetSize];
    float hitBary[3][packetSize];
    float hitExtra[6][packetSize];
    int hitFaceIndex[packetSize];
    Resource* hitResource[packetSize]; // stays loaded until a nearer hit replaces the ray's hit
    uint8_t noHit;                     // 1 until a ray of the packet hits

    // the fields of IntersectionData, ray by ray
    Shadeable* shadeable[packetSize];
    KeloShadeInstance* shadeInstance[packetSize];
    KeloShadeData* shadeData[packetSize];
    KeloVolume* volume[packetSize];
    KeloSurfaceProperties* surfaceProperties[packetSize];
    double point[3][packetSize];
    float smoothNormal[3][packetSize], geomNormal[3][packetSize];
    int faceIndex[packetSize];
    float bary[3][packetSize];
    float p0[3][packetSize], e1[3][packetSize], e2[3][packetSize];
    int voxelIndex[packetSize];

    void setHit(int ray, const RayHit& hit) {
        hitFlag[ray] = 1;
        hitDistance[ray] = hit.hitDistance;
        hitPrimitive[ray] = hit.hitPrimitive;
        hitFaceId[ray] = hit.hitFaceId;
        hitFaceIndex[ray] = hit.hitFaceIndex;
        for (int i = 0; i < 3; i++) hitBary[i][ray] = hit.hitBary[i];
        for (int i = 0; i < 6; i++) hitExtra[i][ray] = hit.hitExtra[i];
        noHit = 0;
    }
    RayHit getHit(int ray) const {
        RayHit hit;
        hit.hitDistance = hitDistance[ray];
        hit.hitPrimitive = hitPrimitive[ray];
        hit.hitFaceId = hitFaceId[ray];
        hit.hitFaceIndex = hitFaceIndex[ray];
        for (int i = 0; i < 3; i++) hit.hitBary[i] = hitBary[i][ray];
        for (int i = 0; i < 6; i++) hit.hitExtra[i] = hitExtra[i][ray];
        return hit;
    }
};

// Up to packetSize rays that are traced together. Packet queries test both sides and take a list of ray
// indices. A primitive may change origin, direction, distances and time of the listed rays inside a call, and
// restores them.
struct alignas(64) RayPacket {
    uint32_t count;
    uint32_t ownOrigins; // 0: the rays of a group of four share the first one's origin
    float origin[3][packetSize], direction[3][packetSize];
    float dPdx[3][packetSize], dPdy[3][packetSize], dDdx[3][packetSize], dDdy[3][packetSize];
    double minDistance[packetSize], maxDistance[packetSize];
    float time[packetSize];
    uint64_t skipFaceId[packetSize];
    uint32_t rayFlags[packetSize];
    uint16_t depth[packetSize];
    double invDirection[3][packetSize];
    uint8_t dirSign[3][packetSize];
    int threadIndex;
    KeloRenderer* renderer;
    PacketHits hits;
    uint8_t behind[packetSize]; // 1: the ray has met the back of the surface

    // Ray i alone, without a hit.
    RayQuery getRay(int i) const {
        RayQuery ray;
        const double from[3] = {origin[0][i], origin[1][i], origin[2][i]};
        const float along[3] = {direction[0][i], direction[1][i], direction[2][i]};
        ray.set(from, along, minDistance[i], maxDistance[i], time[i]);
        ray.skipFaceId = skipFaceId[i];
        ray.threadIndex = threadIndex;
        return ray;
    }
};

struct IntersectionData {
    GenericPrimitive* primitive = nullptr; // null for a point that no ray found
    Shadeable* shadeable = nullptr;
    KeloShadeInstance* shadeInstance = nullptr;
    KeloShadeData* shadeData = nullptr;
    KeloVolume* volume = nullptr; // inside the object
    KeloSurfaceProperties* surfaceProperties = nullptr;
    uint64_t hitFaceId = 0;

    double hitDistance = 1e18;
    double point[3] = {};
    float smoothNormal[3] = {}, geomNormal[3] = {}; // of any length
    int faceIndex = 0;                              // as the host numbers its faces
    float bary[3] = {};
    float p0[3] = {}, e1[3] = {}, e2[3] = {}; // the face in the world: a corner and the edges from it
    int voxelIndex = 0;
    KeloContext* context = nullptr;   // set by the caller of an inverse mapping, may be null
    Resource* heldResource = nullptr; // stays loaded until the hit is shaded

    // Clears what tells of the surface, when an inverse mapping has found no point.
    void clearHead() {
        primitive = nullptr;
        shadeable = nullptr;
        shadeInstance = nullptr;
        shadeData = nullptr;
        volume = nullptr;
        surfaceProperties = nullptr;
        hitFaceId = 0;
    }
};

} // namespace KUtils
