/*
 * Presents a displaced mesh as a set of faces that are cut up step by step. Each face starts as
 * one whole triangle; a part that is a leaf answers tessellate with its grid, and any other
 * answers split with smaller parts. Parts refer to the set of faces and the set to the surface, so
 * both have to outlive them.
 */
#include "geometry/subdiv/surface/displaced_surface.h"

#include "geometry/subdiv/surface/displaced_grid.h"

namespace KUtils {

namespace {

class DisplacedFaces final : public FaceSet {
public:
    explicit DisplacedFaces(const Surface& surface) : surface(surface) {
        // Faces without area are skipped, so a number in this set is a position in the list. If
        // face 1 of four has no area, the list is 0, 2, 3: number 1 means face 2, and toFace
        // answers -1 for face 1. The search there needs the ascending order that this loop gives.
        for (int face = 0; face < surface.segment.mesh().getNumFaces(); face++)
            if (surface.segment.hasArea(face)) meshFaces.push_back(face);
        if (surface.params.keepContinuity && surface.params.hasTexture()) rims.emplace(surface.segment);
    }

    int faceCount() const override { return int(meshFaces.size()); }
    DisplacedFace getFace(int number) const {
        return {surface, rims ? &*rims : nullptr, number, meshFaces[number]};
    }
    Estimate estimate(int number) const override {
        const DisplacedFace face = getFace(number);
        // A triangle with n segments on each side holds n * n small ones, so 16 segments count as
        // 256 triangles.
        const float segments = face.getMostSegments();
        return {face.getBox({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}), segments * segments};
    }
    std::unique_ptr<SurfacePart> getPart(int number, int thread) const override;
    FacePoint toFace(MeshPoint point) const override {
        const auto found = std::ranges::lower_bound(meshFaces, point.face);
        return {found != meshFaces.end() && *found == point.face ? int(found - meshFaces.begin()) : -1,
                point.weights};
    }
    int64_t getMemUsage() const override {
        return int64_t(meshFaces.size() * sizeof(int)) + (rims ? rims->getMemUsage() : 0);
    }

    const Surface& surface;

private:
    std::vector<int> meshFaces;
    std::optional<RimOwners> rims;
};

class DisplacedTriangle final : public SurfacePart {
public:
    DisplacedTriangle(const DisplacedFaces& faces, int face, const SplitTriangle& triangle)
        : faces(faces), face(face), triangle(triangle) {}

    std::unique_ptr<Tessellation> tessellate(int thread) const override {
        return triangle.isLeaf() ? makeDisplacedGrid(faces.getFace(face), triangle, thread) : nullptr;
    }
    Parts split(int thread) const override {
        Parts parts;
        if (!triangle.isLeaf() && !faces.surface.isAborted())
            collect(faces.getFace(face), thread, triangle, parts);
        return parts;
    }
    MovingBox getBox(int thread) const override {
        if (triangle.isLeaf()) return SurfacePart::getBox(thread);
        const auto& [a, b, c] = triangle.corners;
        return faces.getFace(face).getBox({a.place, b.place, c.place, a.anchor, b.anchor, c.anchor});
    }
    float estimateTriangles() const override { return triangle.mostSegments() * triangle.mostSegments(); }
    int64_t getMemUsage() const override { return sizeof *this; }

private:
    // Splits a triangle a few times at once. Pieces that are still too large then become parts of their own,
    // which are split when a ray reaches them.
    void collect(const DisplacedFace& base, int thread, const SplitTriangle& piece, Parts& out) const {
        constexpr int splitsAtOnce = 3;
        // Three rounds of splitting into four give up to 64 pieces. With leaves of 16 segments, a
        // piece that then wants 40 waits as a part of its own, while one that wants 20 is split on
        // at once, being close to its leaves.
        const bool waits = piece.depth >= triangle.depth + splitsAtOnce &&
                           piece.mostSegments() > 2 * SplitTriangle::leafSegments;
        if (piece.isLeaf() || waits)
            return out.push_back(std::make_unique<DisplacedTriangle>(faces, face, piece));
        for (const SplitTriangle& quarter : base.split(piece, thread)) collect(base, thread, quarter, out);
    }

    const DisplacedFaces& faces;
    const int face;
    const SplitTriangle triangle;
};

std::unique_ptr<SurfacePart> DisplacedFaces::getPart(int number, int thread) const {
    return std::make_unique<DisplacedTriangle>(*this, number, getFace(number).getWhole(thread));
}

} // namespace

std::unique_ptr<FaceSet> DisplacedSurface::makeFaces() { return std::make_unique<DisplacedFaces>(*this); }

} // namespace KUtils
