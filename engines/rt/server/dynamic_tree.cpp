// Meshes on demand for GPU engines: each mesh once, with a tree of planes, and a hierarchy over the boxes of
// all their instances.

#include "engines/rt/server/dynamic_tree.h"

#include "engines/rt/server/mesh_arrays.h"

#include <kelo/raytree/kdtree.h>

#include <bit>
#include <cstdio>
#include <numeric>
#include <unordered_map>

namespace KUtils {

namespace {

// --- one mesh

struct BuildTools {
    // May be null: buildTree tests it before its own messages and hands it on as it is.
    ProgressCallback* progress;
    ThreadManager* threadManager;
    int threadCount;
};

// A face with an index out of range is a point, which no tree takes.
void getCorners(MeshInfo& mesh, int face, float out[9]) {
    // The face number is widened first, so that three times a large one does not overflow an int.
    const int* corner = mesh.getFaces() + 3 * size_t(face);
    const bool valid =
        std::all_of(corner, corner + 3, [&](int i) { return i >= 0 && i < mesh.getNumVertices(); });
    // k / 3 picks the corner and k % 3 the axis, so k = 5 is z of corner 1. One bad index zeroes
    // all nine values, and the face keeps its number.
    for (int k = 0; k < 9; k++) out[k] = valid ? mesh.getVertices()[corner[k / 3]][k % 3] : 0;
}

// Writes a corner and the two edges that leave it: 9 floats, or 12 when padded with a zero after
// each vector.
void appendCornerAndEdges(const float v[9], bool padded, std::vector<float>& out) {
    const Vector corner(v);
    for (const Vector& part : {corner, Vector(v + 3) - corner, Vector(v + 6) - corner}) {
        out.insert(out.end(), {part.x, part.y, part.z});
        if (padded) out.push_back(0);
    }
}

// Compares the corners of faces, not the vertex lists, so a mesh whose vertices are merely
// numbered anew counts as unchanged. A different number of faces also gives false; the mesh then
// goes on as a still one, made of its start alone.
bool changesShape(MeshInfo& start, MeshInfo& end) {
    if (start.getNumFaces() != end.getNumFaces()) {
        std::puts("Unsupported!: Dynamic primitive has variable number of MB faces");
        return false;
    }
    for (int face = 0; face < start.getNumFaces(); face++) {
        float from[9], to[9];
        getCorners(start, face, from);
        getCorners(end, face, to);
        // The squared length is compared, so a corner has to move by more than 0.001 to count.
        for (int k = 0; k < 9; k += 3)
            if ((Vector(to + k) - Vector(from + k)).lengthSqr() > 1e-6) return true;
    }
    return false;
}

// The second word holds the child's index above two bits for the axis: child 5 on axis 1 gives 5 *
// 4 + 1 = 21. Axes take 0 to 2, which leaves 3 free to mark the leaves of still trees.
void appendInnerNode(const KdNode& node, std::vector<uint32_t>& words) {
    words.push_back(std::bit_cast<uint32_t>(node.split));
    words.push_back(uint32_t(node.child->index) << 2 | uint32_t(node.axis));
}

// Fills faces, nodes and leaf list of a mesh without motion. Faces go out in the mesh's own order,
// and the leaf list refers to them by that number. Faces and nodes are appended, so both must be
// empty on entry.
void exportStillTree(OCLDynamicMesh& mesh, const BuildTools& tools) {
    auto getTriangle = [&](int face) {
        raytree::StillTriangle triangle;
        getCorners(*mesh.start, face, triangle.v);
        return triangle;
    };
    for (int face = 0; face < mesh.faceCount; face++)
        appendCornerAndEdges(getTriangle(face).v, false, mesh.faces);

    KdTree<raytree::StillTriangle> tree;
    tree.build(tools.progress, tools.threadManager, tools.threadCount, mesh.faceCount, getTriangle,
               {.leafCoef = 1});
    mesh.box.add(tree.getBox());
    mesh.nodeCount = tree.getNumNodes();
    mesh.leafList = tree.getFaces();
    // Nodes are written in the tree's order, two words each, so that the child indices stay good.
    // As the leaf list was copied whole, a leaf can keep its first; two faces are written as 2 * 4
    // + 3 = 11.
    for (int i = 0; i < mesh.nodeCount; i++) {
        const KdNode& node = *tree.getNode(i);
        if (node.child)
            appendInnerNode(node, mesh.nodes);
        else
            mesh.nodes.insert(mesh.nodes.end(), {uint32_t(node.first), uint32_t(node.count) << 2 | 3});
    }
}

// The counterpart for a mesh that changes shape. It reads both ends with the same face numbers, so
// it may run only after changesShape has found their counts equal.
void exportMovingTree(OCLDynamicMesh& mesh, const BuildTools& tools) {
    auto getTriangle = [&](int face) {
        raytree::MovingTriangle triangle{.start = {}, .end = {}, .t0 = mesh.t0, .t1 = mesh.t1};
        getCorners(*mesh.start, face, triangle.start);
        getCorners(*mesh.end, face, triangle.end);
        return triangle;
    };
    for (int face = 0; face < mesh.faceCount; face++) {
        const raytree::MovingTriangle triangle = getTriangle(face);
        // A moving face takes 26 floats: 12 for the start, 12 for the end and the two times.
        appendCornerAndEdges(triangle.start, true, mesh.faces);
        appendCornerAndEdges(triangle.end, true, mesh.faces);
        mesh.faces.insert(mesh.faces.end(), {mesh.t0, mesh.t1});
    }

    KdTree<raytree::MovingTriangle> tree;
    tree.build(tools.progress, tools.threadManager, tools.threadCount, mesh.faceCount, getTriangle);
    mesh.nodeCount = tree.getNumNodes();
    for (int i = 0; i < mesh.nodeCount; i++) {
        const KdNode& node = *tree.getNode(i);
        if (node.child) {
            appendInnerNode(node, mesh.nodes);
        } else {
            // Here the leaf list is put together leaf by leaf, so a leaf's second word is the
            // length of the list so far, not node.first. Leaves of 2 and then 3 faces begin at 0
            // and 2. The word must be taken before the faces are added.
            mesh.nodes.push_back(OCLDynamicMesh::movingLeaf | uint32_t(node.count));
            mesh.nodes.push_back(uint32_t(mesh.leafList.size()));
            const auto first = tree.getFaces().begin() + node.first;
            mesh.leafList.insert(mesh.leafList.end(), first, first + node.count);
        }
        // Inner nodes and leaves both get a velocity. Every node is thus five words long and can
        // be found from its index.
        for (int k = 0; k < 3; k++) mesh.nodes.push_back(std::bit_cast<uint32_t>(node.velocity[k]));
    }
}

// Still meshes get one normal per entry. Moving ones get start and end side by side, so normal 2
// has its start in floats 12 to 14 and its end in 15 to 17. The start's face indices serve both
// ends.
void exportNormals(OCLDynamicMesh& mesh) {
    ScenePackage::Arrays start, end;
    appendNormals(*mesh.start, start);
    mesh.faceNormals = std::move(start.indices);
    if (!mesh.moving) {
        mesh.normals = std::move(start.vertices);
        return;
    }
    appendNormals(*mesh.end, end);
    // With another number of normals the end could not be read through the start's indices, so the
    // start's normals stand in for it.
    if (end.vertices.size() != start.vertices.size()) end.vertices = start.vertices;
    for (size_t i = 0; i < start.vertices.size(); i += 3)
        for (const float* normal : {&start.vertices[i], &end.vertices[i]})
            mesh.normals.insert(mesh.normals.end(), normal, normal + 3);
}

// Turns a registered mesh into arrays, once. The layout of faces, nodes and normals follows
// mesh.moving, which must therefore be settled before the tree and the normals are written. An end
// that does not change the shape is left unused.
void exportMesh(OCLDynamicMesh& mesh, const BuildTools& tools) {
    MeshInfo& source = *mesh.start;
    mesh.faceCount = source.getNumFaces();
    mesh.moving = mesh.end && changesShape(source, *mesh.end);
    mesh.moving ? exportMovingTree(mesh, tools) : exportStillTree(mesh, tools);
    exportNormals(mesh);

    mesh.channelCount = std::min(source.getNumMapChannels(), gpuMapChannels);
    for (const ::MapChannel* mapping : findGPUChannels(source))
        if (mapping) appendMapping(*mapping, mesh.channels[mapping->channel]);
    // Material numbers are taken only if there is one for each face; otherwise faceValues stays
    // empty.
    if (source.getNumFaceMtlIDs() == mesh.faceCount)
        for (int face = 0; face < mesh.faceCount; face++)
            mesh.faceValues.push_back(source.getFaceMtlID(face));
    // From here on buildTree passes over this mesh. A second run would append its faces and nodes
    // again.
    mesh.dirty = false;
}

// --- all instances

Vector getCentre(const StaticBox& box) { return (Vector(box.min) + Vector(box.max)) * 0.5f; }

// Placing only min and max would not bound a rotated box, so all eight corners go in. Bits 0, 1
// and 2 of i choose max for x, y and z: i = 5 is max x, min y, max z.
void addPlacedCorners(const StaticBox& box, const TraceTransform& placement, StaticBox& out) {
    // An empty box has no corners to place and must not widen the result.
    if (box.isEmpty()) return;
    const Transform toWorld = placement.toTransform();
    for (int i = 0; i < 8; i++)
        out.add(toWorld * Vector((i & 1 ? box.max : box.min)[0], (i & 2 ? box.max : box.min)[1],
                                 (i & 4 ? box.max : box.min)[2]));
}

// The store calls register meshes and their placed boxes; buildTree then exports what is new and
// arranges the boxes. Meshes are shared through their start pointer, while each store call adds a
// primitive of its own. Records and source meshes are only pointed to, so they must outlive their
// use here.
class DynamicTree final : public OCLBVHTree {
public:
    // Meshes are exported the first time only, but the hierarchy over the primitives is made from
    // nothing at each call.
    void buildTree(ProgressCallback* progress, ThreadManager* threadManager, int threadCount, int) override {
        for (auto& mesh : meshes)
            if (mesh->dirty) exportMesh(*mesh, {progress, threadManager, threadCount});
        if (progress) progress->InfoMsg("Building tree for dynamic objects...\n");
        // One numbering covers both lists, static ones first: with 3 static primitives, number 4
        // is moving primitive 1.
        primIndices.resize(staticPrims.size() + movingPrims.size());
        std::iota(primIndices.begin(), primIndices.end(), 0);
        // The root starts as a leaf with nothing in it and remains so when there are no
        // primitives.
        nodes.assign(1, {BVHNode::leaf, BVHNode::nothing, {}});
        if (!primIndices.empty()) divide(0, primIndices, 0, false);
        if (progress) progress->InfoMsg("..done building tree for dynamic objects...\n");
    }

    OCLBVHPrim* storeDynamicMesh(const DynamicGeometryRecord* record) override {
        MeshInfo* source = record->meshes[0];
        if (findMesh(source) < 0) addMesh(source);
        const int index = int(staticPrims.size());
        return &staticPrims.emplace_back(index, source->getTransformedBox(record->transforms[0]), record);
    }

    // Stores the segment from sample to sample + 1, so sample must be below sampleCount - 1. With
    // 5 samples, segment 1 lasts from 0.25 to 0.5. End mesh and times are set when the start mesh
    // is first met.
    void storeDynamicMovingMesh(const DynamicGeometryRecord* record, int sample,
                                const MovingBox* movingBox) override {
        MeshInfo *start = record->meshes[sample], *end = record->meshes[sample + 1];
        if (findMesh(start) < 0) {
            OCLDynamicMesh& mesh = addMesh(start);
            const auto segments = float(record->sampleCount - 1);
            mesh.end = end;
            mesh.t0 = float(sample) / segments;
            mesh.t1 = float(sample + 1) / segments;
            mesh.box = start->getBox();
            mesh.box.add(end->getBox());
        }
        // Each end is placed with its own transform, and the box holds both.
        StaticBox box;
        addPlacedCorners(start->getBox(), record->transforms[sample], box);
        addPlacedCorners(end->getBox(), record->transforms[sample + 1], box);
        movingPrims.push_back({box, *movingBox, record, sample});
        std::printf("%s movingPrims.count() == %d\n", "KUtils::OCLBVHTree::storeDynamicMovingMesh",
                    int(movingPrims.size()));
    }

    void clear() override {
        nodes.clear();
        primIndices.clear();
        meshes.clear();
        meshIndices.clear();
        staticPrims.clear();
        movingPrims.clear();
    }

    // The result is a position in meshes, or -1 for a mesh that was not stored.
    int findMesh(MeshInfo* start) override {
        const auto found = meshIndices.find(start);
        return found == meshIndices.end() ? -1 : found->second;
    }
    int findStaticPrim(const DynamicGeometryRecord* record) override {
        const auto found = std::ranges::find(staticPrims, record, &OCLBVHPrim::record);
        return found == staticPrims.end() ? -1 : found->index;
    }

private:
    static constexpr int deepest = 100;
    // Added on every side, so that flat boxes get some thickness.
    static constexpr float margin = 0.0001f;

    // Callers ask findMesh first, as a second entry for the same start would take over its index.
    // The index is read before the mesh is appended.
    OCLDynamicMesh& addMesh(MeshInfo* start) {
        meshIndices[start] = int(meshes.size());
        OCLDynamicMesh& mesh = *meshes.emplace_back(std::make_unique<OCLDynamicMesh>());
        mesh.start = start;
        return mesh;
    }
    const StaticBox& getBox(int primitive) const {
        const auto i = size_t(primitive);
        return i < staticPrims.size() ? staticPrims[i].box : movingPrims[i - staticPrims.size()].box;
    }

    // Halves the longest side of the box around the centres. stuck: that has left all of them together.
    void divide(size_t node, std::span<int> primitives, int depth, bool stuck) {
        // box bounds the primitives; centres bounds only their centres and decides the split.
        StaticBox box, centres;
        for (int primitive : primitives) {
            box.add(getBox(primitive));
            centres.add(getCentre(getBox(primitive)));
        }
        for (int k = 0; k < 3; k++) {
            box.min[k] -= margin;
            box.max[k] += margin;
        }
        if (primitives.size() < 2 || depth >= deepest || stuck) {
            // A leaf is a range of primIndices, found by pointer distance. The span must therefore
            // lie in that vector, which must not be resized during the recursion.
            const auto first = uint32_t(primitives.data() - primIndices.data());
            nodes[node] = {first << 2 | BVHNode::leaf, float(primitives.size()), box};
            return;
        }
        const Vector extent = Vector(centres.max) - Vector(centres.min);
        const int axis = int(std::max_element(&extent.x, &extent.x + 3) - &extent.x);
        const float split = getCentre(centres)[axis];
        // The children are neighbours, so one index finds both. Resizing may move the nodes, which
        // is why they are passed by index and this one is written afterwards.
        const size_t left = nodes.size();
        nodes.resize(left + 2);
        nodes[node] = {uint32_t(left) << 2 | uint32_t(axis), split, box};
        const auto above =
            std::ranges::partition(primitives, [&](int i) { return getCentre(getBox(i))[axis] < split; });
        // partition returns the second group, those not below the split. If all centres coincide,
        // none is below: the left child becomes an empty leaf, and the right one is stuck and ends
        // as a leaf holding them all.
        const size_t below = primitives.size() - above.size();
        divide(left, primitives.first(below), depth + 1, above.empty());
        divide(left + 1, primitives.subspan(below), depth + 1, below == 0);
    }

    std::unordered_map<MeshInfo*, int> meshIndices;
};

} // namespace

std::unique_ptr<OCLBVHTree> newDynamicTree() { return std::make_unique<DynamicTree>(); }

} // namespace KUtils
