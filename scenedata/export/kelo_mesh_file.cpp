/*
 * Keeps a list of mesh records and converts them to and from voxels, whose channels hold plain
 * arrays of vertices, indices, normals, map coordinates and texts. load() fills the list from a
 * file. save() works on a copy of the list: it drops old previews, samples a new preview from the
 * whole meshes, cuts the large ones into pieces and puts the preview last. exportVoxel() is also
 * the check of a mesh's indices, on which the cutting relies. The material functions at the end
 * gather the IDs of all geometry records and renumber them without gaps.
 */
#include "scenedata/export/kelo_mesh_file.h"

#include "scenedata/klmesh/mesh_file.h"
#include "sdk/text/wide_text.h"

#include <numeric>
#include <ranges>
#include <unordered_map>

using namespace KUtils;

namespace OrlKeloCore {

namespace {

// A null list gives an empty span, so callers need not tell a missing list from an empty one. The
// span points into the table and may go stale when that grows.
template<class T> std::span<T> itemsOf(const std::shared_ptr<DefSerialListParam<T>>& list) {
    return list ? std::span(list->table().data(), size_t(list->table().count())) : std::span<T>();
}

template<class T, class From> void assign(DefSerialListParam<T>& list, std::span<From> items) {
    // Counts in bytes, because the two element types may differ: ten IndexTriple become thirty
    // ints.
    list.table().setCount(int(items.size_bytes() / sizeof(T)), 1);
    // An empty span may have a null pointer, which memcpy must not get even for zero bytes.
    if (!items.empty()) std::memcpy(list.table().data(), items.data(), items.size_bytes());
}

// Indices that make no full face are not counted: seven of them give two faces.
int countFaces(const KeloMeshData* data) { return data ? int(itemsOf(data->faces).size() / 3) : 0; }

StaticBox boxOf(const KeloMeshData& data) {
    StaticBox box;
    for (const Vector& p : itemsOf(data.vertices)) box.add(p);
    return box;
}

// A list of vectors, and the indices into it of each face.
struct IndexedList {
    // A list usually has one value a vertex. Values beyond that are written only if a face needs one of them.
    IndexedList(std::span<const Vector> all, std::span<const int> triples, size_t vertexCount,
                size_t faceCount)
        : values(all), indices(triples.first(std::min(triples.size(), 3 * faceCount))) {
        // The highest index plus one is the number of values that the faces need. Through
        // uint32_t, an index of -1 becomes 4294967295, far beyond any usual list, and so makes the
        // list invalid instead of slipping through as a small number.
        size_t needed = 0;
        for (int index : indices) needed = std::max(needed, size_t(uint32_t(index)) + 1);
        // There must be three indices for each face. Surplus ones were cut off above and do no
        // harm, but too few make the list invalid.
        valid = indices.size() == 3 * faceCount && needed <= all.size();
        // With 100 vertices and 250 normals, a highest index of 99 keeps the first 100 normals. An
        // index of 100 needs 101 values, so all 250 stay.
        if (needed <= vertexCount) values = all.first(std::min(all.size(), vertexCount));
    }
    void addValues(MeshVoxel& voxel, int id, int indexID) const {
        // indexID names the channel with the indices into these values. addIndices() must be
        // called with that same id, or the values have no faces.
        voxel.addChannel(id, indexID, channelPerVertex, values);
    }
    void addIndices(MeshVoxel& voxel, int id) const {
        voxel.addChannel(
            {sizeof(IndexTriple), uint32_t(indices.size() / 3), uint16_t(id), vertexChannel, channelPerFace},
            indices.data());
    }

    std::span<const Vector> values;
    std::span<const int> indices;
    bool valid;
};

void addFaceInfo(MeshVoxel& voxel, std::span<const int> materialIDs, size_t faceCount) {
    std::vector<FaceInfo> infos(faceCount);
    for (size_t face = 0; face < faceCount; face++) {
        // Faces beyond the end of the list get ID 0, as in takePiece(). The ID is stored twice,
        // once shifted into the upper 16 bits: 3 becomes 196608 there and stays 3 in the last
        // field.
        const int id = face < materialIDs.size() ? materialIDs[face] : 0;
        infos[face] = {0, uint32_t(id) << 16, id};
    }
    voxel.addChannel<FaceInfo>(faceInfoChannel, faceChannel, channelFaceInfo, infos);
}

void addTexts(MeshVoxel& voxel, int id, const std::vector<std::string>& texts) {
    std::string all;
    // "ab" and "c" become five bytes, a zero after each text. splitTexts() undoes this, so a text
    // with a zero inside would come back as two.
    for (const std::string& text : texts) all += text + '\0';
    if (!all.empty()) voxel.addChannel<char>(id, noChannel, channelBytes, all);
}

// Leaves out channels without coordinates. False if a channel has a wrong number or wrong indices.
bool addMapChannels(MeshVoxel& voxel, DefGeomMapChannel& channels, size_t vertexCount, size_t faceCount) {
    for (int i = 0; i < channels.getCount(0); i++) {
        const std::shared_ptr<GeomMapChannel> channel = channels.getChannel(i);
        if (!channel || !isAmong(channel->number, 0, mostMapChannels)) return false;
        // Map faces are matched with the mesh's own faces, so a channel needs three indices for
        // each of those, whatever its number of coordinates.
        const IndexedList uvws(itemsOf(channel->tverts), itemsOf(channel->faces), vertexCount, faceCount);
        if (uvws.values.empty()) continue;
        if (!uvws.valid) return false;
        uvws.addValues(voxel, mapVertexChannels + channel->number, mapFaceChannels + channel->number);
        uvws.addIndices(voxel, mapFaceChannels + channel->number);
    }
    return true;
}

std::vector<std::shared_ptr<GeomMapChannel>> readMapChannels(const MeshVoxel& voxel) {
    std::vector<std::shared_ptr<GeomMapChannel>> channels;
    for (const MeshChannel& stored : voxel.getChannels()) {
        if (!isAmong(stored.id, mapVertexChannels, mostMapChannels)) continue;
        const int number = stored.id - mapVertexChannels;
        // The coordinates of map channel 2 lie at mapVertexChannels + 2 and its faces at
        // mapFaceChannels + 2. Coordinates without faces are passed over.
        const std::span<const IndexTriple> faces = voxel.get<IndexTriple>(mapFaceChannels + number);
        if (faces.empty()) continue;
        GeomMapChannel& channel = *channels.emplace_back(std::make_shared<GeomMapChannel>(number));
        assign(*channel.tverts, stored.getElements<Vector>());
        assign(*channel.faces, faces);
    }
    return channels;
}

// Splits a list of texts that each end with a zero byte.
std::vector<std::string> splitTexts(std::span<const std::byte> bytes) {
    std::vector<std::string> texts;
    std::string_view rest(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    // Text after the last zero is dropped: the bytes of "ab", a zero and "c" give "ab" alone.
    for (size_t end; (end = rest.find('\0')) != rest.npos; rest.remove_prefix(end + 1))
        texts.emplace_back(rest.substr(0, end));
    return texts;
}

double previewShare(int faceCount, const MeshExportSettings& settings) {
    // Each mesh gets its part of a total: for 10000 preview faces, a mesh with 3000 of 90000 faces
    // gets 333.3, rounded up to 334. The least is 2, and a total of 0 counts as 1 to avoid
    // dividing by zero.
    if (settings.fixedPreviewFaces) {
        const double total = double(std::max<int64_t>(settings.totalFaceCount, 1));
        return std::max(std::ceil(double(settings.previewFaceCount) * faceCount / total), 2.0);
    }
    // Up to 100 faces the share is the whole mesh. Beyond that, the count is divided by its cube
    // root, cut to a whole number: 1000000 faces give 10000. The rule has a step at its start, as
    // 101 faces are divided by 4 and give 25.
    const double digits = std::log10(faceCount);
    return digits <= 2 ? faceCount : faceCount / int(std::pow(10, digits / 3));
}

// Copies a face into the preview, with vertices of its own.
void copyFace(const KeloMeshData& source, int face, KeloMeshData& preview) {
    const std::span<const Vector> vertices = itemsOf(source.vertices);
    const std::span<const int> corners = itemsOf(source.faces).subspan(3 * size_t(face), 3);
    // A face with an index out of range is left out. A negative index turns into a huge size_t and
    // fails the same test.
    if (std::ranges::any_of(corners, [&](int vertex) { return size_t(vertex) >= vertices.size(); })) return;
    // Taken before the vertices are added: if the preview has 6, the new face is 6, 7, 8.
    const int first = int(itemsOf(preview.vertices).size());
    for (int vertex : corners) preview.addVertex(vertices[size_t(vertex)]);
    preview.addFace(first, first + 1, first + 2);
}

// Splits faces into groups that lie close together, and visits each. A group has `most` faces at most.
template<class Visit>
void forGroups(std::span<int> faces, size_t most, const std::vector<Vector>& centres, const Visit& visit) {
    // `most` must be at least 1, or the halving would not end. 600000 faces with a limit of 250000
    // are halved twice, into four groups of 150000.
    if (faces.size() <= most) return visit(faces);
    StaticBox box;
    for (int face : faces) box.add(centres[size_t(face)]);
    const Vector size = Vector(box.max) - Vector(box.min);
    // Cuts across the longest side of the box around the centres, which keeps the groups compact.
    // If sides are equal, x goes before y and y before z.
    const int axis = size.x >= std::max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;
    const size_t half = faces.size() / 2;
    // Only parts the faces at the middle one, which is cheaper than sorting them. It reorders the
    // caller's list, so a face is known by its number and not by its place.
    std::ranges::nth_element(faces, faces.begin() + ptrdiff_t(half), {},
                             [&](int face) { return centres[size_t(face)][axis]; });
    forGroups(faces.first(half), most, centres, visit);
    forGroups(faces.subspan(half), most, centres, visit);
}

// Copies the indices of some faces, and only the values that these need.
void takeFaces(std::span<const int> faces, std::span<const Vector> values, std::span<const int> indices,
               DefSerialVectorListParam& outValues, DefSerialIntListParam& outIndices) {
    std::unordered_map<int, int> numbers;
    std::vector<Vector> taken;
    std::vector<int> renumbered;
    for (int face : faces)
        for (int index : indices.subspan(3 * size_t(face), 3)) {
            // An index seen before keeps its first number, since emplace changes nothing then.
            // Indices 7, 9, 7 take two values and become 0, 1, 0.
            const auto [known, isNew] = numbers.emplace(index, int(taken.size()));
            if (isNew) taken.push_back(values[size_t(index)]);
            renumbered.push_back(known->second);
        }
    assign(outValues, std::span<const Vector>(taken));
    assign(outIndices, std::span<const int>(renumbered));
}

// A mesh of some of the faces. exportVoxel must have accepted the whole: indices are not checked here.
std::shared_ptr<KeloMeshData> takePiece(const KeloMeshData& all, std::span<const int> faces) {
    auto piece = std::make_shared<KeloMeshData>();
    // Without normals the piece gets no normal indices either, as they would point at nothing.
    const bool smooth = !itemsOf(all.normals).empty();
    piece->setup(all.map_channels != nullptr, smooth, all.face_mtlIDs != nullptr, smooth);
    piece->name = all.name;
    const std::span<const int> corners = itemsOf(all.faces), normals = itemsOf(all.face_normals),
                               ids = itemsOf(all.face_mtlIDs);
    takeFaces(faces, itemsOf(all.vertices), corners, *piece->vertices, *piece->faces);
    // Normals without indices of their own follow the corners of the faces, the same choice that
    // exportVoxel() makes.
    if (smooth)
        takeFaces(faces, itemsOf(all.normals), normals.empty() ? corners : normals, *piece->normals,
                  *piece->face_normals);
    if (piece->face_mtlIDs)
        for (int face : faces) piece->addFaceMtlID(size_t(face) < ids.size() ? ids[size_t(face)] : 0);
    for (int i = 0; all.map_channels && i < all.map_channels->getCount(0); i++) {
        // No test for null is needed: addMapChannels() refuses a mesh with a null channel, and so
        // exportVoxel() does too.
        const GeomMapChannel& from = *all.map_channels->getChannel(i);
        // Channels without coordinates must be skipped here, because addMapChannels() passes over
        // them before it checks their indices.
        if (itemsOf(from.tverts).empty()) continue;
        auto channel = std::make_shared<GeomMapChannel>(from.number);
        takeFaces(faces, itemsOf(from.tverts), itemsOf(from.faces), *channel->tverts, *channel->faces);
        piece->map_channels->add(channel);
    }
    return piece;
}

bool hasMaterialIDs(const VoxelRecord& record) {
    // An empty list of IDs counts as having them; a null list does not. Previews and other kinds
    // of record are left out.
    return record.flags == voxelGeometry && record.data && record.data->face_mtlIDs;
}

} // namespace

bool VoxelRecord::operator==(const VoxelRecord& other) const {
    // Compares the data by address, not by content: two equal meshes in separate objects are
    // different records. The name ignores case, the list of names does not.
    return data == other.data && flags == other.flags && Vector(box.min) == Vector(other.box.min) &&
           Vector(box.max) == Vector(other.box.max) && names == other.names &&
           equalIgnoringCase(narrowToWide(name), narrowToWide(other.name));
}

StaticBox KeloMeshFile::getVoxelBBox(int index) {
    if (has(index)) return records[size_t(index)].box;
    StaticBox everything;
    // A new StaticBox is the empty one that boxOf() starts from. With its corners swapped it takes
    // in everything, which is the answer for an index that has no record.
    std::swap(everything.min, everything.max);
    return everything;
}

uint32_t KeloMeshFile::getVoxelFlags(int index) {
    // An unknown index gives -1 as unsigned, 4294967295.
    return uint32_t(has(index) ? records[size_t(index)].flags : -1);
}

MeshVoxel* KeloMeshFile::loadVoxel(int index, uint64_t* bytes, int) {
    std::unique_ptr<MeshVoxel> voxel = has(index) ? exportVoxel(records[size_t(index)]) : nullptr;
    if (!voxel) return nullptr;
    if (bytes) *bytes = voxel->getMemUsage();
    // The file keeps ownership, and the pointer is good until releaseVoxel() gets it. Later
    // additions to the list move the owners but not the voxels. When the result is null, `bytes`
    // is left as it was.
    return handedOut.emplace_back(std::move(voxel)).get();
}

void KeloMeshFile::releaseVoxel(MeshVoxel* voxel, uint64_t* bytes) {
    // The size must be read first, since the next line destroys the voxel.
    if (voxel && bytes) *bytes = voxel->getMemUsage();
    std::erase_if(handedOut, [=](const auto& one) { return one.get() == voxel; });
}

int KeloMeshFile::addVoxelRecord(VoxelRecord record) {
    records.push_back(std::move(record));
    return int(records.size()) - 1;
}

void KeloMeshFile::addMesh(std::shared_ptr<KeloMeshData> data, const char* name,
                           std::vector<std::string> names, const StaticBox* box) {
    if (data)
        addVoxelRecord({data, name ? name : "", box ? *box : boxOf(*data), voxelGeometry, std::move(names)});
}

VoxelRecord KeloMeshFile::getVoxelRecord(int index) const {
    return has(index) ? records[size_t(index)] : VoxelRecord();
}

VoxelRecord KeloMeshFile::getPreviewRecord() const {
    const auto found = std::ranges::find(records, int(voxelPreview), &VoxelRecord::flags);
    return found == records.end() ? VoxelRecord() : *found;
}

int KeloMeshFile::findVoxel(const VoxelRecord& record) const {
    const auto found = std::ranges::find(records, record);
    return found == records.end() ? -1 : int(found - records.begin());
}

std::unique_ptr<MeshVoxel> KeloMeshFile::exportVoxel(const VoxelRecord& record) const {
    // Also refuses a record without data, so the reference below is valid.
    if (!countFaces(record.data.get())) return nullptr;
    const KeloMeshData& data = *record.data;
    const size_t vertexCount = itemsOf(data.vertices).size(), faceCount = size_t(countFaces(&data));
    // Normals without indices of their own use those of the faces.
    const auto& normalIndices = itemsOf(data.face_normals).empty() ? data.faces : data.face_normals;
    const IndexedList places(itemsOf(data.vertices), itemsOf(data.faces), vertexCount, faceCount);
    const IndexedList normals(itemsOf(data.normals), itemsOf(normalIndices), vertexCount, faceCount);
    const bool smooth = !normals.values.empty();
    // Wrong normal indices matter only if there are normals. Here and at the map channels below,
    // one bad list refuses the whole mesh instead of leaving that list out.
    if (!places.valid || (smooth && !normals.valid)) return nullptr;

    auto voxel = std::make_unique<MeshVoxel>();
    places.addValues(*voxel, vertexChannel, faceChannel);
    if (smooth) normals.addValues(*voxel, normalChannel, faceNormalChannel);
    places.addIndices(*voxel, faceChannel);
    if (smooth) normals.addIndices(*voxel, faceNormalChannel);
    if (data.face_mtlIDs) addFaceInfo(*voxel, itemsOf(data.face_mtlIDs), faceCount);
    if (!data.name.empty()) addTexts(*voxel, nameChannel, {data.name});
    addTexts(*voxel, nameListChannel, record.names);
    if (data.map_channels && !addMapChannels(*voxel, *data.map_channels, vertexCount, faceCount))
        return nullptr;
    // Gives -1 for a record that is not in the list, as when cutLargeMeshes() calls this just for
    // the check.
    voxel->index = findVoxel(record);
    return voxel;
}

void KeloMeshFile::importVoxel(const MeshVoxel& voxel, VoxelRecord& out, const StaticBox* box,
                               const int* flags) {
    const auto has = [&](int id) { return !voxel.getBytes(id).empty(); };
    // Without vertices or faces `out` stays as the caller made it.
    if (!has(vertexChannel) || !has(faceChannel)) return;
    const std::vector<std::shared_ptr<GeomMapChannel>> mapChannels = readMapChannels(voxel);
    auto data = std::make_shared<KeloMeshData>();
    // Makes just the lists that the voxel has data for. The steps below rely on the others being
    // null.
    data->setup(!mapChannels.empty(), has(faceNormalChannel), has(faceInfoChannel), has(normalChannel));
    data->name = voxel.getText(nameChannel);
    assign(*data->vertices, voxel.get<Vector>(vertexChannel));
    assign(*data->faces, voxel.get<IndexTriple>(faceChannel));
    if (data->normals) assign(*data->normals, voxel.get<Vector>(normalChannel));
    if (data->face_normals) assign(*data->face_normals, voxel.get<IndexTriple>(faceNormalChannel));
    for (int face = 0; data->face_mtlIDs && face < voxel.getNumFaces(); face++)
        data->addFaceMtlID(voxel.getFaceInfo(face).materialID);
    for (const auto& channel : mapChannels) data->map_channels->add(channel);
    // The indices are stored as read; exportVoxel() checks them when the mesh is turned into a
    // voxel again. A box or flags from the caller go before computed or default ones.
    out = {data, data->name, box ? *box : boxOf(*data), flags ? *flags : int(voxelGeometry),
           splitTexts(voxel.getBytes(nameListChannel))};
}

bool KeloMeshFile::load(const std::wstring& path) {
    DefMeshFile file;
    if (!file.loadFile(wideToUtf8(path).c_str())) return false;
    const auto isEmpty = [&] { // an empty frame has a voxel that is nothing
        return std::ranges::all_of(std::views::iota(0, file.getNumVoxels()),
                                   [&](int i) { return file.getVoxelFlags(i) == 0; });
    };
    // isEmpty() asks the file anew after each change of frame. If the first two frames are empty,
    // loading stops at the third; if all are, the last one stays current.
    for (int frame = 1; frame < file.getNumFrames() && isEmpty(); frame++) file.setCurrentFrame(float(frame));
    for (int i = 0; i < file.getNumVoxels(); i++) {
        const StaticBox box = file.getVoxelBBox(i);
        const int flags = int(file.getVoxelFlags(i));
        // The record is added before anything is read. A voxel without a mesh thus leaves an empty
        // record, and the records keep the order of the file's voxels. The HeldVoxel lives to the
        // end of the statement, long enough for the import.
        importVoxel(*HeldVoxel(file, i), records.emplace_back(), &box, &flags);
    }
    return true;
}

// Cuts large meshes into pieces of a voxel each: rays load only those that they reach, and memory need never
// hold the whole mesh.
void KeloMeshFile::cutLargeMeshes() {
    constexpr int mostFaces = 250'000;
    // The old list is moved out and lives until the loop ends, while `records` is filled again in
    // the same order.
    for (VoxelRecord& record : std::exchange(records, {})) {
        const int faceCount = countFaces(record.data.get());
        // The export is made only for its verdict, because takePiece() does not check indices. A
        // mesh that fails it stays whole.
        if (faceCount <= mostFaces || !exportVoxel(record)) {
            records.push_back(std::move(record));
            continue;
        }
        const std::span<const Vector> vertices = itemsOf(record.data->vertices);
        const std::span<const int> corners = itemsOf(record.data->faces);
        std::vector<int> faces(static_cast<size_t>(faceCount));
        std::iota(faces.begin(), faces.end(), 0);
        std::vector<Vector> centres;
        // The faces are still in order here, so the centre of face n lands at place n. forGroups()
        // relies on that after it has reordered them.
        for (int face : faces) {
            Vector sum;
            for (int vertex : corners.subspan(3 * size_t(face), 3)) sum += vertices[size_t(vertex)];
            // The sum of the corners serves as the centre: it is three times as large, which
            // changes neither the order nor the longest side. Sums that are not finite become
            // zero, since a NaN has no place in an order and would break nth_element.
            centres.push_back(std::isfinite(sum.lengthSqr()) ? sum : Vector());
        }
        forGroups(std::span(faces), mostFaces, centres, [&](std::span<const int> group) {
            const std::shared_ptr<KeloMeshData> piece = takePiece(*record.data, group);
            // Each piece gets a box around its own vertices, smaller than that of the whole, but
            // shares the name, flags and list of names.
            addVoxelRecord({piece, record.name, boxOf(*piece), record.flags, record.names});
        });
    }
}

bool KeloMeshFile::save(const MeshExportSettings& settings) {
    KeloMeshFile file;
    // The copied records share their meshes with this object. That is fine here, because cutting
    // builds new meshes and leaves the shared ones alone.
    file.records = records;
    std::erase_if(file.records, [](const VoxelRecord& record) { return record.flags == voxelPreview; });
    VoxelRecord preview;
    // Must come before the cutting, as a share depends on the size of the mesh. Without a fixed
    // preview size, 1000000 faces give a share of 10000, but four pieces of 250000 would give 4032
    // each, 16128 together. With no records left nothing is written.
    if (!file.makePreviewRecord(preview, settings)) return false;
    file.cutLargeMeshes();
    // Added after the cutting, so that the preview itself stays in one piece.
    file.addVoxelRecord(std::move(preview));
    return file.saveToFile(wideToUtf8(settings.outputPath).c_str());
}

bool KeloMeshFile::makePreviewRecord(VoxelRecord& out, const MeshExportSettings& given) const {
    if (records.empty()) return false;
    MeshExportSettings settings = given;
    // A total given by the caller is kept; 0 means that the faces are counted here.
    if (!given.totalFaceCount)
        for (const VoxelRecord& record : records) settings.totalFaceCount += countFaces(record.data.get());
    out = {std::make_shared<KeloMeshData>(), "preview_voxel", {}, voxelPreview, {}};
    KeloMeshData& preview = *out.data;
    preview.setup(false, false, false, false);
    for (const VoxelRecord& record : records) {
        // The box covers the full records, not just the sampled faces.
        out.box.add(record.box);
        addVoxelToPreview(record.data.get(), preview, settings);
    }
    // Meshes of a single face add nothing above. If there are no others, the preview gets the first one's
    // face.
    for (const VoxelRecord& record : records)
        if (!countFaces(&preview) && countFaces(record.data.get())) copyFace(*record.data, 0, preview);
    return true;
}

// Copies faces of a mesh into the preview, at even steps. A mesh that is tiny beside the preview so far gives
// none.
bool KeloMeshFile::addVoxelToPreview(const KeloMeshData* source, KeloMeshData& preview,
                                     const MeshExportSettings& settings) {
    if (!source || itemsOf(source->faces).size() % 3) return false;
    const int faceCount = countFaces(source);
    // If the preview has 5000 faces so far, a mesh with fewer than 50 gives none. The outcome
    // therefore depends on the order of the records.
    if (faceCount == 0 || faceCount < 0.01 * countFaces(&preview)) return true;
    const double share = previewShare(faceCount, settings), step = share / faceCount;
    for (int face = 0, taken = 0; face < faceCount - 1 && taken < share; face++) {
        // A face is taken where the whole part of step * face rises: with a step of 0.25 these are
        // faces 3, 7, 11 and so on. The loop stops before the last face, so a mesh of 100 faces
        // with a share of 100 gives 99.
        if (int64_t(step * face) == int64_t(step * (face + 1))) continue;
        copyFace(*source, face, preview);
        taken++;
    }
    return true;
}

// The result tells whether a geometry record has a list of IDs, even an empty one, so it can be
// true while no ID was added. IDs already in the set remain.
bool KeloMeshFile::collectMaterialIds(std::set<int>& ids) const {
    for (const VoxelRecord& record : records)
        if (hasMaterialIDs(record))
            std::ranges::copy(itemsOf(record.data->face_mtlIDs), std::inserter(ids, ids.end()));
    return std::ranges::any_of(records, hasMaterialIDs);
}

bool KeloMeshFile::makeDefaultMultiMaterial(std::map<int, std::wstring>& names,
                                            const std::wstring& prefix) const {
    std::set<int> ids;
    collectMaterialIds(ids);
    // A name that the map already has for an ID is kept. With the prefix "Mat", ID 3 becomes
    // "Mat3".
    for (int id : ids) names.emplace(id, prefix + std::to_wstring(id));
    return !ids.empty();
}

int KeloMeshFile::buildMaterialRemap(std::map<int, int>& changes) const {
    std::set<int> ids;
    collectMaterialIds(ids);
    int next = 0;
    // The set is sorted, so the IDs keep their order: 2, 5, 7 become 0, 1, 2 and the result is 3.
    // Of 0, 1, 4 only the change from 4 to 2 is noted. Without any ID the result is -1.
    for (int id : ids) {
        if (id != next) changes[id] = next;
        next++;
    }
    return ids.empty() ? -1 : next;
}

int KeloMeshFile::cleanMaterialIds(std::map<int, int>& changes) {
    // Adds to `changes` without clearing it, so entries that the caller left there are applied as
    // well.
    const int count = buildMaterialRemap(changes);
    std::set<const DefSerialIntListParam*> done; // records may share a list
    for (const VoxelRecord& record : records) {
        // A shared list must be changed once only. With 1 to 0 and 2 to 1, a second pass would
        // turn a 2 that has become 1 into 0.
        if (!hasMaterialIDs(record) || !done.insert(record.data->face_mtlIDs.get()).second) continue;
        // Writes into the mesh itself, so whoever else holds it sees the new IDs.
        for (int& id : itemsOf(record.data->face_mtlIDs))
            if (const auto change = changes.find(id); change != changes.end()) id = change->second;
    }
    return count;
}

} // namespace OrlKeloCore
