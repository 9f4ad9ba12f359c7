// MapChannel, one uvw set of a mesh: the uvw of a hit, how it changes around the hit, and the face at a given
// place of the texture.

#include "sdk/sampling/frames.h"

#include <kelo/mesh.h>
#include <kelo/raytree/uv_tree.h>

#include <atomic>
#include <mutex>

using KUtils::KeloContext, KUtils::Matrix, KUtils::Transform, KUtils::UVTree, KUtils::Vector;

// What is worked out from the channel on demand: a matrix per vertex and a tree over the faces in
// uv space. Both are built under the one mutex and then published through an atomic, so later
// calls read them without locking.
struct MapChannel::Derived {
    // Returns a matrix for each vertex of the channel, or none where it has no faces. The first thread to ask
    // builds them.
    const std::vector<Matrix>& getVertexMatrices(MapChannel& channel, MeshInfo* mesh) {
        // The acquire pairs with the release below: a thread that reads true also sees the
        // finished matrices. The second look, under the lock, catches a build that ended during
        // the wait.
        if (!hasMatrices.load(std::memory_order_acquire)) {
            std::lock_guard lock(mutex);
            if (!hasMatrices) {
                channel.buildVertexMatrices(mesh);
                hasMatrices.store(true, std::memory_order_release);
            }
        }
        return vertexMatrices;
    }

    std::mutex mutex;
    std::vector<Matrix> vertexMatrices;
    std::atomic<bool> hasMatrices = false;
    std::unique_ptr<UVTree> ownTree;
    std::atomic<const UVTree*> tree = nullptr;
};

MapChannel::MapChannel() : derived(std::make_unique<Derived>()) {}
MapChannel::~MapChannel() = default;

namespace {

// How uvw changes over a face in object space; nothing where the face has no area, there or in uvw space.
std::optional<Matrix> faceMatrix(const MapChannel& channel, MeshInfo& mesh, int face) {
    // The mesh and the channel may differ in their number of faces; only a face that both have
    // gives a matrix.
    if (face < 0 || face >= std::min(channel.faceCount, mesh.getNumFaces())) return {};
    // Positions and uvw have index lists of their own, so faces can share a position and still
    // differ in uvw there.
    const int *corner = mesh.getFaces() + 3 * face, *mapped = channel.faces + 3 * face;
    const Vector *p = mesh.getVertices(), *q = channel.vertices;
    return computeFaceMappingMatrix(p[corner[0]], p[corner[1]], p[corner[2]], q[mapped[0]], q[mapped[1]],
                                    q[mapped[2]]);
}

} // namespace

// The matrix of a vertex is the mean over the faces around it, weighted by their area.
void MapChannel::buildVertexMatrices(MeshInfo* mesh) {
    if (!faces || !vertices || !mesh) return;
    std::vector<Matrix>& matrices = derived->vertexMatrices;
    matrices.assign(size_t(vertexCount), Matrix());
    std::vector<float> weights(size_t(vertexCount), 0.0f);
    for (int face = 0; face < faceCount; face++) {
        const auto matrix = faceMatrix(*this, *mesh, face);
        if (!matrix) continue;
        // The weight goes into both the sum and the divisor, so a constant factor in it cancels.
        // Faces of area 1 and 3 count as 1/4 and 3/4; a vertex without a usable face keeps the
        // default matrix.
        const float area = mesh->getGeometricNormal(face).length();
        for (int k = 0; k < 3; k++) {
            const auto vertex = size_t(faces[3 * face + k]);
            matrices[vertex] += *matrix * area;
            weights[vertex] += area;
        }
    }
    for (size_t i = 0; i < matrices.size(); i++)
        if (weights[i] > 0) matrices[i] *= 1 / weights[i];
}

// Copies nine floats to out but returns the stored matrix, which lives until releaseDerivedData.
// The caller has to pass an existing face and a corner from 0 to 2.
const float* MapChannel::getVertexMatrix(int face, int corner, float out[9], MeshInfo* mesh) {
    static constexpr Matrix none;
    const auto& matrices = derived->getVertexMatrices(*this, mesh);
    const Matrix& matrix = matrices.empty() ? none : matrices[size_t(faces[3 * face + corner])];
    std::copy_n(&matrix.f[0].x, 9, out);
    return &matrix.f[0].x;
}

Matrix MapChannel::getMappingMatrix(KeloContext& ctx, MeshInfo* mesh) {
    const bool smooth = ctx.rayFlags & KUtils::rayFrameInterpolated || smoothDerivatives;
    // The flag for a frame per face wins over both the interpolated flag and the channel's own
    // setting.
    if (ctx.rayFlags & KUtils::rayFramePerFace || !smooth)
        return faceMatrix(*this, *mesh, ctx.faceIndex).value_or(Matrix());
    const auto& matrices = derived->getVertexMatrices(*this, mesh);
    if (matrices.empty()) return {};
    // Needs a face index in range, which getUVWTransform has checked before it calls.
    const int* corner = faces + 3 * ctx.faceIndex;
    return matrices[size_t(corner[0])] * ctx.bary[0] + matrices[size_t(corner[1])] * ctx.bary[1] +
           matrices[size_t(corner[2])] * ctx.bary[2];
}

Transform MapChannel::getUVWTransform(KeloContext& ctx, MeshInfo* mesh) {
    if (ctx.faceIndex < 0 || ctx.faceIndex >= faceCount) return Transform::identity();
    return {getMappingMatrix(ctx, mesh), getUVW(ctx)};
}

Vector MapChannel::getUVW(KeloContext& ctx) {
    if (ctx.faceIndex < 0 || ctx.faceIndex >= faceCount) return {};
    const int* corner = faces + 3 * ctx.faceIndex;
    return vertices[corner[0]] * ctx.bary[0] + vertices[corner[1]] * ctx.bary[1] +
           vertices[corner[2]] * ctx.bary[2];
}

// Adds up the weights of the corners that use the last vertex. With ten vertices, corners 7, 9, 4
// and weights 0.2, 0.3, 0.5 the result is 0.3.
double MapChannel::getLastVertexWeight(KeloContext& ctx) {
    if (ctx.faceIndex < 0 || ctx.faceIndex >= faceCount) return 0;
    double weight = 0;
    for (int k = 0; k < 3; k++)
        if (faces[3 * ctx.faceIndex + k] == vertexCount - 1) weight += ctx.bary[k];
    return weight;
}

void MapChannel::releaseDerivedData() {
    faces = nullptr;
    vertices = nullptr;
    faceCount = vertexCount = 0;
    // Replaces the matrices, the tree and the mutex together, so no other thread may be using the
    // channel meanwhile.
    derived = std::make_unique<Derived>();
}

int MapChannel::findFace(const float uv[2], float weights[3], float radius) {
    const UVTree* tree = derived->tree.load(std::memory_order_acquire);
    if (!tree) {
        std::lock_guard lock(derived->mutex);
        if (!derived->ownTree) {
            derived->ownTree = std::make_unique<UVTree>(faceCount, [this](int face, Vector corners[3]) {
                for (int k = 0; k < 3; k++) corners[k] = vertices[faces[3 * face + k]];
            });
            derived->tree.store(derived->ownTree.get(), std::memory_order_release);
        }
        // Whichever thread built the tree, it is there by now, and holding the lock makes its
        // contents visible.
        tree = derived->ownTree.get();
    }
    return tree->find(uv, radius, weights);
}
