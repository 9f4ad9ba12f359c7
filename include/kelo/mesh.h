#pragma once

// The mesh of a geometry plug-in at one time, in object space.

#include "kelo/geometry.h"

// One uvw set of a mesh. The mesh fills the fields; every index in faces is below vertexCount.
class KELO_API MapChannel {
public:
    MapChannel();
    ~MapChannel();

    int channel = 0;
    KUtils::CharString name;
    int faceCount = 0;
    const int* faces = nullptr; // three map vertices a face
    KUtils::IntList faceList;
    int vertexCount = 0;
    const KUtils::Vector* vertices = nullptr;
    KUtils::VectorList vertexList;
    int smoothDerivatives = 0;

    virtual void buildVertexMatrices(MeshInfo*);
    virtual const float* getVertexMatrix(int face, int corner, float out[9], MeshInfo*);
    virtual KUtils::Matrix getMappingMatrix(KUtils::KeloContext&, MeshInfo*);
    virtual KUtils::Transform getUVWTransform(KUtils::KeloContext&, MeshInfo*); // object space to uvw
    virtual KUtils::Vector getUVW(KUtils::KeloContext&);
    virtual double getLastVertexWeight(KUtils::KeloContext&);
    virtual void releaseDerivedData();
    virtual int findFace(const float uv[2], float weights[3], float radius); // -1: none

private:
    struct Derived; // matrices and a search tree, made when they are first asked for
    std::unique_ptr<Derived> derived;
};

class KELO_API MeshInfoBase {
public:
    virtual ~MeshInfoBase() = default;
    virtual int getNumVertices() = 0;
    virtual int getNumFaces() = 0;
    virtual int getNumNormals() = 0;
    virtual KUtils::Vector* getVertices() = 0;
    virtual KUtils::Vector* getNormals() = 0;
    virtual int* getFaces() = 0;       // three vertices a face
    virtual int* getFaceNormals() = 0; // three normals a face; null without normals
    virtual int getNumMapChannels() = 0;
    virtual MapChannel* getMapChannel(int position) = 0;
    virtual void makeFlatNormals() {}
};

struct MeshPolygon {
    int vertexCount;
    int* vertices;
    int firstFace;
};

// Parameters: w has the weights of a face's corners, tm places the object in the world, nm turns its normals
// into the world.
class KELO_API MeshInfo : public MeshInfoBase {
public:
    using Vector = KUtils::Vector;
    using Matrix = KUtils::Matrix;
    using TraceTransform = KUtils::TraceTransform;

    virtual void update(KUtils::ProgressCallback*) = 0; // reads the parameters
    virtual KUtils::StaticBox getTransformedBox(const TraceTransform&) = 0;
    virtual KUtils::StaticBox getBox() = 0;
    virtual int findMapChannel(int channel) = 0; // position or -1
    virtual int getEdgeFlags(int face) = 0;
    virtual int isEdgeShown(int face, int edge) = 0;
    virtual KUtils::MovingBox getMovingDisplacedBox(const Vector& dmin, const Vector& dmax, int smooth,
                                                    float t0, float t1, const TraceTransform& tm0,
                                                    const TraceTransform& tm1, const Matrix& nm0,
                                                    const Matrix& nm1, MeshInfo* end) = 0;
    virtual KUtils::StaticBox getDisplacedBox(const Vector& dmin, const Vector& dmax, const TraceTransform&,
                                              const Matrix& nm, int smooth) = 0;
    virtual KUtils::MovingBox getMovingBox(MeshInfo* end, const TraceTransform& tm0,
                                           const TraceTransform& tm1, float t0, float t1) = 0;
    virtual Vector getGeometricNormal(int face) = 0;
    virtual Vector getCornerNormal(int face, int corner, int smooth) = 0;
    virtual Vector getInterpolatedNormal(int face, const float w[3]) = 0;
    virtual Vector getInterpolatedPoint(int face, const float w[3]) = 0;
    virtual KUtils::Transform getUVWTransform(KUtils::KeloContext&, int channel,
                                              const Matrix& worldToObject) = 0;
    virtual Vector getUVW(KUtils::KeloContext&, int channel) = 0;
    virtual double getLastMapVertexWeight(KUtils::KeloContext&, int channel) = 0;
    virtual int getHitMaterialID(KUtils::KeloContext&) = 0;
    virtual int reserved(KUtils::KeloContext*) { return 0; }
    // The mesh has a ray tree while somebody uses it: buildTree adds a user and returns the bytes taken,
    // releaseTree takes one away and returns the bytes freed.
    virtual int64_t buildTree(KUtils::ThreadManager*) = 0;
    virtual int64_t releaseTree() = 0;
    virtual int intersectTree(KUtils::RayQuery&, int firstFaceId) = 0; // object-space ray
    virtual double getTime() = 0;
    virtual Vector getRoundedEdgeNormal(int face, const float w[3], float radius, int) = 0;
    virtual void shadePoint(KUtils::KeloContext&, int face, const float w[3], int fromFrameOrigin,
                            int rayFlags, float time, const TraceTransform&, const Matrix& nm,
                            KUtils::Shadeable*, KUtils::KeloShadeData* next, KUtils::KeloShadeInstance*,
                            const Vector* normal, const KUtils::TracePoint* point) = 0;
    virtual int invertMapping(const float uvw[3], int channel, KUtils::IntersectionData&,
                              const TraceTransform&, const Matrix& nm, float radius) = 0;
    virtual Vector* getMapVertices(int position) = 0;
    virtual int* getMapFaces(int position) = 0;
    virtual bool getSmoothUVBorders() = 0;
    virtual bool getSmoothUV() = 0;
    virtual Vector getNormalDerivative(int face, const Vector& direction, const Matrix& nm) { return {}; }
    virtual int findMapChannelByName(const char*) = 0;
    virtual int getMeshFaceIndex(int face, int offset) { return face + offset; }
    virtual int getNumFaceMtlIDs() = 0;
    virtual int getFaceMtlID(int face) = 0;
    virtual int getNumPolygons() = 0;
    virtual const MeshPolygon* getPolygons() = 0;
    virtual int getFacePolygon(int face) = 0;
    virtual Vector getPolygonCenter(int polygon) = 0;
};

// A mesh that moves between two times.
class KELO_API MovingMeshInfo {
public:
    virtual MeshInfo* getStartMesh() = 0;
    virtual MeshInfo* getEndMesh() = 0;
    virtual MeshInfo* getEffectiveEndMesh() = 0; // the start mesh when the end mesh has other counts
    virtual int64_t buildTree(KUtils::ThreadManager*) = 0;
    virtual int64_t releaseTree() = 0;
    virtual int intersect(KUtils::RayQuery&, int treePrimitiveId, float time) = 0; // time within the segment
};

class KELO_API MeshInfoInterface : public Interface<0xBAD7832AA901, "EXT_MESH_INFO"> {
public:
    virtual MeshInfo* getMeshInfo(double time) = 0; // stays valid until releaseMeshInfo
    virtual void releaseMeshInfo(MeshInfo*) = 0;
    virtual bool isMoving(double time) { return false; } // the mesh carries velocities
};

namespace KUtils {

class KELO_API GeomMeshInterface : public Interface<2012051201> {
public:
    virtual int isDynamicGeometry() = 0;     // primitives on demand instead of stored triangles
    virtual int isEnvironmentGeometry() = 0; // faces go to the environment's ray server too
    virtual MovingMeshInfo* getMovingMeshInfo(double t0, double t1) = 0;
    virtual void releaseMovingMeshInfo(MovingMeshInfo*) = 0;
    virtual int hasVelocities() = 0;
};

} // namespace KUtils
