/*
 * Turns a tessellated surface into a hierarchy of primitives that opens step by step: the whole
 * surface splits into clusters of nearby faces, a cluster into faces, and a face becomes triangles
 * in a tree of its own. Expanding a part hands its children or triangles to the raycaster, and
 * collapsing takes them out again before freeing them. Hits carry the primitive's id and the
 * triangle's number, through which normals and shading data are later read from the tessellation.
 */
#include "geometry/subdiv/surface/on_demand.h"

#include "geometry/subdiv/surface/tessellated_surface.h"
#include "sdk/types/value_functions.h"

#include <kelo/sequence.h>

#include <span>

namespace KUtils {

namespace {

// Opening a cluster tessellates all its faces once to find their boxes, while other threads may wait. So
// clusters are small.
constexpr size_t clusterFaces = 32;
constexpr float clusterTriangles = 16384;

struct EstimatedFace : FaceSet::Estimate {
    int face;

    float centre(int axis) const { return box.b.min[axis] + box.b.max[axis]; }
};

class Cluster final : public SurfacePart {
public:
    // The box comes from the estimates, so no face is tessellated before the cluster is split. The
    // shared pointer keeps the face set alive for the parts made from it, which may hold a plain
    // reference to it.
    Cluster(std::shared_ptr<const FaceSet> faces, std::span<const EstimatedFace> given)
        : faces(std::move(faces)) {
        for (const EstimatedFace& member : given) {
            members.push_back(member.face);
            merge(box, member.box);
        }
    }

    Parts split(int thread) const override {
        Parts parts;
        for (int face : members) parts.push_back(faces->getPart(face, thread));
        return parts;
    }
    MovingBox getBox(int) const override { return box; }
    // A cluster counts its share of the memory that all faces hold together.
    int64_t getMemUsage() const override {
        // With 100 faces holding 50000 bytes, a cluster of 20 counts 20 * (500 + 4) bytes besides
        // itself, for an int of 4 bytes.
        return int64_t(sizeof *this) +
               std::ssize(members) * (faces->getMemUsage() / faces->faceCount() + int64_t(sizeof(int)));
    }

private:
    std::shared_ptr<const FaceSet> faces;
    std::vector<int> members;
    MovingBox box;
};

class Whole final : public SurfacePart {
public:
    explicit Whole(TessellatedSurface& surface) : surface(surface) {}

    Parts split(int) const override {
        const std::shared_ptr<const FaceSet> faces = surface.getFaces();
        std::vector<EstimatedFace> all;
        for (int face = 0; face < faces->faceCount(); face++) {
            const FaceSet::Estimate estimate = faces->estimate(face);
            // A face whose box is empty, such as one too far away for a tree, is dropped here and
            // gets no primitive.
            if (!estimate.box.isEmpty()) all.push_back({estimate, face});
        }
        Parts clusters;
        if (!all.empty()) divide(faces, all, clusters);
        return clusters;
    }
    MovingBox getBox(int) const override {
        return widen(surface.segment.getBox(), surface.displacer.getReach());
    }
    int64_t getMemUsage() const override { return sizeof *this; }

private:
    // Halves the group until it is small enough, across the axis along which its faces spread most.
    static void divide(const std::shared_ptr<const FaceSet>& faces, std::span<EstimatedFace> group,
                       Parts& out) {
        StaticBox centres;
        float triangles = 0;
        for (const EstimatedFace& member : group) {
            centres.add(Vector(member.centre(0), member.centre(1), member.centre(2)));
            triangles += member.triangles;
        }
        // A single face ends the recursion however many triangles it has. 40 faces of 10 triangles
        // pass the triangle limit but not the face limit, and become two clusters of 20.
        if (group.size() == 1 || (group.size() <= clusterFaces && triangles <= clusterTriangles)) {
            out.push_back(std::make_unique<Cluster>(faces, group));
            return;
        }
        const int axis = maxComponent(Vector(centres.max) - Vector(centres.min));
        const size_t half = group.size() / 2;
        // Splitting by count rather than by place gives both halves at least one face, even when
        // all centres coincide. The group is reordered in place; a full sort is not needed.
        std::ranges::nth_element(group, group.begin() + half, {},
                                 [axis](const EstimatedFace& f) { return f.centre(axis); });
        divide(faces, group.first(half), out);
        divide(faces, group.subspan(half), out);
    }

    TessellatedSurface& surface;
};

// The box type chooses the triangle: the corners at the start where nothing moves, otherwise the
// corners at both ends with the times at which they hold.
template<class Box> auto toTreeTriangle(const Tessellation& tessellation, int i) {
    const auto copy = [&](int end, float out[9]) {
        const std::array<Vector, 3> corners = tessellation.getCornersAtEnd(i, end);
        for (int k = 0; k < 3; k++) setVector(out + 3 * k, corners[k]);
    };
    if constexpr (std::is_same_v<Box, StaticBox>) {
        raytree::StillTriangle triangle;
        copy(0, triangle.v);
        return triangle;
    } else {
        raytree::MovingTriangle triangle;
        copy(0, triangle.start);
        copy(1, triangle.end);
        triangle.t0 = tessellation.segment.times[0];
        triangle.t1 = tessellation.segment.times[1];
        return triangle;
    }
}

// A step of the progress, which shows its title while this object lives.
class Step {
public:
    Step(ProgressCallback* progress, const char* title) : progress(progress) {
        if (progress) progress->beginStep(title);
    }
    ~Step() {
        if (progress) progress->endStep();
    }

private:
    ProgressCallback* progress;
};

} // namespace

std::unique_ptr<SurfacePart> makeWholePart(TessellatedSurface& surface) {
    return std::make_unique<Whole>(surface);
}

// The tree's callback reads the tessellation, so the member tessellation has to stay declared
// before the tree.
template<class Box>
MicroTriangles<Box>::MicroTriangles(TessellatedSurface& surface, std::unique_ptr<Tessellation> given)
    : PartOfSurface<TreePrimitive<Box>>(surface),
      tessellation(std::move(given)),
      tree(tessellation->triangleCount(), [this](int i) { return toTreeTriangle<Box>(*tessellation, i); }) {
    tree.build(nullptr, nullptr, 1, 0);
}

// An id holds the primitive in the upper 32 bits and the triangle plus 1 in the lower: triangle 4
// of primitive 7 is 7 << 32 | 5, and triangleOfHit gives 4 again. The triangle to skip counts when
// the id names this primitive; otherwise -1 is passed, which is no triangle's number.
template<class Box> int MicroTriangles<Box>::intersect(RayQuery& ray) {
    const int skipped = ray.skipFaceId >> 32 == this->id ? triangleOfHit(ray.skipFaceId) : -1;
    raytree::TriangleHit hit;
    if (!tree.intersectRay(ray, skipped, hit)) return 0;
    ray.hitDistance = hit.distance;
    ray.hitPrimitive = this;
    ray.hitFaceIndex = hit.face;
    ray.hitFaceId = uint64_t(this->id) << 32 | uint32_t(hit.face + 1);
    std::copy_n(hit.bary, 3, ray.hitBary);
    return 1;
}

template<class Box> Vector MicroTriangles<Box>::getGeomNormal(const RayQuery& ray) {
    return tessellation->getGeometricNormal(ray.hitFaceIndex, ray.time);
}

template<class Box>
Vector MicroTriangles<Box>::getGeomNormalPacket(const RayPacket& packet, const PacketHits& hits, int ray) {
    return tessellation->getGeometricNormal(hits.hitFaceIndex[ray], packet.time[ray]);
}

template<class Box>
void MicroTriangles<Box>::setIntersectionData(const RayQuery& ray, IntersectionData& hit) {
    static_cast<TessellatedSurface&>(this->surface).describeHit(*tessellation, ray.hitFaceIndex, ray, hit);
}

template<class Box> uint32_t MicroTriangles<Box>::getTypeCode() {
    return static_cast<TessellatedSurface&>(this->surface).getTriangleType();
}

template<class Box>
OnDemandPart<Box>::OnDemandPart(TessellatedSurface& surface, std::unique_ptr<SurfacePart> part,
                                const MovingBox& box)
    : PartOfSurface<OnDemandPrimitive<Box>>(surface), part(std::move(part)) {
    this->bounds = toBox<Box>(box);
}

template<class Box> int64_t OnDemandPart<Box>::getMemUsage() {
    constexpr int64_t bookkeeping = 400; // bytes in the resource manager and the box tree, which count none
    return int64_t(sizeof *this) + bookkeeping + part->getMemUsage();
}

// Returns 0 for children: they are resources of their own, which count their own size.
template<class Box> int64_t OnDemandPart<Box>::expand(DynamicRaycaster<Box>* collector, int thread) {
    auto& surface = static_cast<TessellatedSurface&>(this->surface);
    // A part that yields a tessellation is a leaf and takes this branch; one that returns none is
    // split below.
    if (std::unique_ptr<Tessellation> tessellation = part->tessellate(thread)) {
        triangles = std::make_unique<MicroTriangles<Box>>(surface, std::move(tessellation));
        triangles->enter(*collector, thread, *this);
        return triangles->getSize();
    }
    const Step step(surface.params.hasTexture() ? surface.getSequence().progress : nullptr,
                    "Presampling displacement...");
    std::vector<std::unique_ptr<OnDemandPart>> made;
    for (std::unique_ptr<SurfacePart>& smaller : part->split(thread)) {
        const MovingBox box = smaller->getBox(thread);
        if (!box.isEmpty()) made.push_back(std::make_unique<OnDemandPart>(surface, std::move(smaller), box));
    }
    // The children are owned before they are inserted, because the collector gets plain pointers.
    // Their ids form one block, the i-th child taking firstID + i.
    children = std::move(made);
    const int firstID = collector->newRayIDs(int(children.size()));
    for (size_t i = 0; i < children.size(); i++)
        collector->insert(thread, children[i].get(), this, firstID + int(i));
    return 0;
}

// Takes everything out of the collector before it is destroyed: the exchanged list lives until the
// loop ends, and gone until the function returns. For triangles the result is their size, as in
// expand; for children it is 0, as there.
template<class Box> int64_t OnDemandPart<Box>::collapse(DynamicRaycaster<Box>* collector, int thread) {
    for (const auto& child : std::exchange(children, {})) collector->remove(thread, child.get());
    const auto gone = std::move(triangles);
    if (!gone) return 0;
    collector->remove(thread, gone.get());
    return gone->getSize();
}

template class MicroTriangles<StaticBox>;
template class MicroTriangles<MovingBox>;
template class OnDemandPart<StaticBox>;
template class OnDemandPart<MovingBox>;

} // namespace KUtils
