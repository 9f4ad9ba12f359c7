/*
 * Turns the ray server's trees and triangles, the shading data of packages and the meshes on
 * demand into flat arrays, each returned under the argument that receives it. Links between nodes
 * become indices. Still and moving geometry take separate paths but share the helpers for
 * triangles, boxes and map channels. For meshes on demand, DynamicArrays joins all meshes and
 * notes in each record where its parts begin; getPlacements then lists the instances, and
 * makeInstance fills in the record of one.
 */
#include "engines/gpu/scene/geometry.h"

#include <bit>
#include <cstdio>

namespace KUtils::gpu {

namespace {

template<class T, class Source> void append(std::vector<T>& list, const Source& more) {
    list.insert(list.end(), std::begin(more), std::end(more));
}

// Appends records that the ray server stores as plain words.
template<class T> void appendWords(std::vector<T>& list, const std::vector<uint32_t>& words) {
    // The words must fill whole records, as the division drops a remainder: ten words make five
    // records of 8 bytes. The records must be of a type that may be copied byte by byte.
    const size_t first = list.size();
    list.resize(first + words.size() * sizeof(uint32_t) / sizeof(T));
    std::ranges::copy(std::as_bytes(std::span(words)), reinterpret_cast<std::byte*>(list.data() + first));
}

void store(const Vector& v, float* out) { std::copy_n(&v.x, 3, out); }
void store(const Matrix& m, float* out) {
    for (int i = 0; i < 3; i++) store(m.f[i], out + 3 * i);
}
// Twelve floats: the three vectors of the matrix, then the offset.
void store(const TraceTransform& tm, float* out) {
    store(tm.m, out);
    store(Vector(tm.offs), out + 9);
}

// Makes the box a little larger: a flat one would hold nothing once the distances to its sides are rounded.
void storeBox(const Vector& min, const Vector& max, float* low, float* high) {
    // The margin grows with the distance from the origin, as the rounding of floats does: corners
    // up to 100 away get 0.001. An empty box, whose minimum exceeds its maximum, gets none and so
    // stays empty.
    const float margin = min.x <= max.x ? 1e-5f * std::max(min.length(), max.length()) : 0;
    store(min - Vector(margin, margin, margin), low);
    store(max + Vector(margin, margin, margin), high);
}
// Takes the minimum and then the maximum, three floats each, and gives each corner a fourth
// component of 1.
void storeCorners(const float box[6], float out[8]) {
    storeBox(Vector(box), Vector(box + 3), out, out + 4);
    out[3] = out[7] = 1;
}

// Expects two edges that start at the corner, not the other two corners.
StaticTriangle makeTriangle(const Vector& corner, const Vector& edge1, const Vector& edge2) {
    StaticTriangle triangle{};
    store(corner, triangle.corner);
    store(edge1, triangle.edge1);
    store(edge2, triangle.edge2);
    return triangle;
}

// The stride is the number of floats from one corner to the next, as the ray server packs corners
// by three and meshes on demand by four.
MovingTriangle makeMovingTriangle(const float* start, const float* end, int stride, const float times[2]) {
    // The blank follows x instead of z, so four floats cannot simply be copied in one piece.
    auto spaced = [](const float* v) { return SpacedVector{v[0], 0, v[1], v[2]}; };
    MovingTriangle triangle{times[0], times[1], {}, {}};
    for (int i = 0; i < 3; i++) {
        triangle.start[i] = spaced(start + i * stride);
        triangle.end[i] = spaced(end + i * stride);
    }
    return triangle;
}

// Packs a node. If it is a leaf, its faces are appended to `faces`.
MotionTreeNode makeMotionNode(RTRayserver& server, const MBNode& node, std::vector<int>& faces) {
    // An inner node keeps the bits of its split as an int and joins its child's index with the
    // axis: child 10 and axis 2 give 42. Shifting right by two yields the child again, and the two
    // low bits the axis.
    if (node.child) {
        const Vector& v = node.velocity;
        return {std::bit_cast<int>(node.split), 4 * node.child->index + node.axis, {v.x, v.y, v.z}};
    }
    // A leaf refers to its faces by their first position in the shared list and by their count,
    // which shares a word with the mark. The position must be taken before the faces are appended.
    const int first = int(faces.size());
    for (int j = 0; j < node.count; j++) faces.push_back(server.getMBLeafFaceIndex(&node, j));
    return {motionLeafMark | node.count, first, {}};
}

// The arrays of several map channels, joined into one pair. This begins with zeros, which stand for a channel
// that a mesh has not.
struct JoinedChannels {
    // Both starts are noted before anything is appended. Because of the three leading zeros the
    // first channel starts at 3; if it has 12 indices, the next one starts at 15. An empty channel
    // gets its starts too, so that they can be looked up by channel. Index values are not shifted,
    // which is why the vertex starts are needed as well.
    void add(const ScenePackage::Arrays& channel) {
        indexStarts.push_back(int(indices.size()));
        vertexStarts.push_back(int(vertices.size()));
        append(indices, channel.indices);
        append(vertices, channel.vertices);
    }

    std::vector<int> indices{0, 0, 0}, indexStarts, vertexStarts;
    std::vector<float> vertices{0, 0, 0};
};

// The arguments must come in the order indices, vertices, index starts, vertex starts.
Uploads join(std::span<const ScenePackage::Arrays> channels, std::array<Argument, 4> arguments) {
    JoinedChannels joined;
    for (const ScenePackage::Arrays& channel : channels) joined.add(channel);
    return {{arguments[0], std::move(joined.indices)},
            {arguments[1], std::move(joined.vertices)},
            {arguments[2], std::move(joined.indexStarts)},
            {arguments[3], std::move(joined.vertexStarts)}};
}

} // namespace

Uploads packStaticTree(RTRayserver& server, RenderBlock& block) {
    // Each of the three lists has at least one entry, even if the tree is empty.
    std::vector<int> faces(size_t(std::max(server.getNumLeafFaceRefs(), 1)));
    for (int i = 0; i < server.getNumLeafFaceRefs(); i++) faces[size_t(i)] = server.getLeafFaceIndex(i);

    block.triangleCount = server.getNumStaticTriangles();
    std::vector<StaticTriangle> triangles(size_t(std::max(block.triangleCount, 1)));
    for (int i = 0; i < block.triangleCount; i++) {
        float v[9];
        server.getStaticTriangle(i, v);
        // Corners (1, 0, 0), (3, 0, 0) and (1, 4, 0) are stored as the first one with the edges
        // (2, 0, 0) and (0, 4, 0).
        triangles[size_t(i)] = makeTriangle(Vector(v), Vector(v + 3) - Vector(v), Vector(v + 6) - Vector(v));
    }

    // The nodes begin as leaves without faces, so an empty tree still has a root, at which nothing
    // is hit.
    std::vector<TreeNode> nodes(size_t(std::max(server.getNumTreeNodes(), 1)), {0, leafAxis});
    for (int i = 0; i < server.getNumTreeNodes(); i++) {
        const SDNode& node = *server.getTreeNode(i);
        // The two low bits of the second word hold the axis, or leafAxis in a leaf. Child 10 and
        // axis 1 give 41; a leaf of 5 faces gives 20 + leafAxis, with its first face in the other
        // word.
        nodes[size_t(i)] = node.child
                               ? TreeNode{std::bit_cast<int>(node.split), 4 * node.child->index + node.axis}
                               : TreeNode{node.first, 4 * node.count + leafAxis};
    }
    float box[6];
    server.getStaticTreeBox(box);
    storeCorners(box, block.box);
    return {{Argument::leafFaces, std::move(faces)},
            {Argument::triangles, std::move(triangles)},
            {Argument::treeNodes, std::move(nodes)}};
}

Uploads packMotionTree(RTRayserver& server, RenderBlock& block, const Log& log) {
    constexpr int noFaces = 66;
    std::vector<int> faces;
    // A node that the server does not have keeps this value, a leaf without faces, and is only
    // logged.
    std::vector<MotionTreeNode> nodes(size_t(std::max(server.getNumMBNodes(), 1)), {motionLeafMark, 0, {}});
    for (int i = 0; i < server.getNumMBNodes(); i++) {
        MotionTreeNode& record = nodes[size_t(i)];
        if (const MBNode* node = server.getMBNode(i))
            record = makeMotionNode(server, *node, faces);
        else
            log.warn("NULL NODE AT INDEX %d\n", i);
        // The record is finished here; what follows in the loop only writes to the log.
        if (record.child >> 2 != 0) continue;
        log.info("ZERO LEFT child for node %d\n", i);
        log.info("MASK = %d\n", (record.split & motionLeafMark) == motionLeafMark);
    }
    if (int(faces.size()) != server.getNumMBLeafRefs()) std::puts("BRUTAL FAIL");
    // Keeps the list from being empty. With no faces each leaf has a count of 0, so no node refers
    // to this entry.
    if (faces.empty()) faces.push_back(noFaces);
    float box[6];
    server.getMBTreeBox(box);
    storeCorners(box, block.movingBox);
    return {{Argument::motionLeafFaces, std::move(faces)}, {Argument::motionNodes, std::move(nodes)}};
}

Uploads packMovingTriangles(RTRayserver& server, RenderBlock& block) {
    block.movingTriangleCount = server.getNumMovingTriangles();
    std::vector<MovingTriangle> triangles;
    for (int i = 0; i < block.movingTriangleCount; i++) {
        float start[9], end[9], times[2];
        // Start and end each hold three corners of three floats, hence the stride of 3.
        RTRayserver::getMovingTriangleData(server.getMovingTriangle(i), start, end, times);
        triangles.push_back(makeMovingTriangle(start, end, 3, times));
    }
    return {{Argument::movingTriangles, std::move(triangles)}};
}

// Call this once for a package, since its normals are gone afterwards. packNodes and
// packMapChannels do not read them, so they may run before or after it.
Uploads packNormals(ScenePackage& package, bool moving) {
    using enum Argument;
    Uploads uploads{{moving ? movingNormalIndices : normalIndices, std::move(package.mesh.indices)},
                    {moving ? movingNormals : normals, std::move(package.mesh.vertices)}};
    if (moving)
        append(uploads, Uploads{{endNormalIndices, std::move(package.endMesh.indices)},
                                {endNormals, std::move(package.endMesh.vertices)}});
    return uploads;
}

Uploads packNodes(const ScenePackage& package, bool moving) {
    std::vector<DeviceInstance> records = package.instances;
    std::vector<PackageMesh> meshRecords = package.meshes;
    std::vector<int> owners = package.triangleInstance;
    // Triangles without an instance are given to the plain one, whose index is the present number
    // of records: with 7 instances, -1 becomes 7. This must happen before the plain one is
    // appended.
    std::ranges::replace(owners, -1, int(records.size()));
    DeviceInstance& plain = records.emplace_back();
    // Likewise the index of the blank mesh that is appended below.
    plain.mesh = int(meshRecords.size());
    plain.transform = plain.inverse = Transform::identity();
    meshRecords.emplace_back();

    using enum Argument;
    return {{moving ? movingNodes : nodes, std::move(records)},
            {moving ? movingMeshes : meshes, std::move(meshRecords)},
            {moving ? movingTriangleNodes : triangleNodes, std::move(owners)},
            {moving ? movingTriangleIds : triangleIds, package.triangleId}};
}

Uploads packMapChannels(const ScenePackage& package, bool moving) {
    using enum Argument;
    // Still geometry has one set of channels; moving geometry has a second set for the end of the
    // motion.
    if (!moving) return join(package.channel, {uvwIndices, uvws, uvwIndexStarts, uvwStarts});
    Uploads uploads =
        join(package.channel, {movingUVWIndices, movingUVWs, movingUVWIndexStarts, movingUVWStarts});
    append(uploads, join(package.endChannel, {endUVWIndices, endUVWs, endUVWIndexStarts, endUVWStarts}));
    return uploads;
}

// --- meshes on demand

namespace {

struct DynamicArrays {
    // Each start must be read before the mesh's own data is appended, or it would point behind
    // them.
    void add(const OCLDynamicMesh& mesh) {
        DynamicMesh& record = meshes.emplace_back();
        record.moving = mesh.moving;
        record.faceCount = mesh.faceCount;
        // Still and moving meshes have separate lists of triangles and nodes, so these two starts
        // mean nothing without record.moving. The other lists are shared.
        record.firstTriangle = int(mesh.moving ? movingTriangles.size() : triangles.size());
        record.firstNode = int(mesh.moving ? motionNodes.size() : nodes.size());
        record.firstLeafFace = int(leafFaces.size());
        record.firstNormalIndex = int(normalIndices.size());
        // Counts floats, not normals, as normalStride differs between meshes.
        record.firstNormal = int(normals.size());
        record.normalStride = mesh.moving ? 6 : 3;
        storeBox(Vector(mesh.box.min), Vector(mesh.box.max), record.box, record.box + 3);
        mesh.moving ? addMovingFaces(mesh) : addStillFaces(mesh);
        append(leafFaces, mesh.leafList);
        append(normalIndices, mesh.faceNormals);
        append(normals, mesh.normals);
        for (int c = 0; c < mapChannels; c++) {
            channels.add(mesh.channels[c]);
            // -1 tells of a channel that the mesh lacks. The last start is the one that add has
            // just noted.
            record.firstUVWIndex[c] = mesh.channels[c].indices.empty() ? -1 : channels.indexStarts.back();
            record.firstUVW[c] = channels.vertexStarts.back();
        }
    }

    void addStillFaces(const OCLDynamicMesh& mesh) {
        // Nine floats a face: a corner and two edges, already subtracted, unlike the corners in
        // packStaticTree. The loop ends only when it meets the end exactly, so the size must be a
        // multiple of 9.
        for (const float* face = mesh.faces.data(); face != mesh.faces.data() + mesh.faces.size(); face += 9)
            triangles.push_back(makeTriangle(Vector(face), Vector(face + 3), Vector(face + 6)));
        // A mesh without nodes gets one empty leaf, since otherwise its firstNode would point at
        // the next mesh's root.
        mesh.nodes.empty() ? nodes.push_back({0, leafAxis}) : appendWords(nodes, mesh.nodes);
    }
    void addMovingFaces(const OCLDynamicMesh& mesh) {
        // Twenty-six floats a face: three start corners of four floats, three end corners alike,
        // then the two times.
        for (const float* face = mesh.faces.data(); face != mesh.faces.data() + mesh.faces.size(); face += 26)
            movingTriangles.push_back(makeMovingTriangle(face, face + 12, 4, face + 24));
        mesh.nodes.empty() ? motionNodes.push_back({motionLeafMark, 0, {}})
                           : appendWords(motionNodes, mesh.nodes);
    }

    std::vector<DynamicMesh> meshes;
    std::vector<StaticTriangle> triangles;
    std::vector<MovingTriangle> movingTriangles;
    std::vector<TreeNode> nodes;
    std::vector<MotionTreeNode> motionNodes;
    std::vector<int> leafFaces, normalIndices;
    std::vector<float> normals;
    JoinedChannels channels;
};

// A negative determinant, such as -1 for a scale of (-1, 1, 1), means that the transform mirrors.
// The matrix is then negated, and the result tells the caller of it.
int storeNormalMatrix(const Matrix& m, float* out) {
    const bool mirrored = determinant(m) < 0;
    store(normalTransformMatrix(m) * (mirrored ? -1.0f : 1.0f), out);
    return mirrored;
}

} // namespace

// The starts of the map channels are not uploaded, because the mesh records already hold them.
Uploads packDynamicMeshes(const OCLBVHTree& tree) {
    DynamicArrays all;
    for (const auto& mesh : tree.meshes) all.add(*mesh);
    using enum Argument;
    return {{stillInstanceCount, int(tree.staticPrims.size())},
            {movingInstanceCount, int(tree.movingPrims.size())},
            {boxNodeCount, int(tree.nodes.size())},
            {boxNodes, tree.nodes},
            {boxInstances, tree.primIndices},
            {dynamicMeshes, std::move(all.meshes)},
            {dynamicTriangles, std::move(all.triangles)},
            {dynamicMovingTriangles, std::move(all.movingTriangles)},
            {dynamicNodes, std::move(all.nodes)},
            {dynamicMotionNodes, std::move(all.motionNodes)},
            {dynamicLeafFaces, std::move(all.leafFaces)},
            {dynamicNormalIndices, std::move(all.normalIndices)},
            {dynamicNormals, std::move(all.normals)},
            {dynamicUVWIndices, std::move(all.channels.indices)},
            {dynamicUVWs, std::move(all.channels.vertices)}};
}

// Still instances must come first: if there are three, the first moving one is number 3. The
// placements point to the tree's records, so these must outlive them.
std::vector<Placement> getPlacements(const OCLBVHTree& tree) {
    std::vector<Placement> placements;
    for (const OCLBVHPrim& primitive : tree.staticPrims) placements.push_back({primitive.record, -1});
    for (const OCLMovingBVHPrim& primitive : tree.movingPrims)
        placements.push_back({primitive.record, primitive.sample});
    return placements;
}

DynamicInstance makeInstance(OCLBVHTree& tree, const Placement& placement) {
    const DynamicGeometryRecord& record = *placement.record;
    // An instance that stands still has segment -1 and uses sample 0.
    const int start = std::max(placement.segment, 0), end = start + 1;
    DynamicInstance instance{};
    // A segment shows the mesh of its start sample; that of its end is not looked up.
    instance.mesh = tree.findMesh(record.meshes[start]);
    instance.material = instance.faceMaterials = noMaterial;
    instance.mirrored = storeNormalMatrix(record.transforms[start].m, instance.normalMatrix);
    store(record.transforms[start], instance.transform);
    store(record.inverseTransforms[start], instance.worldToObjectTransform);
    // The fields for motion stay zero here.
    if (placement.segment < 0) return instance;

    instance.moving = 1;
    // Five samples make four segments, so segment 1 lasts from 0.25 to 0.5. A moving instance
    // needs at least two samples, as the divisor would otherwise be zero.
    instance.startTime = float(start) / float(record.sampleCount - 1);
    instance.endTime = float(end) / float(record.sampleCount - 1);
    instance.endMirrored = storeNormalMatrix(record.transforms[end].m, instance.endNormalMatrix);
    store(record.transforms[end], instance.endTransform);
    store(record.inverseTransforms[end], instance.endWorldToObjectTransform);
    return instance;
}

} // namespace KUtils::gpu
