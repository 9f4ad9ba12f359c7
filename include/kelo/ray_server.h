#pragma once

// The geometry of a frame: takes triangles and primitives, builds the trees, answers rays.

#include "kelo/primitive.h"

#include <functional>

namespace KUtils {

// onHit returns true to go on to the next hit. Hits come in order of distance; after the last one, or when
// there is none, onHit gets null.
struct IntersectCallback {
    virtual bool onHit(RayQuery&, GenericPrimitive* hit, int number) = 0;
};

struct IntersectCallback2 {
    // kind: 0 none, 1 static triangle, 2 moving triangle, 3 static, 4 moving, 5 infinite primitive
    virtual bool onHit(RayQuery*, bool hasHit, int hitNumber, int kind, int64_t index) = 0;
};

// Geometry may be added by several threads at once, queries come from all render threads at once; nothing is
// found before a build. Ids count from 1 and live for the whole render.
class KELO_API RayServerInterface {
public:
    virtual ~RayServerInterface() = default;
    virtual int addStaticTriangle(GeometryGenerator* owner, int id, const float v[9]) = 0;
    virtual int addMovingTriangle(GeometryGenerator* owner, int id, const float v0[9], const float v1[9],
                                  float t0, float t1) = 0;
    // Primitives are borrowed; the call sets owner and id.
    virtual int addInfinitePrimitive(InfinitePrimitive*, GeometryGenerator* owner, int id) = 0;
    virtual int addStaticPrimitive(DynamicPrimitive<StaticBox>*, GeometryGenerator* owner, int id) = 0;
    virtual int addMovingPrimitive(DynamicPrimitive<MovingBox>*, GeometryGenerator* owner, int id) = 0;
    virtual int buildAccelerators(int threadCount, ResourceManager*, ProgressCallback*, ThreadManager*) = 0;
    virtual StaticBox getSceneBox() = 0; // without infinite primitives
    virtual void resetTrees() = 0;       // drops triangles and trees, registered primitives stay
    virtual void freeMem() = 0;          // drops everything
    virtual int intersect(RayQuery&, int thread, IntersectCallback*, double offset) = 0;
    // How many there are. type: 1 static, 2 moving triangles, 3 static, 4 moving, 5 infinite primitives; any
    // other: all of these.
    virtual int64_t getStatistic(int type) = 0;
    virtual uint64_t getRayCount() = 0;
    virtual int newRayID() = 0;
    virtual int newRayIDs(int count) = 0; // the first of count consecutive ones

    // Calls for GPU engines: to which instance the triangles that are added next belong.
    virtual void reservedInstanceHook(int, int, int, int) {}
    virtual void beginStaticInstance(MeshInfoBase*, const TraceTransform*, int firstId) {}
    virtual void endStaticInstance(PluginBase* instance, uint64_t key) {}
    virtual void updateStaticInstance(uint64_t key, MaterialInterface* oldMtl, MaterialInterface* newMtl) {}
    virtual void setInstanceOwner(PluginInterface*) {}
    virtual void beginMovingInstance(MeshInfoBase* start, MeshInfoBase* end, const TraceTransform* tm0,
                                     const TraceTransform* tm1, int firstId) {}
    virtual void endMovingInstance(PluginBase* instance, uint64_t key) {}
    virtual void updateMovingInstance(uint64_t key, MaterialInterface* oldMtl, MaterialInterface* newMtl) {}
};

// An on-demand mesh instance as GPU engines see it; valid until the ray server's freeMem.
struct DynamicGeometryRecord {
    PluginBase* instance;
    MaterialInterface* material;
    int sampleCount;
    const TraceTransform* transforms; // object to world, one a sample
    const TraceTransform* inverseTransforms;
    MeshInfo* const* meshes;
};

class KELO_API RayServerInterface2 : public RayServerInterface {
public:
    // faceOut, which may be null, receives the address of the stored record.
    virtual int addStaticTriangleEx(GeometryGenerator*, int id, const float v[9],
                                    SimpleStaticTriangle** faceOut) {
        return 0;
    }
    virtual int addMovingTriangleEx(GeometryGenerator*, int id, const float v0[9], const float v1[9],
                                    float t0, float t1, SimpleMovingTriangle** faceOut) {
        return 0;
    }
    // Adds triangles in their order, with ids from firstId on. getCorners is called by several threads at
    // once.
    using GetCorners = std::function<void(int i, float v[9])>;
    virtual void addStaticTriangles(GeometryGenerator* owner, int firstId, int count,
                                    const GetCorners& getCorners, ThreadManager*) {
        for (int i = 0; i < count; i++) {
            float v[9];
            getCorners(i, v);
            addStaticTriangle(owner, firstId + i, v);
        }
    }
    // Writes the nearest hit to the ray; false if there is none. The ray's hitResource, unless null, stays
    // loaded until the caller releases it. With queryAnyBlocker any hit that blocks all light will do.
    virtual bool findNearest(RayQuery&, int thread) { return false; }
    // Tells the callback of every hit until it returns false, and returns their number. Never trace inside
    // the callback: keep the hit, return, shade.
    virtual int intersectAll(RayQuery*, int thread, IntersectCallback2*, double epsilon) { return 0; }
    virtual void addDynamicStaticMesh(const DynamicGeometryRecord*) {}
    virtual void addDynamicMovingMesh(const DynamicGeometryRecord*, int sample, const MovingBox*) {}
    virtual int getNumStaticTriangles() { return 0; }
    virtual void getStaticTriangle(int index, float v[9]) {}
    // The dynamic set holds what can be recompiled alone: surfaces of area lights and infinite primitives.
    virtual void freeDynamicSet() {}
    virtual int buildDynamicSet(int threadCount, ResourceManager*, ProgressCallback*, ThreadManager*) {
        return 0;
    }
    virtual void setDynamicSetMode(int on) {}
    virtual void addNodeRecord(PluginBase* instance, MaterialInterface* oldMtl, MaterialInterface* newMtl) {}
    virtual int getNumDynamicTriangles() { return 0; }
    virtual void getDynamicTriangle(int index, float v[9]) {}
};

struct RayServerParams {
    int maxDepth = 40; // at most 100
    float faceLevelCoef = 2;
    float minLeafSize = 0;
    int reserved = 0;
};

class KELO_API BSPRayServer : public RayServerInterface2 {};

class KELO_API DefaultRayServer : public BSPRayServer {
public:
    virtual void setParams(const RayServerParams&) = 0; // before a build; ids start again at 1
};

KELO_API DefaultRayServer* newDefaultRayServer();
KELO_API void deleteDefaultRayServer(DefaultRayServer*);

} // namespace KUtils
