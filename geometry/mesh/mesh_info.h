#pragma once

// The triangle mesh that all geometry plug-ins share: read from their parameters, whose lists it views and
// does not copy.

#include "geometry/mesh/polygons.h"
#include "geometry/mesh/rounded_edges.h"

#include <kelo/mesh.h>
#include <kelo/raytree/trees.h>

#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <string>

// The parameters that a mesh is read from. Those that a plug-in does not have are null.
struct MeshInfoParams {
    KUtils::KeloPluginParameter *vertices = nullptr, *faces = nullptr, *normals = nullptr,
                                *faceNormals = nullptr, *mapChannels = nullptr, *mapChannelNames = nullptr,
                                *edgeVisibility = nullptr, *smoothDerivatives = nullptr,
                                *faceMaterialIDs = nullptr, *weldThreshold = nullptr,
                                *smoothUVBorders = nullptr, *smoothUV = nullptr, *velocities = nullptr,
                                *firstPolygonVertices = nullptr;
    const char* meshName = nullptr;
    // when the vertices stand where their parameter says; later, velocities have moved them
    double velocityBaseTime = 0;
};

// Faces with bad corners are reported and turned into points, so that readers of the lists need not check
// them. update and clear run alone; between them every render thread may ask anything.
class DefMeshInfo : public MeshInfo {
public:
    explicit DefMeshInfo(double time) : time(time) {}
    DefMeshInfo(const MeshInfoParams& params, double time) : params(params), time(time) {}
    ~DefMeshInfo() override { clear(); }

    void update(KUtils::ProgressCallback* sink) override { update(sink, time); }
    virtual void update(KUtils::ProgressCallback*, double time); // works once, until clear
    void clear();
    double getTime() override { return time; }

    int getNumVertices() override { return vertices.count(); }
    int getNumFaces() override { return faceCount; }
    int getNumNormals() override { return normals.count(); }
    Vector* getVertices() override { return vertices.data(); }
    Vector* getNormals() override { return normals.data(); }
    int* getFaces() override { return faces.data(); }
    int* getFaceNormals() override { return faceNormals.data(); }
    void makeFlatNormals() override;

    Vector getGeometricNormal(int face) override;
    Vector getCornerNormal(int face, int corner, int smooth) override;
    Vector getInterpolatedNormal(int face, const float w[3]) override;
    Vector getInterpolatedPoint(int face, const float w[3]) override;
    Vector getNormalDerivative(int face, const Vector& direction, const Matrix& nm) override;
    Vector getRoundedEdgeNormal(int face, const float w[3], float radius, int) override;

    int getNumMapChannels() override { return int(channels.size()); }
    MapChannel* getMapChannel(int position) override { return &channels[size_t(position)]; }
    Vector* getMapVertices(int position) override {
        return const_cast<Vector*>(channels[size_t(position)].vertices);
    }
    int* getMapFaces(int position) override { return const_cast<int*>(channels[size_t(position)].faces); }
    int findMapChannel(int channel) override;
    int findMapChannelByName(const char*) override;
    KUtils::Transform getUVWTransform(KUtils::KeloContext&, int channel,
                                      const Matrix& worldToObject) override;
    Vector getUVW(KUtils::KeloContext&, int channel) override;
    double getLastMapVertexWeight(KUtils::KeloContext&, int channel) override;
    bool getSmoothUVBorders() override { return smoothUVBorders; }
    bool getSmoothUV() override { return smoothUV; }

    int getEdgeFlags(int face) override; // the face's edges are the lowest three bits
    int isEdgeShown(int face, int edge) override { return getEdgeFlags(face) & 1 << edge; }
    int getHitMaterialID(KUtils::KeloContext&) override;
    int getNumFaceMtlIDs() override { return materialIDs ? faceCount : 0; }
    int getFaceMtlID(int face) override;

    KUtils::StaticBox getBox() override { return box; }
    KUtils::StaticBox getTransformedBox(const TraceTransform&) override;
    KUtils::MovingBox getMovingBox(MeshInfo* end, const TraceTransform& tm0, const TraceTransform& tm1,
                                   float t0, float t1) override;
    KUtils::StaticBox getDisplacedBox(const Vector& dmin, const Vector& dmax, const TraceTransform&,
                                      const Matrix& nm, int smooth) override;
    KUtils::MovingBox getMovingDisplacedBox(const Vector& dmin, const Vector& dmax, int smooth, float t0,
                                            float t1, const TraceTransform& tm0, const TraceTransform& tm1,
                                            const Matrix& nm0, const Matrix& nm1, MeshInfo* end) override;

    int64_t buildTree(KUtils::ThreadManager*) override;
    int64_t releaseTree() override;
    int intersectTree(KUtils::RayQuery&, int firstFaceId) override;
    // The same for a ray in the world and a mesh that a transform has placed there. whole: the primitive that
    // stands for all its faces.
    int intersectPlaced(KUtils::RayQuery&, const TraceTransform& worldToObject,
                        KUtils::GenericPrimitive& whole, int firstFaceId) const;

    void shadePoint(KUtils::KeloContext&, int face, const float w[3], int fromFrameOrigin, int rayFlags,
                    float time, const TraceTransform&, const Matrix& nm, KUtils::Shadeable*,
                    KUtils::KeloShadeData* next, KUtils::KeloShadeInstance*, const Vector* normal,
                    const KUtils::TracePoint* point) override;
    int invertMapping(const float uvw[3], int channel, KUtils::IntersectionData&, const TraceTransform&,
                      const Matrix& nm, float radius) override;

    int getNumPolygons() override { return getPolygonMesh().getCount(); }
    const MeshPolygon* getPolygons() override { return getPolygonMesh().getPolygons(); }
    int getFacePolygon(int face) override { return getPolygonMesh().getFacePolygon(face); }
    Vector getPolygonCenter(int polygon) override { return getPolygonMesh().getCenter(polygon); }

protected:
    // For derived classes that do not read their mesh from parameters. Their update begins with beginUpdate,
    // which returns false when the mesh has been read already, and ends with setLists. The lists may be views
    // of what the derived class keeps.
    struct Lists {
        KUtils::VectorList vertices, normals;
        KUtils::IntList faces, faceNormals, materialIDs, edgeVisibility;
    };
    bool beginUpdate();
    MapChannel& addMapChannel(int number, const char* name, KUtils::VectorList uvws, KUtils::IntList faces);
    void setLists(const Lists&, KUtils::ProgressCallback*, double time);

    void weldVertices(float threshold);

private:
    void readVertices(double time, double velocityTime);
    void readFaces(KUtils::ProgressCallback*, double time);
    void readNormals(KUtils::ProgressCallback*, double time);
    void readChannels(KUtils::ProgressCallback*, double time);
    void readChannel(KUtils::ProgressCallback*, double time, int position, MapChannel&);
    void settleLists(KUtils::ProgressCallback*, double time);
    void repairNormals();
    bool isFace(int face) const { return face >= 0 && face < faceCount; }
    const Vector& corner(int face, int k) const { return vertices[faces[3 * face + k]]; }
    const std::vector<Vector>& getVertexNormals();
    const PolygonMesh& getPolygonMesh();

    // A value that the first thread to ask for it makes.
    template<class T> class OnDemand {
    public:
        template<class Make> const T& get(const Make& make) {
            if (!ready.load(std::memory_order_acquire)) {
                std::lock_guard lock(mutex);
                if (!ready) {
                    value = std::make_unique<T>(make());
                    ready.store(true, std::memory_order_release);
                }
            }
            return *value;
        }
        void clear() {
            value = nullptr;
            ready = false;
        }

    private:
        std::mutex mutex;
        std::atomic<bool> ready = false;
        std::unique_ptr<T> value;
    };

    MeshInfoParams params;
    double time;
    bool updated = false;

    KUtils::VectorList vertices, normals;
    KUtils::IntList faces, faceNormals;
    int faceCount = 0;
    std::deque<MapChannel> channels;
    std::map<std::string, int, std::less<>> channelNames;
    KUtils::IntList edgeVisibility; // three bits a face, ten faces a word
    KUtils::IntList materialIDs;
    KUtils::IntList firstPolygonVertices;
    bool smoothUVBorders = true, smoothUV = true;
    KUtils::StaticBox box; // of the vertices that faces use

    OnDemand<std::vector<Vector>> vertexNormals;
    OnDemand<RoundedEdges> roundedEdges;
    OnDemand<PolygonMesh> polygonMesh;

    std::mutex treeMutex;
    int treeUsers = 0;
    std::unique_ptr<KUtils::SDTree> tree;
};

// A mesh that moves: two meshes of one plug-in, which owns them, and the way between them.
class DefMovingMeshInfo : public MovingMeshInfo {
public:
    DefMovingMeshInfo(MeshInfo* start, MeshInfo* end);
    ~DefMovingMeshInfo();

    MeshInfo* getStartMesh() override { return start; }
    MeshInfo* getEndMesh() override { return end; }
    MeshInfo* getEffectiveEndMesh() override { return effectiveEnd; }
    int64_t buildTree(KUtils::ThreadManager*) override;
    int64_t releaseTree() override;
    int intersect(KUtils::RayQuery&, int treePrimitiveId, float time) override;

private:
    MeshInfo *start, *end, *effectiveEnd;
    bool rigid = true; // the shape stays the same, so the start mesh's tree serves; valid while users > 0
    std::mutex mutex;
    int users = 0;
    std::unique_ptr<KUtils::MBTree> tree;
};
