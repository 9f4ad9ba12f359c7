/*
 * Gives a rectangle light a body that rays can meet. compile() registers two triangles with the
 * ray server for a light at rest, or two for each step between motion keys, and describes the same
 * area to GPU engines as a placed unit square. Both forms must keep one order of corners, or they
 * would cut the rectangle differently. setHit() makes up a hit without tracing a ray, and
 * getUVWTransform() turns a hit point back into texture coordinates. These three read the shapes
 * by reference, so the keys must be filled before they run.
 */
#include "plugins/scene/light_rectangle/rectangle_surface.h"

#include <kelo/mesh.h>

namespace KUtils {

namespace {

// The rectangle's mesh for GPU engines: a unit square, which placeSquare puts where the light is.
class SquareMesh : public MeshInfoBase {
public:
    // The mapping shares the mesh's own arrays, so the texture coordinates of a vertex are its x
    // and y. A copy of this object would still point into the original.
    SquareMesh() {
        mapping.faceCount = 2;
        mapping.faces = faces;
        mapping.vertexCount = 4;
        mapping.vertices = vertices;
    }
    int getNumVertices() override { return 4; }
    int getNumFaces() override { return 2; }
    int getNumNormals() override { return 1; }
    Vector* getVertices() override { return vertices; }
    Vector* getNormals() override { return &normal; }
    int* getFaces() override { return faces; }
    int* getFaceNormals() override { return faceNormals; }
    int getNumMapChannels() override { return 1; }
    ::MapChannel* getMapChannel(int) override { return &mapping; }

private:
    Vector vertices[4] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, normal{0, 0, 1};
    int faces[6] = {0, 1, 2, 0, 2, 3}, faceNormals[6] = {};
    ::MapChannel mapping;
} square;

// The square's negative z axis is where the light shines, even if its placement is mirrored.
TraceTransform placeSquare(const Rectangle& shape) {
    const Vector u = shape.u * 2, v = shape.v * 2;
    // Vertex (0, 0) lands on corner 0 and vertex (1, 1) on corner 2, as u and v here span whole
    // edges, not half ones.
    return {{u, v, -shape.normal * cross(u, v).length()}, shape.corner(0)};
}

void getCorners(const Rectangle& shape, int half, float out[9]) {
    // Half 0 takes corners 0, 1, 2 and half 1 takes 0, 2, 3: the same cut as in the faces of
    // SquareMesh.
    const int corners[] = {0, half + 1, half + 2};
    for (int k = 0; k < 3; k++) {
        const Vector p(shape.corner(corners[k]));
        std::copy_n(&p.x, 3, out + 3 * k);
    }
}

} // namespace

PluginInterface* RectangleSurface::newInterface(InterfaceID id) {
    // MappedSurface is the second base class, so the cast has to shift the pointer before it
    // leaves as a PluginInterface.
    return id == MappedSurface::ID ? static_cast<MappedSurface*>(this) : AreaLightSurface::newInterface(id);
}

void RectangleSurface::compile(KeloRenderer* renderer) {
    RayServerInterface2& server = *renderer->getSequenceData()->rayServer;
    const auto key = uint64_t(light.renderID);
    const int segments = int(shapes.size()) - 1;
    // One ID for each triangle: three keys make two segments and four IDs, of which segment 1
    // takes the last two. A single key makes no segment but still needs two IDs.
    firstFaceID = server.newRayIDs(2 * std::max(1, segments));
    server.setDynamicSetMode(1);
    float start[9], end[9];
    if (!segments) {
        const TraceTransform place = placeSquare(shapes[0]);
        server.beginStaticInstance(&square, &place, firstFaceID);
        for (int half = 0; half < 2; half++) {
            getCorners(shapes[0], half, start);
            server.addStaticTriangle(this, firstFaceID + half, start);
        }
        server.endStaticInstance(this, key);
    }
    for (int i = 0; i < segments; i++) {
        const Rectangle &from = shapes[size_t(i)], &to = shapes[size_t(i) + 1];
        const TraceTransform places[] = {placeSquare(from), placeSquare(to)};
        server.beginMovingInstance(&square, &square, places, places + 1, firstFaceID + 2 * i);
        for (int half = 0; half < 2; half++) {
            getCorners(from, half, start);
            getCorners(to, half, end);
            server.addMovingTriangle(this, firstFaceID + 2 * i + half, start, end, float(i) / float(segments),
                                     float(i + 1) / float(segments));
        }
        server.endMovingInstance(this, key);
    }
    server.setDynamicSetMode(0);
}

void RectangleSurface::setHit(KeloContext& ctx, float s, float t) {
    const Rectangle shape = shapes.at(0);
    const TracePoint point = shape.at(s, t);
    IntersectionData hit;
    hit.shadeable = this;
    hit.shadeData = this;
    // The ray set below starts one unit normal in front of the point, hence a distance of 1.
    hit.hitDistance = 1;
    for (int i = 0; i < 3; i++) {
        hit.point[i] = point[i];
        hit.geomNormal[i] = hit.smoothNormal[i] = shape.normal[i];
    }
    hit.bary[0] = 1 - s - t;
    hit.bary[1] = s;
    hit.bary[2] = t;
    ctx.clear();
    ctx.setRay(0, 0, {point + shape.normal, -shape.normal}, 0, 0, 0, unlimited, nullptr, Color::white());
    ctx.setRayResult(hitSurface, &hit);
}

// u runs backwards, so that somebody who looks at the light sees its texture the right way round.
Transform RectangleSurface::getUVWTransform(KeloContext& ctx, int) {
    const Rectangle shape = shapes.at(ctx.time);
    const auto [s, t] = shape.locate(ctx.hitPoint);
    const Matrix toSquare = inverse0(Matrix(shape.u * 2, shape.v * 2, -shape.normal));
    return {toSquare, {1 - s, t, 0}};
}

} // namespace KUtils
