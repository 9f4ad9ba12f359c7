#pragma once

// From scene nodes to triangles: a node asks a geometry plug-in for an instance, the instance fills the ray
// server. Compile and clear run alone; render threads only read instances.

#include "kelo/plugin.h"
#include "kelo/ray_server.h"
#include "kelo/shade_data.h"
#include "kelo/volume.h"

namespace KUtils {

// Offered by scene nodes and area lights.
class KELO_API GeomGenInterface : public Interface<0x77790001, "EXT_GEOM_GEN"> {
public:
    virtual void compileGeometry(KeloRenderer*) = 0;
    virtual void clearGeometry(KeloRenderer*) = 0;
    virtual int getRenderID(KeloContext&) = 0; // taken at renderBegin, unique in the render
    virtual int getMaterialValue(KeloContext&) { return 0; }
    virtual int getObjectID(KeloContext&) { return 0; }
    // True: after an edit of the material alone the compiled geometry is still good.
    virtual bool keepsGeometry() { return false; }
};

class KELO_API KeloGeomGen : public KeloPlugin, public GeomGenInterface {
public:
    using KeloPlugin::KeloPlugin;
    PluginInterface* newInterface(InterfaceID) override;
};

// Marks endless geometry, such as a plane: it can be compiled again without the rest of the scene.
class KELO_API InfiniteGeomGenInterface : public Interface<2012061500, "EXT_INFINITE_GEOM_GEN"> {};

class KELO_API PrimaryVisibilityInterface : public Interface<2008100101, "EXT_PRIMARY_VISIBILITY"> {
public:
    virtual int getPrimaryVisibility() = 0; // 0: invisible to camera rays
};

class KELO_API StaticGeomSourceInterface : public Interface<0x77770003, "EXT_STATIC_GEOM_SOURCE"> {
public:
    // Either interface of the material may be null. lights: null every light, without entries none.
    // userAttributes: "key=value;key=value". Everything stays the caller's and outlives the instance.
    virtual KeloStaticGeometry* createInstance(MaterialInterface*, BSDFInterface*, int renderID,
                                               VolumetricInterface*, Table<LightInterface*>* lights,
                                               const TraceTransform& baseTransform, int objectID,
                                               const char* userAttributes, int primaryVisibility) = 0;
    virtual void deleteInstance(KeloStaticGeometry*) = 0;
    virtual void forceStaticInsertion() {} // before compile: real triangles instead of geometry on demand
};

class KELO_API KeloStaticGeomSource : public KeloPlugin, public StaticGeomSourceInterface {
public:
    using KeloPlugin::KeloPlugin;
    PluginInterface* newInterface(InterfaceID) override;
};

// One point of a surface.
class KELO_API GeometrySampleInterface {
public:
    virtual Vector getSampleNormal() = 0;
    virtual Vector getSampleGeomNormal() = 0;
    virtual Vector getSamplePoint() = 0;
    virtual Vector getSampleWeights() = 0; // barycentric
    virtual int getSampleFace() = 0;
    virtual Vector getSampleOrigin() = 0; // the triangle's first corner and the edges from it
    virtual Vector getSampleEdge1() = 0;
    virtual Vector getSampleEdge2() = 0;
    virtual GenericPrimitive* getSamplePrimitive() { return nullptr; }
    virtual uint32_t getSampleExtra() { return 0; }
    virtual void setupContext(KeloContext&) {}
    virtual void freeGeometrySample() = 0;
};

struct GeometrySampleCallback {
    virtual int process(GeometrySampleInterface*) = 0; // 0 stops
};

// One placement of a geometry plug-in for one frame: create, compile, queries, clear, delete.
class KELO_API KeloStaticGeometry : public PluginBase {
public:
    // Object to world at evenly spaced times of the motion interval; the arrays are read during the call
    // only.
    virtual void compile(KeloRenderer*, const TraceTransform* transforms, const double* times, int count) {}
    virtual void clear(KeloRenderer*) {}
    virtual void setInstanceInfo(MaterialInterface*, BSDFInterface*, int renderID, VolumetricInterface*,
                                 Table<LightInterface*>* lights, int objectID) {}
    virtual KeloShadeData* getShadeData(KeloContext&) { return nullptr; }
    virtual KeloShadeInstance* getShadeInstance(KeloContext&) { return nullptr; }

    // Points spread over the surface: init once, per item generate, enumerate and free, reset last.
    virtual int64_t initGeometrySampler(float density) { return 0; } // samples per unit of world area
    virtual void resetSampler() {}
    virtual int getSamplerItemCount() { return 0; }
    virtual void generateSamples(int item, int thread) {}
    virtual void freeItem(int item) {}
    virtual int enumerateSamples(int item, int start, GeometrySampleCallback*) { return 0; }
    virtual GeometrySampleInterface* newGeometrySample() { return nullptr; }
    virtual void sampleGeometry(int face, int thread, const float weights[3], GeometrySampleInterface*) {}
    virtual int canSample() { return 0; }
};

// The same functions for points on a surface, offered by the shade instance of a hit.
class KELO_API GeometrySamplerInterface : public Interface<2012010901, "EXT_GEOMETRY_SAMPLER_INTERFACE"> {
public:
    virtual int64_t initGeometrySampler(float density) = 0;
    virtual void resetSampler() = 0;
    virtual int getSamplerItemCount() = 0;
    virtual void generateSamples(int item, int thread) = 0;
    virtual void freeItem(int item) = 0;
    virtual int enumerateSamples(int item, int start, GeometrySampleCallback*) = 0;
    virtual int canSample() = 0;
    virtual GeometrySampleInterface* newGeometrySample() = 0;
    virtual void sampleGeometry(int face, int thread, const float weights[3], GeometrySampleInterface*) = 0;
};

// The data of particles. A particle has a value in a channel that has items, if 1 <= its index < count.
struct ParticleChannels {
    template<class T> struct Channel {
        const T* items;
        uint32_t reserved;
        int count;
    };
    Channel<Vector> vectors[8]; // 1: velocity
    Channel<float> floats[8];   // channels 0, 1, 2, 4, 5, 6, 7, 8
};

class KELO_API GeomParticleDataInterface : public Interface<2011041901, "EXT_GEOM_PARTICLE_DATA"> {
public:
    virtual void setParticleData(const ParticleChannels*, int index) = 0; // after compile
    virtual const ParticleChannels* getParticleData() = 0;
    virtual int getParticleIndex() = 0;
};

// Builds an instance's triangles when rays need them, inside another primitive instead of the ray server.
// Callers call both the moving and the static form; the one that does not fit the instance's motion does
// nothing.
class KELO_API DynamicGeometryInterface : public Interface<2012020701, "EXT_DYNAMIC_GEOM"> {
public:
    virtual void prepareDynamicShadeData(KeloRenderer*, const TraceTransform*, const double* times,
                                         int count) = 0;
    virtual void releaseShadeData(KeloRenderer*) = 0;
    virtual int buildMovingDynamicMeshes(KeloRenderer*, int thread, DynamicRaycaster<MovingBox>*,
                                         GeometryGenerator* owner, GeometryGenerator* owner2) = 0;
    virtual int buildStaticDynamicMesh(KeloRenderer*, int thread, DynamicRaycaster<StaticBox>*,
                                       GeometryGenerator* owner, GeometryGenerator* owner2) = 0;
    virtual void releaseMovingDynamicMeshes(KeloRenderer*, int thread, DynamicRaycaster<MovingBox>*) = 0;
    virtual void releaseStaticDynamicMesh(KeloRenderer*, int thread, DynamicRaycaster<StaticBox>*) = 0;
};

class KELO_API RTMeshFaceMtlInterface : public Interface<2011051701, "EXT_RTMESH_FACE_MTL"> {
public:
    virtual int getFaceCount() = 0;
    virtual int getFaceMaterialID(int face) = 0;
};

// Finds the place on the surface that a place on a texture belongs to.
class KELO_API InvertMappingInterface : public Interface<0x2007070102, "EXT_INVERT_MAPPING"> {
public:
    virtual int invertMapping(const float uvw[3], int channel, IntersectionData& out, float radius) = 0;
};

} // namespace KUtils

class KELO_API QueryShadeDataInterface : public Interface<0xBAD7832AA902, "EXT_QUERY_SHADA_DATA"> {
public:
    virtual void prepareShadeData(KUtils::KeloRenderer*, const KUtils::TraceTransform*, const double* times,
                                  int count) = 0;
    virtual KUtils::KeloShadeData* getShadeData(double time) = 0;
};
