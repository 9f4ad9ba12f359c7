/*
 * Turns the faces of a surface into triangles and answers for them. Faces come from a shared
 * FaceSet, are split into parts until a part can be tessellated, and then either go into the ray
 * server as real triangles or hang below one root primitive that makes them on demand. Hits of
 * both kinds lead back to their Tessellation, from which normals, mappings and mesh points are
 * derived. Lookups without a ray search the stored triangles, so they need an earlier insert with
 * an index; sampling makes triangles of its own between beginSampling and endSampling.
 */
#include "geometry/subdiv/surface/tessellated_surface.h"

#include "geometry/mesh/primitive_sampler.h"
#include "geometry/subdiv/surface/on_demand.h"
#include "sdk/sampling/frames.h"
#include "sdk/sampling/sampler_tables.h"

#include <kelo/sequence.h>

namespace KUtils {

namespace {

using Tessellations = std::vector<std::unique_ptr<Tessellation>>;

// Goes depth first: a part that yields no tessellation is replaced by its smaller parts, in their
// order. A part that yields neither adds nothing.
void tessellateAll(const SurfacePart& part, int thread, Tessellations& out) {
    if (auto own = part.tessellate(thread)) return out.push_back(std::move(own));
    for (const auto& smaller : part.split(thread)) tessellateAll(*smaller, thread, out);
}

// Splits the faces into the parts that will be tessellated, one generation of parts after the other, so that
// all threads have work on one large face too. The order of the parts is the same on any number of threads.
// Returns nothing when there are too many triangles to keep.
std::optional<SurfacePart::Parts> findLeaves(const FaceSet& faces, KeloSequenceData& sequence) {
    constexpr double mostTriangles = 5e7; // some ten gigabytes
    SurfacePart::Parts parts(size_t(faces.faceCount())), leaves;
    // Item i writes slot i and no other, so the threads need no lock and the order does not depend
    // on which of them finishes first.
    runOnRenderThreads(sequence, faces.faceCount(), false,
                       [&](int i, int thread) { parts[i] = faces.getPart(i, thread); });
    while (!parts.empty()) {
        // Counted anew for each generation, finished leaves included, and before the split, so
        // that an oversized surface is given up without first building its next generation. The
        // sum is a double, as it may exceed the range of an int.
        double triangles = 0;
        for (const SurfacePart::Parts* some : {&parts, &leaves})
            for (const auto& part : *some) triangles += part->estimateTriangles();
        if (triangles > mostTriangles) return {};

        SurfacePart::Parts generation = std::exchange(parts, {});
        std::vector<SurfacePart::Parts> smaller(generation.size());
        runOnRenderThreads(sequence, int(generation.size()), false,
                           [&](int i, int thread) { smaller[i] = generation[i]->split(thread); });
        // A part that splits no further is a leaf; the children of the others form the next
        // generation. Leaves are thus ordered by depth, not by face: if face 0 splits once into a
        // and b and face 1 does not, the result is 1, 0a, 0b.
        for (size_t i = 0; i < generation.size(); i++) {
            if (smaller[i].empty()) leaves.push_back(std::move(generation[i]));
            std::ranges::move(smaller[i], std::back_inserter(parts));
        }
    }
    return leaves;
}

// The narrower side of the ray's pixel at the hit.
float getFootprint(const RayQuery& ray) {
    const KeloContext* ctx = ray.context;
    if (!ctx) return 0;
    // The hit distance counts in lengths of the direction vector: distance 3 along a direction of
    // length 2 is 6 units. Without a context there are no ray differentials, and the footprint is
    // 0.
    const float distance = float(ray.hitDistance) * Vector(ray.direction).length();
    return std::min(length(ctx->dOdx + ctx->dDdx * distance), length(ctx->dOdy + ctx->dDdy * distance));
}

// Tells real triangles of the ray server from the primitives made on demand. The two keep their
// tessellation and triangle number in different places.
bool isStored(const GenericPrimitive& hit) {
    const uint32_t type = const_cast<GenericPrimitive&>(hit).getTypeCode();
    return type == primitiveStaticTriangle || type == primitiveMovingTriangle;
}

} // namespace

// The owner of a tessellation's triangles in the ray server.
class TessellatedSurface::StoredTriangles final : public PartOfSurface<GeometryGenerator> {
public:
    StoredTriangles(TessellatedSurface& surface, std::unique_ptr<Tessellation> given)
        : PartOfSurface(surface), tessellation(std::move(given)) {}

    // Reserves a run of consecutive IDs, so that a triangle's number can be had from its ID alone:
    // with firstID 500, the hit with ID 503 is triangle 3.
    void addTo(RayServerInterface2& server, bool indexed) {
        const MeshSegment& segment = surface.segment;
        firstID = server.newRayIDs(tessellation->triangleCount());
        // Sized once, before the loop, because the server is given the addresses of the elements;
        // a later resize could move them.
        if (indexed) records.resize(tessellation->triangles.size());
        const auto cornersAt = [this](int i, int end) {
            return std::bit_cast<std::array<float, 9>>(tessellation->getCornersAtEnd(i, end));
        };
        for (int i = 0; i < tessellation->triangleCount(); i++) {
            if (segment.moves())
                server.addMovingTriangle(this, firstID + i, cornersAt(i, 0).data(), cornersAt(i, 1).data(),
                                         segment.times[0], segment.times[1]);
            else
                server.addStaticTriangleEx(this, firstID + i, cornersAt(i, 0).data(),
                                           indexed ? &records[i] : nullptr);
        }
    }

    // Reverses the numbering of addTo, and so is valid only for triangles added there.
    int getFaceIndex(const GenericPrimitive* hit) override { return int(hit->id) - firstID; }
    void setIntersectionData(const RayQuery& ray, IntersectionData& hit) override {
        static_cast<TessellatedSurface&>(surface).describeHit(*tessellation, getFaceIndex(ray.hitPrimitive),
                                                              ray, hit);
    }

    const std::unique_ptr<const Tessellation> tessellation;
    int firstID = 0;
    std::vector<SimpleStaticTriangle*> records;
};

TessellatedSurface::TessellatedSurface(const SurfaceSource& source) : Surface(source) {}
TessellatedSurface::~TessellatedSurface() = default;

// Only a weak reference is kept here, so the faces live as long as some caller holds them and are
// made again on the next call after that. The lock keeps two threads from making them twice.
std::shared_ptr<const FaceSet> TessellatedSurface::getFaces() {
    std::lock_guard lock(facesMutex);
    std::shared_ptr<const FaceSet> held = faces.lock();
    if (!held) faces = held = makeFaces();
    return held;
}

template<class Box> DynamicPrimitive<Box>& TessellatedSurface::getRoot() {
    auto& root = std::get<std::unique_ptr<OnDemandPart<Box>>>(roots);
    if (root) return *root;
    std::unique_ptr<SurfacePart> whole = makeWholePart(*this);
    // The box is taken in a statement of its own because the next one moves the part away, and the
    // order in which arguments are evaluated is not fixed.
    const MovingBox box = whole->getBox(0);
    root = std::make_unique<OnDemandPart<Box>>(*this, std::move(whole), box);
    return *root;
}
template DynamicPrimitive<StaticBox>& TessellatedSurface::getRoot();
template DynamicPrimitive<MovingBox>& TessellatedSurface::getRoot();

// When store declines, control falls through to the on-demand root. Moving segments are never
// indexed, since addTo obtains records for static triangles only.
void TessellatedSurface::insert(Insertion insertion) {
    if (insertion != Insertion::onDemand && store(insertion == Insertion::indexed && !segment.moves()))
        return;
    if (segment.moves())
        addPrimitive(*getSequence().rayServer, getRoot<MovingBox>());
    else
        addPrimitive(*getSequence().rayServer, getRoot<StaticBox>());
}

// Returns false, with nothing added to the ray server, if the triangles would be too many.
bool TessellatedSurface::store(bool withIndex) {
    KeloSequenceData& sequence = getSequence();
    const std::shared_ptr<const FaceSet> all = getFaces();
    const std::optional<SurfacePart::Parts> leaves = findLeaves(*all, sequence);
    if (!leaves) {
        if (sequence.progress)
            sequence.progress->WarningMsg(
                "%s has too many triangles for static geometry; they are made on demand.", name);
        return false;
    }
    Tessellations made(leaves->size());
    runOnRenderThreads(sequence, int(made.size()), false,
                       [&](int i, int thread) { made[i] = (*leaves)[i]->tessellate(thread); });
    // Drops parts that gave no tessellation or an empty one, so the code below may dereference
    // each remaining entry.
    std::erase_if(made,
                  [](const auto& tessellation) { return !tessellation || tessellation->triangles.empty(); });
    // getFaceSearch does a binary search by face and needs this order. The sort is stable, so
    // parts of one face keep their sequence: 1, 0a, 0b becomes 0a, 0b, 1.
    std::ranges::stable_sort(made, {}, &Tessellation::face);

    // Holds the faces for good, since describePoint later translates mesh points through them.
    storedFaces = all;
    indexed = withIndex;
    for (auto& tessellation : made) {
        stored.push_back(std::make_unique<StoredTriangles>(*this, std::move(tessellation)));
        stored.back()->addTo(*sequence.rayServer, indexed);
    }
    return true;
}

// Common end of ray hits and of points no ray has met. The place on the tessellation is first
// carried over to the mesh for the base description, then the normals of the displaced triangle
// are set.
void TessellatedSurface::describe(const Tessellation& tessellation, TrianglePoint at, const Viewer& viewer,
                                  IntersectionData& hit) {
    describeBase(tessellation.toMesh(tessellation.getPlace(at)), viewer.time, hit);
    const Vector flat = tessellation.getGeometricNormal(at.triangle, viewer.time);
    const Vector smooth = tessellation.getShadingNormal(at, viewer);
    setVector(hit.geomNormal, flat);
    // A smooth normal whose length is zero, denormal, infinite or NaN has no usable direction; the
    // flat one stands in.
    setVector(hit.smoothNormal, std::isnormal(smooth.length()) ? smooth : flat);
}

void TessellatedSurface::describeHit(const Tessellation& tessellation, int triangle, const RayQuery& ray,
                                     IntersectionData& hit) {
    // The footprint is worked out only for displacement by vectors; otherwise the viewer gets 0.
    const float footprint = params.displacesByVectors() ? getFootprint(ray) : 0;
    describe(tessellation, {triangle, Vector(ray.hitBary)}, {ray.threadIndex, ray.time, footprint}, hit);
}

// There is no ray to supply time, position or distance, so the start of the segment is used
// throughout: its time for the normals and end 0 for the corners.
void TessellatedSurface::describeUnmet(const Tessellation& tessellation, TrianglePoint at, int thread,
                                       IntersectionData& out) {
    describe(tessellation, at, {thread, segment.times[0]}, out);
    const Vector point = interpolate(tessellation.getCornersAtEnd(at.triangle, 0), at.weights);
    std::copy_n(&point.x, 3, out.point);
    out.hitDistance = 0;
}

// The casts are unchecked. They hold because insert picks the box type of the root by the same
// segment.moves() test, and because stored triangles have a StoredTriangles as owner.
const Tessellation& TessellatedSurface::getTessellation(const GenericPrimitive& hit) const {
    if (isStored(hit)) return *static_cast<const StoredTriangles*>(hit.owner())->tessellation;
    if (segment.moves()) return *static_cast<const MicroTriangles<MovingBox>&>(hit).tessellation;
    return *static_cast<const MicroTriangles<StaticBox>&>(hit).tessellation;
}

// An empty result makes RemappedShadeData fall back to the mesh's mapping. The context holds face
// and weights on the mesh, as describeBase wrote them, so they are converted back to a place on
// the tessellation.
std::optional<Transform> TessellatedSurface::findMapping(KeloContext& ctx, int channel) {
    const int position = segment.mesh().findMapChannel(channel);
    if (!ctx.hitPrimitive || position < 0) return {};
    const Tessellation& tessellation = getTessellation(*ctx.hitPrimitive);
    return tessellation.findMapping(tessellation.toPlace({ctx.faceIndex, Vector(ctx.bary)}), position);
}

// Textures ask for points beside the hit too: they are located in the plane of the hit triangle.
MeshPoint TessellatedSurface::findBasePoint(const TracePoint& world, KeloContext& ctx) {
    GenericPrimitive* hit = ctx.hitPrimitive;
    if (!hit) return Surface::findBasePoint(world, ctx);
    const Tessellation& tessellation = getTessellation(*hit);
    // Stored triangles get their number from the primitive's ID, on-demand ones from the hit ID,
    // as one such primitive covers several triangles.
    const int triangle = isStored(*hit) ? hit->owner()->getFaceIndex(hit) : triangleOfHit(ctx.hitID);
    const auto [a, b, c] = tessellation.getCorners(triangle, float(ctx.time));
    // Scaling both edges and the offset alike leaves u and v unchanged: with a first edge of
    // length 0.001 all three grow by 1000, and that edge gets length 1.
    const float scale = 1 / length(b - a); // decomposeInBasis takes very small triangles for flat
    const auto [u, v] = decomposeInBasis((b - a) * scale, (c - a) * scale, Vector(world - a) * scale);
    return tessellation.toMesh(tessellation.getPlace({triangle, placeAt(u, v)}));
}

bool TessellatedSurface::getHitTriangle(MeshPoint point, const GenericPrimitive& hit, float time,
                                        float weights[3], Vector corners[3]) {
    const Tessellation& tessellation = getTessellation(hit);
    // The mesh point may lie on none of this tessellation's triangles; the caller is then told
    // that there is no hit triangle, and the outputs stay as they were.
    const std::optional<TrianglePoint> at = tessellation.locate(tessellation.toPlace(point));
    if (!at) return false;
    setVector(weights, at->weights);
    std::ranges::copy(tessellation.getCorners(at->triangle, time), corners);
    return true;
}

// Must come before spreadSamples, which dereferences the faces held here.
int TessellatedSurface::beginSampling() {
    sampledFaces = getFaces();
    return sampledFaces->faceCount();
}

// Makes triangles of its own, as those that rays meet may be unloaded at any time.
std::vector<IntersectionData> TessellatedSurface::spreadSamples(int item, float density, int thread) {
    Tessellations tessellations;
    tessellateAll(*sampledFaces->getPart(item, thread), thread, tessellations);
    DynamicPrimitiveSampler sampler(0);
    std::vector<std::pair<const Tessellation*, int>> triangles;
    // Sampler and list are filled in step, so the index that sampleFace returns is also the index
    // into the list. Areas are those at the segment's start, where the samples are placed.
    for (const auto& tessellation : tessellations)
        for (int i = 0; i < tessellation->triangleCount(); i++) {
            const auto [a, b, c] = tessellation->getCornersAtEnd(i, 0);
            sampler.addFace(nullptr, areaOf(a, b, c));
            triangles.emplace_back(tessellation.get(), i);
        }

    // A face whose expected number of samples is below 1 gets one sample with that probability.
    const double expected = sampler.getTotalArea() * density;
    const auto number = [item](size_t i, uint32_t component) {
        return getSamplerValue(uint32_t(item), uint32_t(i), 0, component);
    };
    // A face of area 0 gets no samples, so sampleFace is not called on an empty sampler.
    std::vector<IntersectionData> samples(expected >= 1 ? size_t(std::min(expected, 1e9))
                                                        : expected > number(0, 0));
    for (size_t i = 0; i < samples.size(); i++) {
        // Below 1, the number that decided whether there is a sample also chooses its place, so it
        // is stretched back to the full range: with 0.25 expected, a value of 0.1 passes and
        // becomes 0.4.
        const auto u = float(number(i, 0) / std::min(expected, 1.0)), v = float(number(i, 1));
        const GenericPrimitive* unused;
        Vector weights;
        const auto [tessellation, triangle] = triangles[sampler.sampleFace(u, v, unused, &weights.x)];
        describeUnmet(*tessellation, {triangle, weights}, thread, samples[i]);
    }
    return samples;
}

// Built on first use and kept, under a lock because several threads may ask. The owners in
// search.layers stand in the same order as the finder's layers, so the layer of a find leads to
// its owner.
const TessellatedSurface::Search& TessellatedSurface::getFaceSearch(int face) {
    std::lock_guard lock(searchMutex);
    if (faceSearches.contains(face)) return faceSearches[face];
    Search search;
    std::vector<TriangleFinder::Layer> layers;
    for (const auto& some : std::ranges::equal_range(
             stored, face, {}, [](const auto& one) { return one->tessellation->face; })) {
        search.layers.push_back(some.get());
        layers.push_back({some->tessellation.get(), &some->tessellation->places});
    }
    search.finder = std::make_unique<TriangleFinder>(std::move(layers), 1);
    return faceSearches[face] = std::move(search);
}

// Like getFaceSearch, but over all stored tessellations with coordinates of their own in this
// channel. A search with no layers is kept too; invertMapping takes it as the sign to ask the mesh
// instead.
const TessellatedSurface::Search& TessellatedSurface::getChannelSearch(int channelPosition) {
    std::lock_guard lock(searchMutex);
    if (channelSearches.contains(channelPosition)) return channelSearches[channelPosition];
    Search search;
    std::vector<TriangleFinder::Layer> layers;
    for (const auto& some : stored)
        if (const std::vector<Vector>* mapVertices = some->tessellation->findMapVertices(channelPosition)) {
            search.layers.push_back(some.get());
            layers.push_back({some->tessellation.get(), mapVertices});
        }
    search.finder = std::make_unique<TriangleFinder>(std::move(layers), 0);
    return channelSearches[channelPosition] = std::move(search);
}

// Reads the owner's records, which exist only for indexed triangles; both callers check that
// first. Primitive and ID are set to those of the stored triangle, as no ray has done so.
bool TessellatedSurface::describeFound(const Search& search, const Vector& coordinates, float radius,
                                       int thread, IntersectionData& out) {
    const std::optional<TriangleFinder::Found> found = search.finder->find(coordinates, radius);
    if (!found) return false;
    const StoredTriangles& owner = *search.layers[found->layer];
    describeUnmet(*owner.tessellation, found->point, thread, out);
    out.primitive = owner.records[found->point.triangle];
    out.hitFaceId = uint64_t(owner.firstID + found->point.triangle);
    return true;
}

bool TessellatedSurface::describePoint(MeshPoint point, int thread, IntersectionData& out) {
    if (!indexed) return false;
    // Allows for a place that rounding has pushed just outside the triangles, such as on an edge
    // between two of them.
    constexpr float rounding = 1e-5f;
    const auto [face, place] = storedFaces->toFace(point);
    return face >= 0 && describeFound(getFaceSearch(face), place, rounding, thread, out);
}

bool TessellatedSurface::invertMapping(const float uvw[3], int channelPosition, float radius, int thread,
                                       IntersectionData& out) {
    if (!indexed) return false;
    const Search& smoothed = getChannelSearch(channelPosition);
    // The base version finds a mesh point and calls describePoint, which is overridden here, so
    // this path also ends on a stored triangle.
    if (smoothed.layers.empty()) return Surface::invertMapping(uvw, channelPosition, radius, thread, out);
    return describeFound(smoothed, {uvw[0], uvw[1], 0}, radius, thread, out);
}

} // namespace KUtils
