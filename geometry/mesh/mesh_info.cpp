/*
 * Answers questions about a triangle mesh: normals, points, map channels, edges and materials.
 * Most answers come straight from the lists by face number, and a number out of range gets a
 * default instead of a read. Vertex normals, rounded edges and polygons are made from the lists at
 * the first request and kept until clear. Normals are returned in varying lengths, so callers that
 * need unit ones must normalize them.
 */
#include "geometry/mesh/mesh_info.h"

#include "geometry/mesh/twins.h"

#include <kelo/context.h>

using namespace KUtils;

// What was made on demand goes with the lists it was made from. Resetting updated lets the next
// update read the mesh again. No other thread may use the mesh meanwhile.
void DefMeshInfo::clear() {
    vertices.freeMem();
    normals.freeMem();
    faces.freeMem();
    faceNormals.freeMem();
    faceCount = 0;
    materialIDs.freeMem();
    edgeVisibility.freeMem();
    firstPolygonVertices.freeMem();
    channels.clear();
    channelNames.clear();
    vertexNormals.clear();
    roundedEdges.clear();
    polygonMesh.clear();
    tree = nullptr;
    treeUsers = 0;
    updated = false;
}

void DefMeshInfo::makeFlatNormals() {
    // A mesh that has both lists keeps them; with only one of them, both are replaced.
    if (normals && faceNormals) return;
    Vector* normal = normals.alloc(faceCount);
    int* corner = faceNormals.alloc(3 * faceCount);
    for (int face = 0; face < faceCount; face++) {
        normal[face] = getGeometricNormal(face);
        // All corners of a face share its normal: face 2 writes 2 to entries 6, 7 and 8.
        std::fill_n(corner + 3 * face, 3, face);
    }
}

Vector DefMeshInfo::getGeometricNormal(int face) {
    if (!isFace(face)) return {};
    const Vector& p = corner(face, 0);
    // Its length is twice the area: (0, 0, 0), (2, 0, 0), (0, 3, 0) give (0, 0, 6). A face that is
    // a point or a line gives zero.
    return cross(corner(face, 1) - p, corner(face, 2) - p);
}

Vector DefMeshInfo::getCornerNormal(int face, int k, int smooth) {
    if (!isFace(face)) return {};
    // Smooth normals take precedence over the mesh's own.
    if (smooth) return getVertexNormals()[size_t(faces[3 * face + k])];
    return faceNormals ? normals[faceNormals[3 * face + k]] : getGeometricNormal(face);
}

Vector DefMeshInfo::getInterpolatedNormal(int face, const float w[3]) {
    if (!isFace(face) || !faceNormals) return getGeometricNormal(face);
    const int* corner = faceNormals.data() + 3 * face;
    return normals[corner[0]] * w[0] + normals[corner[1]] * w[1] + normals[corner[2]] * w[2];
}

Vector DefMeshInfo::getInterpolatedPoint(int face, const float w[3]) {
    if (!isFace(face)) return {};
    return corner(face, 0) * w[0] + corner(face, 1) * w[1] + corner(face, 2) * w[2];
}

// How the unit normal in the world changes along a direction that lies in the face.
Vector DefMeshInfo::getNormalDerivative(int face, const Vector& direction, const Matrix& nm) {
    if (!isFace(face)) return {};
    const Vector e1 = corner(face, 1) - corner(face, 0), e2 = corner(face, 2) - corner(face, 0);
    // Writes the direction as share.x e1 + share.y e2; the cross product is there to make the
    // matrix invertible. Half of e1 gives share.x = 0.5 and so half the change from n[0] to n[1].
    // The direction is in object space, though the normals are taken to the world.
    const Vector share = inverse0({e1, e2, cross(e1, e2)}) * direction;
    Vector n[3];
    for (int k = 0; k < 3; k++) n[k] = normalize0(nm * getCornerNormal(face, k, 0));
    return (n[1] - n[0]) * share.x + (n[2] - n[0]) * share.y;
}

Vector DefMeshInfo::getRoundedEdgeNormal(int face, const float w[3], float radius, int) {
    if (!isFace(face)) return {};
    // The radius is not part of what is kept, so it may differ from call to call.
    return roundedEdges.get([this] { return RoundedEdges(*this); }).getNormal(*this, face, w, radius);
}

// A vertex normal is the mean of the faces' normals, weighted by their angles at the vertex. Vertices at one
// place have one normal.
const std::vector<Vector>& DefMeshInfo::getVertexNormals() {
    return vertexNormals.get([this] {
        const std::vector<int> twins = findTwins(*this);
        std::vector<Vector> sums(twins.size()), normals;
        for (int face = 0; face < faceCount; face++) {
            const Vector normal = normalize0(getGeometricNormal(face));
            for (int k = 0; k < 3; k++) {
                const Vector& p = corner(face, k);
                const float cosine =
                    dot(normalize0(corner(face, (k + 1) % 3) - p), normalize0(corner(face, (k + 2) % 3) - p));
                // Rounding can push the cosine past 1, where acos gives NaN, which would spoil the
                // whole sum.
                if (cosine > -1 && cosine < 1)
                    sums[size_t(twins[size_t(faces[3 * face + k])])] += normal * std::acos(cosine);
            }
        }
        // Sums were gathered only at the vertex that stands for its twins; this hands them back to
        // all. With twins 0, 1, 0 vertex 2 gets the normal of vertex 0.
        for (int twin : twins) normals.push_back(normalize0(sums[size_t(twin)]));
        return normals;
    });
}

const PolygonMesh& DefMeshInfo::getPolygonMesh() {
    return polygonMesh.get([this] { return PolygonMesh(*this, firstPolygonVertices); });
}

// Turns a channel's number into its position in the list, and -1 into the first channel. With
// channels 1 and 3, number 3 is at 1 and number 2 gives -1.
int DefMeshInfo::findMapChannel(int number) {
    if (number == -1) return channels.empty() ? -1 : 0;
    const auto found = std::ranges::find(channels, number, &::MapChannel::channel);
    return found == channels.end() ? -1 : int(found - channels.begin());
}

int DefMeshInfo::findMapChannelByName(const char* name) {
    if (!name) return -1;
    const auto found = channelNames.find(name);
    return found == channelNames.end() ? -1 : found->second;
}

Transform DefMeshInfo::getUVWTransform(KeloContext& ctx, int channel, const Matrix& worldToObject) {
    const int position = findMapChannel(channel);
    if (position < 0) return Transform::identity();
    Transform uvw = channels[size_t(position)].getUVWTransform(ctx, this);
    // The channel's transform starts from object space, so worldToObject is applied first. It has
    // no translation, hence the offset stays as it is.
    return {uvw.m * worldToObject, uvw.offs};
}

Vector DefMeshInfo::getUVW(KeloContext& ctx, int channel) {
    const int position = findMapChannel(channel);
    return position < 0 ? Vector() : channels[size_t(position)].getUVW(ctx);
}

double DefMeshInfo::getLastMapVertexWeight(KeloContext& ctx, int channel) {
    const int position = findMapChannel(channel);
    return position < 0 ? 1 : channels[size_t(position)].getLastVertexWeight(ctx);
}

int DefMeshInfo::getEdgeFlags(int face) {
    // Edges without data count as shown. The test for negative faces is needed because -5 / 10 is
    // 0, a valid word.
    if (face < 0 || face / 10 >= edgeVisibility.count()) return 7;
    // Face 23 is in word 2, from bit 9 on. The bits of later faces stay above the lowest three, so
    // callers must mask them.
    return int(unsigned(edgeVisibility[face / 10]) >> 3 * (face % 10));
}

int DefMeshInfo::getHitMaterialID(KeloContext& ctx) { return getFaceMtlID(ctx.faceIndex); }
int DefMeshInfo::getFaceMtlID(int face) {
    // Faces beyond the list have material 0.
    return face >= 0 && face < materialIDs.count() ? materialIDs[face] : 0;
}
