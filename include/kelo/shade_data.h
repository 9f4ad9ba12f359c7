#pragma once

// The two objects that answer for a hit by interface id: shade data tell about surface and object, the shade
// instance about places and frames. Either may be missing. Lookups take no lock and allocate nothing.

#include "kelo/box.h"
#include "kelo/light.h"

namespace KUtils {

class KELO_API KeloShadeData : public PluginBase {};
class KELO_API KeloShadeInstance : public PluginBase {};

// --- shade data

class KELO_API DefaultKeloShadeData : public Interface<0xFFFF0002> {
public:
    virtual int getRenderID() = 0;
    virtual int getMaterialValue(KeloContext&) { return 0; }
    virtual int getPrimaryVisibility() { return 1; } // 0: camera rays pass
    virtual int getObjectID(KeloContext&) { return 0; }
    virtual int getObjectKey(KeloContext&) { return getRenderID(); } // as light linking knows the object
    virtual const char* findUserAttribute(const char* name) { return nullptr; }
};

// Channel -1 is the default one.
class KELO_API MappedSurface : public Interface<0x77780010, "EXT_MAPPED_SURFACE"> {
public:
    // Turns a displacement in the world into one of uvw. Its offset is the uvw of the hit.
    virtual Transform getUVWTransform(KeloContext&, int channel) = 0;
    virtual Vector getUVW(KeloContext& ctx, int channel) { return getUVWTransform(ctx, channel).offs; }
    virtual double getLastVertexWeight(KeloContext&, int channel) {
        return 0;
    } // share of the hit that has no mapping
};

class KELO_API MappedSurface2 : public Interface<2011081600, "EXT_MAPPED_SURFACE_2"> {
public:
    virtual int getMapChannelByName(const char* name) = 0; // -1: unknown
};

class KELO_API ShadeData : public Interface<0> {
public:
    virtual Vector getUVWCoords(KeloContext&, int channel) = 0;
    virtual void reserved6() {}
    virtual Matrix getUVWMatrix(KeloContext&, int channel) = 0; // uvw to world
};

class KELO_API SurfaceInfoInterface : public Interface<0x77790010, "EXT_SURFACE_INFO"> {
public:
    virtual int getMaterialID(KeloContext&) = 0; // of the hit face
    virtual int getFaceValue(KeloContext&) { return 0; }
    virtual int getEdgeMask(KeloContext&) { return 7; } // bit i: the edge from corner i is visible
    virtual StaticBox getBounds(KeloContext&) {         // in object space
        StaticBox unit;
        unit.add(Vector(0, 0, 0));
        unit.add(Vector(1, 1, 1));
        return unit;
    }
    virtual int getSubTriangle(int face, const float bary[3], const GenericPrimitive* hit, float time,
                               float baryOut[3], Vector corners[3]) {
        return 0;
    }
};

class KELO_API KeloSurfaceUserAttributes : public Interface<2012111401> {
public:
    virtual const char* getUserAttribute(KeloContext&, const char* name) = 0;
    virtual int getUserAttributeSetID(KeloContext&) = 0;
};

class KELO_API ChamferedEdgesInterface : public Interface<2007041203, "EXT_CHAMFERED_EDGES"> {
public:
    virtual Vector getChamferedNormal(KeloContext&, float radius) = 0;
};

class KELO_API NormalDerivativesInterface : public Interface<2010071201, "EXT_NORMAL_DERIVATIVES"> {
public:
    virtual void getNormalDerivatives(KeloContext&, Vector& dN1, Vector& dN2) = 0;
};

// --- shade instance

// firstSample 1: placed by the first transform sample, 0: by the base transform
class KELO_API DefaultKeloShadeInstance : public Interface<0xFFFF0001> {
public:
    virtual Vector getWorldPosition(KeloContext&, int firstSample) = 0;
    virtual Vector getWorldNormal(KeloContext&, int firstSample) = 0;
    virtual Vector getSmoothNormal(KeloContext&, int firstSample) = 0;
    virtual Vector getGeometricNormal(KeloContext&, int firstSample) = 0;
};

// Converts between the world and object space at the ray's time.
class KELO_API ObjectShadeInstance : public Interface<2006012001> {
public:
    virtual Vector getObjectPoint(KeloContext&) = 0;
    virtual Vector worldToObjectVector(KeloContext&, const Vector&) = 0;
    virtual Vector worldToObjectPoint(KeloContext&, const TracePoint&) = 0;
    virtual Vector objectToWorldVector(KeloContext&, const Vector&) = 0;
    virtual Vector objectToWorldPoint(KeloContext&, const Vector&) = 0;
    virtual Vector getVelocity(KeloContext&) = 0; // over the motion interval
    virtual Vector getWorldPoint(KeloContext&) = 0;
};

class KELO_API ReferencedSurface : public Interface<2007052300, "EXT_REFERENCED_SURFACE"> {
public:
    virtual Vector getReferencePoint(KeloContext&) = 0;
};

class KELO_API ReferencedSurface2 : public Interface<2012011800, "EXT_REFERENCED_SURFACE2"> {
public:
    virtual Vector getReferenceNormal(KeloContext&) = 0;
};

class KELO_API KeloPerParticleDataInterface : public Interface<2008062401, "EXT_KELO_PER_PARTICLE_DATA"> {
public:
    virtual Vector getParticleVelocity(KeloContext&) = 0;
    virtual Vector getParticleVector(KeloContext&, int channel) = 0;
    virtual float getParticleFloat(KeloContext&, int channel) = 0;
};

class KELO_API OriginalPointInterface : public Interface<2011092901, "EXT_ORIGINAL_POINT_INTERFACE"> {
public:
    // The point before displacement or smoothing.
    virtual Vector getOriginalPoint(const TracePoint& world, KeloContext&) = 0;
    virtual int getSourceFaceIndex(KeloContext&) { return 0; }
};

class KELO_API MeshGeometryInfoInterface : public Interface<2012052901, "EXT_MESH_GEOMETRY_INFO_INTERFACE"> {
public:
    virtual int getPolygonCount(double time) { return 0; }
    virtual int getPolygonVertexCount(double time, int polygon) { return 0; }
    virtual int getPolygonVertex(double time, int polygon, int k) { return 0; }
    virtual Vector getPolygonCenter(double time, int polygon) { return {}; }
    virtual int getFacePolygon(double time, int face) { return 0; }
    virtual Vector getVertexPosition(double time, int vertex) { return {}; }
    virtual int getVertexCount(double time) { return 0; }
    virtual int getFaceCount(double time) { return 0; }
    virtual int getFaceVertex(double time, int face, int corner) { return 0; }
};

} // namespace KUtils

// Interfaces for hair, fur and painted meshes of other hosts; no library here answers them.

class KELO_API HairDataInterface : public Interface<2010021101> {
public:
    virtual KUtils::Color getHairColor(KUtils::KeloContext&) = 0;
    virtual KUtils::Color getHairIncandescence(KUtils::KeloContext&) = 0;
    virtual KUtils::Color getHairTransparency(KUtils::KeloContext&) = 0;
};

class KELO_API FurDataInterface : public Interface<2010031003> {
public:
    virtual float getStrandDistance(KUtils::KeloContext&) = 0; // 0 root to 1 tip
};

class KELO_API StrandRandomInterface : public Interface<2013020600> {
public:
    virtual float getStrandRandom(KUtils::KeloContext&) = 0;
};

class KELO_API StrandIndexInterface : public Interface<2011161147> {
public:
    virtual void getStrandIndex(KUtils::KeloContext&, int& index) = 0;
};

class KELO_API ColorSetInterface : public Interface<2010041701> {
public:
    virtual KUtils::AColor getColorSetColor(KUtils::KeloContext&, const char* set, float& missingWeight) = 0;
};

// What particle plug-ins tell of their particles. Entry 0 of every list is unused.
struct ParticleAttributes {
    KUtils::ColorList color, emission, userColor[5];
    KUtils::FloatList age, opacity, userScalar[5], reserved[2];
};

class KELO_API ParticleDataInterface : public Interface<2011100301> {
public:
    virtual int getParticleCount(double time) = 0; // particles + 1
    virtual void getPositions(KUtils::VectorList& out, double time) = 0;
    virtual void getRadii(KUtils::FloatList& out, double time) = 0;
    virtual void getAttributes(ParticleAttributes& out, double time) = 0;
};

class KELO_API RestPositionInterface : public Interface<2013022201> {
public:
    virtual void getRestPositions(KUtils::KeloContext&, const KUtils::Vector*& points, int& count) = 0;
};
