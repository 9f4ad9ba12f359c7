// Kelo::KLMeshFile and Kelo::KLMeshFileInfo: the modeller's faces into a proxy file, and its preview back.

#include "ruby/embedded/scripts.h"
#include "ruby/modules/lists.h"
#include "ruby/modules/modules.h"
#include "scenedata/export/kelo_mesh_file.h"

#include <algorithm>

using namespace KUtils;
using namespace OrlKeloCore;
using ruby::Value;

namespace {

// --- KLMeshFileInfo

void initializeInfo(ProxyExportSettings& info) {
    // When askProxyExportSettings gives nothing, the object holds default settings instead, so the
    // getters and save can work with it either way.
    info = askProxyExportSettings().value_or(ProxyExportSettings());
}
std::wstring getOutputPath(ProxyExportSettings& info) { return info.path; }
int getExportMethod(ProxyExportSettings& info) { return info.exportMethod; }

// Changes the path alone and tests nothing: true comes back for every path, and an unusable one
// shows only when save writes to it.
bool setOutputPath(ProxyExportSettings& info, std::wstring path) {
    info.path = std::move(path);
    return true;
}

// --- KLMeshFile

void initializeFile(KeloMeshFile&) {}

// With a count of 3, the indices 0 to 2 pass while 3 and -1 fail; an empty table passes. Tables
// are indexed without further tests once this has answered true.
bool areIndicesBelow(const IntTable& indices, int count) {
    return std::all_of(indices.begin(), indices.end(),
                       [&](int index) { return index >= 0 && index < count; });
}

// The raise leaves addMesh before its last line, so a mesh that fails a check is never added to
// the file.
void checkMesh(bool good, const char* fault) {
    if (!good) ruby::raise(rb_eArgError, std::string("[KLMeshFile::addMesh] -- ") + fault);
}

// A face's front is where its normals point.
void windLikeNormals(IntTable& faces, const VectorTable& points, const VectorTable& normals) {
    // The step of three needs a whole number of faces, and normals are looked up by vertex index;
    // addMesh sees to both beforehand. Take the points (0,0,0), (1,0,0), (0,1,0) with normals
    // (0,0,1), mirrored in x: the second point becomes (-1,0,0), front becomes (0,0,-1) and the
    // dot product is -3, so the face 0 1 2 turns into 0 2 1. A product of zero leaves the face as
    // it is.
    for (int* face = faces.begin(); face != faces.end(); face += 3) {
        const Vector front = cross(points[face[1]] - points[face[0]], points[face[2]] - points[face[0]]);
        if (dot(front, normals[face[0]] + normals[face[1]] + normals[face[2]]) < 0)
            std::swap(face[1], face[2]);
    }
}

// The channel takes the mesh's faces as they stand, so this must come after windLikeNormals;
// otherwise texture corners and mesh corners would differ in order. Coordinates go by vertex
// index, hence one for each vertex at least, though an empty list passes too.
void addMapChannel(KeloMeshData& mesh, int number, const VectorTable& uvws) {
    checkMesh(uvws.count() == 0 || uvws.count() >= mesh.vertices->table().count(),
              "too few texture coordinates");
    const auto channel = std::make_shared<GeomMapChannel>(number);
    channel->tverts->table() = uvws;
    channel->faces->table() = mesh.faces->table();
    mesh.map_channels->add(channel);
}

// The unnamed parameter is not used but counts as an argument on the Ruby side, so dropping it
// would shift all those after it. Normals that are absent or empty mean a mesh without normals.
// Material ids differ: a list that is present but empty fails as soon as there is one face.
void addMesh(KeloMeshFile& file, Value, VectorListHolder& vertices, IntListHolder& faces,
             VectorListHolder& normals, VectorTableHolder& uvw1, VectorTableHolder& uvw2,
             IntListHolder& materialIds, Value transform) {
    const Transform placement = transform.isNil() ? Transform::identity() : transform.as<Transform>();
    const bool hasNormals = normals.list && normals.items().count() > 0;
    const auto mesh = std::make_shared<KeloMeshData>();
    mesh->setup(true, false, materialIds.list.has_value(), hasNormals);

    // The reference binds to the mesh's table once that has been assigned, so the loop moves the
    // points there.
    VectorTable& points = mesh->vertices->table() = vertices.items();
    for (Vector& point : points) point = placement * point;
    // The division drops an incomplete last face: 8 corners give 2 faces, and the table is cut to
    // 6. The index check must precede windLikeNormals, which uses the corners to reach into points
    // and normals.
    const int faceCount = faces.items().count() / 3;
    IntTable& corners = mesh->faces->table() = faces.items();
    corners.setCount(3 * faceCount);
    checkMesh(areIndicesBelow(corners, points.count()), "a face names a vertex that is not there");

    if (hasNormals) {
        VectorTable& directions = mesh->normals->table() = normals.items();
        checkMesh(directions.count() >= points.count(), "too few normals");
        for (Vector& normal : directions) normal = placement.m * normal;
        windLikeNormals(corners, points, directions);
    }
    if (materialIds.list) {
        IntTable& ids = mesh->face_mtlIDs->table() = materialIds.items();
        checkMesh(ids.count() >= faceCount, "too few material ids");
        // Surplus ids go, which leaves exactly one for each face.
        ids.setCount(faceCount);
    }
    addMapChannel(*mesh, 1, uvw1.items);
    addMapChannel(*mesh, 2, uvw2.items);
    file.addMesh(mesh);
}

// A nil answer does not prove a failure: a file that was written without answersWithPath set gives
// nil as well.
Value save(KeloMeshFile& file, ProxyExportSettings& info) {
    const bool written = file.save({info.path, info.fixesPreviewFaces != 0, info.previewFaces});
    return written && info.answersWithPath ? Value(info.path) : Value();
}

// The dialog opens only if no path was given. An empty path never gets to file.load and gives nil,
// as does a load that fails.
Value load(KeloMeshFile& file, Value given) {
    const FileDialog dialog{L"Choose a KLMesh...", L"ImportProxyObjectDialog", L"Kelo Mesh files (*.KLMesh)",
                            true};
    const std::wstring path = given.isPresent() ? given.as<std::wstring>() : browseForFile(dialog);
    return !path.empty() && file.load(path) ? Value(path) : Value();
}

Value addPreviewMeshToEntitiesObject(KeloMeshFile& file, Value entities) {
    if (!entities.isKindOf(Value::constant("Dizuruze::Entities")))
        ruby::raise(rb_eArgError,
                    "[KLMeshFile::addPreviewMeshToEntitiesObject] -- parameter 'entities' is not a "
                    "Dizuruze::Entities object");
    // The tables below belong to this mesh, so the pointer is held while Ruby code runs.
    const std::shared_ptr<KeloMeshData> preview = file.getPreviewRecord().data;
    if (!preview || !preview->vertices || !preview->faces) return false;
    const VectorTable& points = preview->vertices->table();
    const IntTable& corners = preview->faces->table();
    // The corners index the array of added points further down. Testing them here means that a bad
    // preview leaves the entities untouched.
    if (!areIndicesBelow(corners, points.count())) return false;

    const Value mesh =
        Value::constant("Geom::PolygonMesh").call("new", {points.count(), corners.count() / 3});
    if (mesh.isNil()) return {};
    // The Ruby mesh numbers its points itself. Place i holds what add_point gave for vertex i, and
    // add_polygon gets that and not the corner's own number.
    const Value added = Value::array();
    for (const Vector& point : points)
        added.push(mesh.call("add_point", {Value::array({point.x, point.y, point.z})}));
    // An incomplete last face is left out: 7 corners give the faces at 0 and 3.
    for (int i = 0; i + 2 < corners.count(); i += 3)
        mesh.call("add_polygon", {added[corners[i]], added[corners[i + 1]], added[corners[i + 2]]});
    entities.call("fill_from_mesh", {mesh});
    return true;
}

Value makeDefaultMultiMaterial(KeloMeshFile& file, std::wstring name) {
    std::map<int, std::wstring> slots;
    return file.makeDefaultMultiMaterial(slots, L"_ID_") ? Value(populateMultiMaterial(name, slots))
                                                         : Value();
}

// Lenient by design of its tests: anything but an array gives an empty map, and an entry that is
// not a pair led by a string is skipped. A name that comes twice keeps its last id, so [["Wood",
// 4], 5, ["Wood", 7]] gives Wood 7.
std::map<std::wstring, int> readIdsByName(const Value& pairs) {
    std::map<std::wstring, int> ids;
    for (long i = 0; pairs.isExactly(rb_cArray) && i < pairs.size(); i++) {
        const Value pair = pairs[i];
        if (pair.isExactly(rb_cArray) && pair.size() == 2 && pair[0].isExactly(rb_cString))
            ids[pair[0].as<std::wstring>()] = pair[1].as<int>();
    }
    return ids;
}

// The ids in use become 0, 1, 2, ... Gives the new id of each material that a face uses.
Value cleanMaterialIds(KeloMeshFile& file, Value pairs) {
    const std::map<std::wstring, int> ids = readIdsByName(pairs);
    // The ids in use must be collected before the file renumbers them, since they are compared
    // with the old ids from Ruby. With Wood 4, Glass 9 and Steel 2, faces using 4 and 9, and the
    // changes 4 to 0 and 9 to 1, the answer holds Wood 0 and Glass 1 but no Steel. An id without a
    // change keeps its number.
    std::set<int> used;
    file.collectMaterialIds(used);
    std::map<int, int> changes;
    file.cleanMaterialIds(changes);
    const Value newIds = ruby::protect([] { return rb_hash_new(); });
    for (const auto& [name, id] : ids)
        if (used.contains(id)) newIds.call("[]=", {name, changes.contains(id) ? changes[id] : id});
    return newIds;
}

} // namespace

void defineProxyMeshes(const ruby::Module& kelo) {
    ruby::Class<KeloMeshFile>(kelo, "KLMeshFile")
        .method<initializeFile>("initialize")
        .method<addMesh>("addMesh")
        .method<save>("save")
        .method<load>("load")
        .method<addPreviewMeshToEntitiesObject>("addPreviewMeshToEntitiesObject")
        .method<makeDefaultMultiMaterial>("makeDefaultMultiMaterial")
        .method<cleanMaterialIds>("cleanMaterialIds");
    // save converts its second argument through this class, so it accepts no object until the
    // class has been defined.
    ruby::Class<ProxyExportSettings>(kelo, "KLMeshFileInfo")
        .method<initializeInfo>("initialize")
        .method<getOutputPath>("getOutputPath")
        .method<getExportMethod>("getExportMethod")
        .method<setOutputPath>("setOutputPath");
}
