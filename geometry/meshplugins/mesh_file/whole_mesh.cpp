/*
 * Joins the geometry voxels of a mesh file into one mesh, for plug-ins that need its faces and
 * vertices as plain lists. An update switches the file to the wanted frame, reads the set names,
 * lets an Assembly check, append and place the voxels, and switches the frame back. The mesh then
 * gets views into the Assembly's arrays, so the Assembly is kept as a member. If a check fails, it
 * is dropped and no lists are set. Vertices that voxels have in common are welded at the end.
 */
#include "geometry/meshplugins/mesh_file/whole_mesh.h"

#include "scenedata/klmesh/mesh_sets.h"

namespace KUtils {

namespace {

// Vectors, and for each face three indices into them.
struct IndexedVectors {
    void append(std::span<const Vector> moreValues, std::span<const IndexTriple> moreFaces) {
        // Indices count from the start of their own voxel's list, so they move up by what is
        // already there: after 4 values, face {0, 1, 2} becomes {4, 5, 6}. The base must be taken
        // before the insertion.
        const auto base = uint32_t(values.size());
        values.insert(values.end(), moreValues.begin(), moreValues.end());
        for (const auto& [a, b, c] : moreFaces) faces.push_back({base + a, base + b, base + c});
    }
    void reverseFaces() {
        // The first corner stays in place. Lists that run parallel have to be turned by the same
        // swap, or their corners would no longer match.
        for (IndexTriple& face : faces) std::swap(face[1], face[2]);
    }
    // Lists are handed out as ints, three for each face, so three times the count must stay below
    // INT32_MAX.
    bool fitsInts() const { return std::max(values.size(), faces.size()) < INT32_MAX / 3; }
    VectorList viewValues() { return viewAs<Vector>(std::span(values)); }
    IntList viewFaces() { return viewAs<int>(std::span(faces)); }

    std::vector<Vector> values;
    std::vector<IndexTriple> faces;
};

bool hadBadIndex(const MeshVoxel& voxel, int id) {
    // A missing channel is no fault here; it just has no bad index.
    const MeshChannel* channel = voxel.getChannel(id);
    return channel && channel->fault == MeshChannel::badIndex;
}

DefaultMeshSetsData readSetNames(MeshInterface& file) {
    DefaultMeshSetsData sets;
    for (int index = 0; index < file.getNumVoxels(); index++) {
        if (!(file.getVoxelFlags(index) & voxelPreview)) continue;
        const HeldVoxel preview(file, index);
        // The first preview voxel that has names decides, and the search ends there. Without one,
        // the sets keep their default state.
        if (!preview->getChannel(setNamesChannel)) continue;
        sets.readBlock(preview->getBytes(setNamesChannel));
        break;
    }
    return sets;
}

} // namespace

// Joins the lists of all voxels. The first voxel says whether there are velocities, and which map channels.
class MeshFileMeshInfo::Assembly {
public:
    Assembly(MeshInterface& file, const Matrix& placement, ProgressCallback* sink, const char* name)
        : sink(sink), name(name), mirrored(determinant(placement) < 0) {
        bool first = true;
        // The loop ends at the first voxel that is refused. A voxel is checked before it is added,
        // since append takes its indices as they are.
        for (int index = 0; index < file.getNumVoxels() && sound; index++) {
            if (!(file.getVoxelFlags(index) & voxelGeometry)) continue;
            const HeldVoxel voxel(file, index);
            if (std::exchange(first, false)) begin(*voxel);
            check(*voxel);
            if (sound) add(*voxel);
        }
        // Has to wait for the last voxel, as it compares totals.
        if (sound) checkCounts();
        if (placement != Matrix::identity()) place(placement);
    }

    Lists getLists() {
        return {places.viewValues(),
                normals.viewValues(),
                places.viewFaces(),
                normals.viewFaces(),
                viewAs<int>(std::span(materialIDs)),
                viewAs<int>(std::span(edgeVisibility))};
    }

    bool sound = true;
    std::map<int, IndexedVectors> maps; // by their number

private:
    template<class... Counts> void refuse(const char* message, Counts... counts) {
        // The counts go before the name, so a message must have its %i before its %s. They are
        // cast because size_t doesn't fit %i. Without a sink the mesh is refused silently.
        if (sink) sink->WarningMsg(message, int(counts)..., name);
        sound = false;
    }

    void begin(const MeshVoxel& voxel) {
        hasVelocities = voxel.getChannel(velocityChannel);
        for (const MeshChannel& channel : voxel.getChannels())
            if (isAmong(channel.id, mapVertexChannels, mostListedMapChannels))
                maps[channel.id - mapVertexChannels];
    }

    void check(const MeshVoxel& voxel) {
        // The comparison is made if the first voxel had velocities, so a later voxel with vertices
        // but a different number of velocities is refused.
        if (hasVelocities &&
            voxel.get<Vector>(velocityChannel).size() != voxel.get<Vector>(vertexChannel).size())
            refuse("Velocity count doesn't match vertex count for mesh \"%s\"\n");
        if (hadBadIndex(voxel, faceChannel)) refuse("Face vertex index out of range for mesh \"%s\".\n");
        if (hadBadIndex(voxel, faceNormalChannel))
            refuse("There are out of range face normal vertices for mesh \"%s\"\n");
        if (std::ranges::any_of(maps,
                                [&](auto& map) { return hadBadIndex(voxel, mapFaceChannels + map.first); }))
            refuse("Face texture vertex index out of range for mesh \"%s\".\n");
        if (voxel.isDamaged()) sound = false; // the file has reported it
    }

    void add(const MeshVoxel& voxel) {
        const std::span<const IndexTriple> faces = voxel.get<IndexTriple>(faceChannel);
        // Vertices that no face uses are of no use to the joined mesh, so such a voxel adds
        // nothing.
        if (faces.empty()) return;
        const std::span<const Vector> vertices = voxel.get<Vector>(vertexChannel),
                                      moreNormals = voxel.get<Vector>(normalChannel);
        places.append(vertices, faces);
        // Normals without faces of their own are taken as one for each vertex and share the vertex
        // faces. With too few of them no normal faces are added, and checkCounts refuses the mesh
        // if other voxels did add some.
        const bool oneAVertex = !voxel.getChannel(faceNormalChannel) && moreNormals.size() >= vertices.size();
        normals.append(moreNormals, oneAVertex ? faces : voxel.get<IndexTriple>(faceNormalChannel));
        for (const FaceInfo& info : voxel.get<FaceInfo>(faceInfoChannel)) addFaceInfo(info);
        // Must follow places.append, because addMap fills up to the number of faces joined so far.
        for (auto& [number, map] : maps) addMap(voxel, number, map);
        if (!places.fitsInts() || !normals.fitsInts()) refuse("Too many faces for mesh \"%s\"\n");
    }

    void addFaceInfo(const FaceInfo& info) {
        constexpr size_t facesAWord = 10;
        // The number of material IDs doubles as the count of faces packed, so the ID is pushed
        // last. Face 12 gets place 2 of the second word, which is bits 6 to 8.
        const size_t place = materialIDs.size() % facesAWord;
        if (place == 0) edgeVisibility.push_back(0);
        // Swapping the second and third corner makes the first edge the last and leaves the middle
        // one, so bits 0 and 2 change places: mask 3 becomes 6.
        const int edges = info.getEdgeMask(), reversed = (edges & 1) << 2 | (edges & 2) | edges >> 2;
        edgeVisibility.back() |= (mirrored ? reversed : edges) << 3 * place;
        materialIDs.push_back(info.materialID);
    }

    // Faces that the voxel does not map lie at the texture's origin, so that those of the next voxel keep
    // their place.
    void addMap(const MeshVoxel& voxel, int number, IndexedVectors& map) {
        map.append(voxel.get<Vector>(mapVertexChannels + number),
                   voxel.get<IndexTriple>(mapFaceChannels + number));
        const auto origin = uint32_t(map.values.size());
        // One extra value serves all the unmapped faces. If the map holds 5 values and 3 faces
        // while the mesh has 5 faces, a sixth value is added and faces 3 and 4 become {5, 5, 5}.
        // The resize also cuts off map faces beyond the mesh's count.
        if (map.faces.size() < places.faces.size()) map.values.emplace_back();
        map.faces.resize(places.faces.size(), {origin, origin, origin});
        if (!map.fitsInts()) refuse("Too many faces for mesh \"%s\"\n");
    }

    void checkCounts() {
        const size_t faceCount = places.faces.size();
        // Normals and face infos may be missing altogether, but not for some of the faces, since
        // face n of one list belongs to face n of the others.
        if (!normals.faces.empty() && normals.faces.size() != faceCount)
            refuse("Face normals count (%i) doesn't match face count (%i) for mesh \"%s\"\n",
                   normals.faces.size(), faceCount);
        if (!materialIDs.empty() && materialIDs.size() != faceCount)
            refuse("Face info count (%i) doesn't match face count (%i) for mesh \"%s\"\n", materialIDs.size(),
                   faceCount);
        if (normals.faces.empty()) normals.values.clear();
        // Polygons show at least their outlines: where no edge is visible, the exporter knew of none.
        if (std::ranges::all_of(edgeVisibility, [](int edges) { return edges == 0; })) edgeVisibility.clear();
    }

    // Mirrored faces go round the other way, so that their outside stays outside.
    void place(const Matrix& placement) {
        for (Vector& vertex : places.values) vertex = placement * vertex;
        // The matrix may scale, so the length has to be set back to one.
        for (Vector& normal : normals.values) normal = normalize0(placement * normal);
        if (!mirrored) return;
        places.reverseFaces();
        normals.reverseFaces();
        // Maps are turned along with the vertices so that each corner keeps its texture position.
        // The edge masks were already reversed when they were packed.
        for (auto& [number, map] : maps) map.reverseFaces();
    }

    ProgressCallback* sink;
    const char* name;
    const bool mirrored;
    bool hasVelocities = false;
    IndexedVectors places, normals;
    std::vector<int> materialIDs, edgeVisibility;
};

MeshFileMeshInfo::MeshFileMeshInfo(const MeshFileParams& source, double time)
    : DefMeshInfo(source.mesh, time), source(source) {}

// Defined here because destroying the owned Assembly needs its full type, which this source file
// defines.
MeshFileMeshInfo::~MeshFileMeshInfo() = default;

void MeshFileMeshInfo::update(ProgressCallback* sink, double time) {
    if (!source.file || !beginUpdate()) return;
    MeshFile& file = *source.file;
    // The file's current frame is shared state, so it is set back as soon as the voxels have been
    // read. The names and the voxels both have to be read in between.
    file.setCurrentFrame(source.fileFrame);
    const DefaultMeshSetsData sets = readSetNames(file);
    assembly = std::make_unique<Assembly>(file, source.placement, sink, source.mesh.meshName);
    file.setCurrentFrame(source.currentFrame);
    if (!assembly->sound) {
        // Leaves the mesh without faces; the reason has gone to the sink, if there is one.
        assembly = nullptr;
        return;
    }
    for (auto& [number, map] : assembly->maps)
        addMapChannel(number, sets.getName(DefaultMeshSetsData::uvSets, number), map.viewValues(),
                      map.viewFaces());
    setLists(assembly->getLists(), sink, time);
    // Until now a vertex on a border appears once for each voxel that uses it, and smoothing or
    // displacing would tear the mesh open there.
    weldVertices(0); // along the borders of the voxels
}

} // namespace KUtils
