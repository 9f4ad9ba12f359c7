/*
 * Creates, fills, copies and stores the lists of one mesh. setup() decides which lists exist, and
 * has to come before the adding methods, which drop what they get for a null list. serialize() and
 * deserialize() go through the lists in one fixed order, so a change to one needs the same change
 * in the other.
 */
#include "scenedata/export/kelo_mesh_data.h"

namespace OrlKeloCore {

namespace {

template<class Param> void makeIf(bool wanted, std::shared_ptr<Param>& param, const char* name) {
    param = wanted ? std::make_shared<Param>(name) : nullptr;
}

template<class Param> std::shared_ptr<Param> copyOf(const std::shared_ptr<Param>& param) {
    return param ? std::make_shared<Param>(*param) : nullptr;
}

template<class T>
void append(const std::shared_ptr<DefSerialListParam<T>>& list, std::initializer_list<T> items) {
    if (!list) return;
    // With 1000 items in a full table and 3 to add, the count goes to 1503 and back to 1000, which
    // leaves room for the next 500 or so.
    KUtils::Table<T>& table = list->table();
    // A table grows by a fixed step, which would copy a large mesh again and again.
    if (const int count = table.count(); count + int(items.size()) > table.getCapacity()) {
        table.setCount(count + count / 2 + int(items.size()));
        table.setCount(count);
    }
    for (const T& item : items) table.append(item);
}

} // namespace

void KeloMeshData::setup(bool withMapChannels, bool withFaceNormals, bool withFaceMtlIDs, bool withNormals) {
    makeIf(true, vertices, "vertices");
    makeIf(true, faces, "faces");
    makeIf(withMapChannels, map_channels, "map_channels");
    makeIf(withFaceNormals, face_normals, "face_normals");
    makeIf(withFaceMtlIDs, face_mtlIDs, "face_mtlIDs");
    makeIf(withNormals, normals, "normals");
}

std::shared_ptr<KeloMeshData> KeloMeshData::clone() const {
    auto copy = std::make_shared<KeloMeshData>();
    // Asks for normals in any case: the empty list made here remains if the source has none. The
    // other lists are replaced by copies below, or by null where the source has null.
    copy->setup(map_channels != nullptr, false, false, true);
    copy->name = name;
    copy->vertices = copyOf(vertices);
    copy->faces = copyOf(faces);
    copy->face_normals = copyOf(face_normals);
    copy->face_mtlIDs = copyOf(face_mtlIDs);
    if (normals) copy->normals = copyOf(normals);
    for (int i = 0; map_channels && i < map_channels->getCount(0); i++) {
        const std::shared_ptr<GeomMapChannel> channel = map_channels->getChannel(i);
        // A null channel is added as null, so the channels keep their positions.
        copy->map_channels->add(channel ? channel->clone() : nullptr);
    }
    return copy;
}

void KeloMeshData::addVertex(const KUtils::Vector& p) { append(vertices, {p}); }
void KeloMeshData::addNormal(const KUtils::Vector& normal) { append(normals, {normal}); }
void KeloMeshData::addFaceNormal(int a, int b, int c) { append(face_normals, {a, b, c}); }
void KeloMeshData::addFace(int a, int b, int c) { append(faces, {a, b, c}); }
void KeloMeshData::addFaceMtlID(int id) { append(face_mtlIDs, {id}); }

bool KeloMeshData::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(1));
    // The first list that fails ends the writing, and the result is false.
    return writeOptionalParam(archive, vertices) && writeOptionalParam(archive, normals) &&
           writeOptionalParam(archive, faces) && writeOptionalParam(archive, face_normals) &&
           writeOptionalParam(archive, face_mtlIDs) && writeOptionalParam(archive, map_channels);
}

bool KeloMeshData::deserialize(QuickArchive& archive) {
    if (archive.take<uint32_t>() != versionWord(1)) return false;
    // Cleared only after the version has matched: a wrong version leaves the old lists alone,
    // while a failure further on cannot leave old lists beside new ones.
    vertices = normals = nullptr;
    faces = face_normals = face_mtlIDs = nullptr;
    map_channels = nullptr;
    return readOptionalParam(archive, vertices, "vertices") &&
           readOptionalParam(archive, normals, "normals") && readOptionalParam(archive, faces, "faces") &&
           readOptionalParam(archive, face_normals, "face_normals") &&
           readOptionalParam(archive, face_mtlIDs, "face_mtlIDs") &&
           readOptionalParam(archive, map_channels, "map_channels");
}

} // namespace OrlKeloCore
