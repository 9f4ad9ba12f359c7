#pragma once

// The sphere as rays meet it: triangles between circles of latitude and of longitude.

#include "plugins/common/lights/area_light.h"

#include <kelo/mesh.h>

namespace KUtils {

struct Ball {
    TracePoint centre;
    float radius = 0;
};
inline Ball mix(const Ball& a, const Ball& b, float t) {
    return {mix(a.centre, b.centre, t), mix(a.radius, b.radius, t)};
}

// The sphere's mesh for GPU engines, which read only one normal a triangle from it. Its corners are
// placeholders: the real ones are in the ray tree.
class SphereMesh : public MeshInfoBase {
public:
    void reset(int faceCount);
    void addFace(const Vector& normal);

    int getNumVertices() override { return int(vertices.size()); }
    int getNumFaces() override { return int(normals.size()); }
    int getNumNormals() override { return int(normals.size()); }
    Vector* getVertices() override { return vertices.data(); }
    Vector* getNormals() override { return normals.data(); }
    int* getFaces() override { return faces.data(); }
    int* getFaceNormals() override { return faceNormals.data(); }
    int getNumMapChannels() override { return 0; }
    ::MapChannel* getMapChannel(int) override { return nullptr; }

private:
    std::vector<Vector> vertices, normals;
    std::vector<int> faces, faceNormals;
};

class SphereSurface : public AreaLightSurface {
public:
    using AreaLightSurface::AreaLightSurface;

    void compile(KeloRenderer*, const MotionKeys<Ball>&, int segments);
    void clear() { mesh = {}; }

private:
    SphereMesh mesh;
};

} // namespace KUtils
