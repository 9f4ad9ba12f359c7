// How a mesh reads its parameters, what it finds wrong with them, and how it stays usable all the same.

#include "geometry/mesh/mesh_info.h"

#include <sdk/progress/progress_callback.h>

#include <numeric>

using namespace KUtils;

namespace {

// Returns nothing for a parameter that is a single value. Where the parameter keeps a list of vectors, the
// result is that list, not a copy.
VectorList readVectors(KeloPluginParameter* param, double time) {
    const int count = param ? param->getCount(time) : 0;
    if (count <= 0) return {};
    VectorList list = param->getVectorList(time);
    // An empty list here means that the values can be had one by one only, so they are copied
    // below.
    if (list) return list;
    Vector* items = list.alloc(count);
    for (int i = 0; i < count; i++) items[i] = param->getVector(i, time);
    return list;
}

// Follows readVectors: empty for a null parameter or a count of zero or less, else the parameter's
// list if it gives one, else a copy.
IntList readInts(KeloPluginParameter* param, double time) {
    const int count = param ? param->getCount(time) : 0;
    if (count <= 0) return {};
    IntList list = param->getIntList(time);
    if (list) return list;
    int* items = list.alloc(count);
    for (int i = 0; i < count; i++) items[i] = param->getInt(i, time);
    return list;
}

// Reads three indices for each face, from a list of ints or of vectors.
IntList readTriples(KeloPluginParameter* param, double time) {
    const int count = param ? param->getCount(time) : 0;
    if (count <= 0) return {};
    // Ints lie flat, three to a face. In the other case each element is a vector that holds a
    // whole triple.
    if (param->getIntList(time) || param->getType(0, time) == paramtype_int) {
        const IntList list = readInts(param, time);
        const int triples = list.count() / 3;
        if (!triples) return {};
        // An exact list is passed on without copying. Otherwise the rest is cut off: 8 numbers
        // give 2 triples, and the last 2 are dropped.
        if (list.count() == 3 * triples) return list;
        IntList whole;
        std::copy_n(list.data(), 3 * triples, whole.alloc(3 * triples));
        return whole;
    }
    // Beyond this, 3 * count would overflow an int.
    if (count > INT32_MAX / 3) return {};
    IntList list;
    int* items = list.alloc(3 * count);
    for (int i = 0; i < count; i++) {
        const Vector triple = param->getVector(i, time);
        for (int k = 0; k < 3; k++) {
            // Converting NaN or too large a float to int is undefined. NaN fails the comparison as
            // well, and both become -1, which isBelow rejects for any count.
            const bool fits = std::abs(triple[k]) < 0x1p31f;
            items[3 * i + k] = fits ? int(triple[k]) : -1;
        }
    }
    return list;
}

// As an unsigned number a negative index is larger than any count, so one comparison checks both
// ends: -1 becomes 4294967295.
bool isBelow(int index, int count) { return unsigned(index) < unsigned(count); }
bool hasBadIndex(const IntList& list, int count) {
    // Without an early end the compiler can test several indices at a time, and a good list is read to its
    // end anyway.
    bool bad = false;
    for (int index : list) bad |= !isBelow(index, count);
    return bad;
}

// Triangles with a bad corner become points; the parameter's list stays as it is.
void repairTriples(IntList& list, int count) {
    IntList good;
    int* items = good.alloc(list.count());
    // Reads three indices at a time, so the list has to hold whole triples, as those from
    // readTriples do.
    for (int i = 0; i < list.count(); i += 3) {
        const int* triple = list.data() + i;
        const bool valid =
            isBelow(triple[0], count) && isBelow(triple[1], count) && isBelow(triple[2], count);
        // Three equal indices make a triangle without area, and the faces after it keep their
        // numbers. Index 0 must exist, so callers make sure first that count is not zero.
        for (int k = 0; k < 3; k++) items[i + k] = valid ? triple[k] : 0;
    }
    list = good;
}

// Takes out what is no finite number, and gives indices to it a value that no list has. Returns whether there
// was any.
bool dropInfinite(VectorList& values, IntList& triples) {
    const auto isFinite = [](const Vector& v) { return std::isfinite(v.lengthSqr()); };
    if (std::ranges::all_of(values, isFinite)) return false;
    const Vector* good = std::ranges::find_if(values, isFinite);
    // The first finite vector fills the gaps, so the list keeps its length and the other indices
    // stay right. If none is finite, a default Vector does.
    const Vector instead = good == values.end() ? Vector() : *good;
    VectorList kept;
    IntList marked;
    std::ranges::transform(values, kept.alloc(values.count()),
                           [&](const Vector& v) { return isFinite(v) ? v : instead; });
    // Indices that were out of range become -1 here too. The range test has to come first, as it
    // guards the access to values[i].
    std::ranges::transform(triples, marked.alloc(triples.count()),
                           [&](int i) { return isBelow(i, values.count()) && isFinite(values[i]) ? i : -1; });
    // Replaced only now, because marking the triples had to look at the old values.
    values = kept;
    triples = marked;
    return true;
}

} // namespace

// Reads the parameters once; further calls return at once while the updated flag is set. Faces are
// read before normals and channels, whose counts are compared with theirs, and settleLists comes
// last because it repairs what was read. Without a sink the same repairs happen silently.
void DefMeshInfo::update(ProgressCallback* sink, double wanted) {
    if (!beginUpdate()) return;
    const double base = params.velocityBaseTime;
    // With velocities and a wanted time after the base time, everything is read at the base time
    // and the vertices are moved on from there. For base 10 and wanted 10.5, each vertex shifts by
    // half its velocity. A wanted time before the base is read directly.
    const bool moves = params.velocities && wanted - base > 0 && params.velocities->getCount(base) >= 1;
    const double t = moves ? base : wanted;

    readVertices(t, moves ? wanted - base : 0);
    readFaces(sink, t);
    readNormals(sink, t);
    readChannels(sink, t);
    edgeVisibility = readInts(params.edgeVisibility, t);
    materialIDs = readInts(params.faceMaterialIDs, t);
    if (sink && materialIDs && materialIDs.count() != faces.count() / 3)
        sink->WarningMsg("Face mtlIDs count (%i) doesn't match face count (%i) for mesh \"%s\"\n",
                         materialIDs.count(), faces.count() / 3, params.meshName);
    settleLists(sink, t);
}

// True means that the old contents are gone and that the caller must now fill the mesh. False
// means that it is filled already, and nothing was touched.
bool DefMeshInfo::beginUpdate() {
    if (updated) return false;
    clear();
    updated = true;
    return true;
}

::MapChannel& DefMeshInfo::addMapChannel(int number, const char* name, VectorList uvws, IntList triples) {
    // The size before emplace_back is the position that the new channel will get, so the name has
    // to be entered first.
    if (name && *name) channelNames.emplace(name, int(channels.size()));
    ::MapChannel& channel = channels.emplace_back();
    channel.channel = number;
    channel.name = name;
    // A channel without uvws still takes its place in the list, with its number and name but no
    // data.
    if (!uvws.count()) return channel;
    channel.vertexList = uvws;
    // The raw pointers lead into the lists stored beside them. Whoever replaces such a list must
    // set its pointer again.
    channel.vertices = uvws.data();
    channel.vertexCount = uvws.count();
    channel.faceList = triples;
    channel.faces = triples.data();
    channel.faceCount = triples.count() / 3;
    return channel;
}

// Takes finished lists in place of parameters and sends them through the same repairs as update.
// It neither clears the mesh nor sets the updated flag.
void DefMeshInfo::setLists(const Lists& lists, ProgressCallback* sink, double t) {
    vertices = lists.vertices;
    normals = lists.normals;
    faces = lists.faces;
    faceNormals = lists.faceNormals;
    materialIDs = lists.materialIDs;
    edgeVisibility = lists.edgeVisibility;
    settleLists(sink, t);
}

void DefMeshInfo::settleLists(ProgressCallback* sink, double t) {
    // Must run before the index check, which finds its marks. If vertex 5 is infinite, face (4, 5,
    // 6) becomes (4, -1, 6) here and (0, 0, 0) in repairTriples. It stands before the test of sink
    // so that it also runs without one.
    if (dropInfinite(vertices, faces) && sink)
        sink->WarningMsg("Some vertices of mesh \"%s\" are no finite numbers: it lacks their faces.\n",
                         params.meshName);
    // Without vertices there is nothing that a face could show.
    if (!vertices)
        faces.freeMem();
    else if (hasBadIndex(faces, vertices.count()))
        repairTriples(faces, vertices.count());
    faceCount = faces.count() / 3;
    // Normals without indices of their own go by vertex. The faces are repaired by now, so no bad
    // vertex index is carried over.
    if (normals && !faceNormals) faceNormals = faces;
    if (dropInfinite(normals, faceNormals) && sink)
        sink->WarningMsg("Some normals of mesh \"%s\" are no finite numbers: their faces look flat.\n",
                         params.meshName);
    // Needs the repaired faces and faceCount, as it goes through all faces and may ask for the
    // normal of their planes.
    repairNormals();

    // Comes after faceNormals may have been taken from faces. If vertex 7 is welded to 3, a face
    // then uses position 3 but still normal 7, so welding does not merge normals.
    if (params.weldThreshold) weldVertices(params.weldThreshold->getFloat(0, t));
    // Both settings are on when their parameter is missing.
    smoothUVBorders = !params.smoothUVBorders || params.smoothUVBorders->getBool(0, t);
    smoothUV = !params.smoothUV || params.smoothUV->getBool(0, t);
    if (params.firstPolygonVertices) firstPolygonVertices = params.firstPolygonVertices->getIntList(t);
    // Only vertices that a face uses count, so stray ones do not widen the box. By now all indices
    // are in range.
    box = {};
    for (int index : faces) box.add(vertices[index]);
}

void DefMeshInfo::readVertices(double t, double passed) {
    vertices = readVectors(params.vertices, t);
    if (!passed || !vertices) return;
    const VectorList velocities = readVectors(params.velocities, t);
    // A new list, because the one in vertices may be the parameter's own. Vertices beyond the end
    // of the velocities stay where they are.
    VectorList moved;
    Vector* items = moved.alloc(vertices.count());
    for (int i = 0; i < vertices.count(); i++) {
        items[i] = vertices[i];
        if (i < velocities.count()) items[i] += velocities[i] * float(passed);
    }
    vertices = moved;
}

void DefMeshInfo::readFaces(ProgressCallback* sink, double t) {
    faces = readTriples(params.faces, t);
    // The test for a remainder makes sense for numbers alone; a vector is a full triple by itself.
    const bool areNumbers = params.faces && params.faces->getType(0, t) == paramtype_int;
    if (sink && areNumbers && params.faces->getCount(t) % 3)
        sink->WarningMsg("The faces of mesh \"%s\" are not all triangles, which take 3 numbers each.\n",
                         params.meshName);
    // Reports but changes nothing, as does readNormals. The repairs follow in settleLists, whether
    // or not there is a sink.
    if (sink && hasBadIndex(faces, vertices.count()))
        sink->WarningMsg("Face vertex index out of range for mesh \"%s\".\n", params.meshName);
}

void DefMeshInfo::readNormals(ProgressCallback* sink, double t) {
    normals = readVectors(params.normals, t);
    faceNormals = readTriples(params.faceNormals, t);
    if (!sink || !faceNormals) return;
    if (hasBadIndex(faceNormals, normals.count()))
        sink->WarningMsg("There are out of range face normal vertices for mesh \"%s\"\n", params.meshName);
    if (faceNormals.count() / 3 != faces.count() / 3)
        sink->WarningMsg("Face normals count (%i) doesn't match face count (%i) for mesh \"%s\"\n",
                         faceNormals.count() / 3, faces.count() / 3, params.meshName);
}

// A face whose normals are missing, or have bad indices, gets the normal of its plane.
void DefMeshInfo::repairNormals() {
    // Nothing to do without indices, or when they are good and reach all faces; surplus ones may
    // stay. If there are indices but no normals at all, every index is bad and each face becomes
    // flat.
    if (!faceNormals || (faceNormals.count() >= 3 * faceCount && !hasBadIndex(faceNormals, normals.count())))
        return;
    const auto isGood = [&](int face) {
        const int* triple = faceNormals.data() + 3 * face;
        // The length is tested first, so nothing is read for a face beyond the end of the list.
        return 3 * face < faceNormals.count() && isBelow(triple[0], normals.count()) &&
               isBelow(triple[1], normals.count()) && isBelow(triple[2], normals.count());
    };
    // Gathered in a vector because each bad face adds one normal. With 10 normals, the first bad
    // face gets the indices 10, 10, 10 and the next one 11, 11, 11.
    std::vector<Vector> all(normals.begin(), normals.end());
    IntList triples;
    int* items = triples.alloc(3 * faceCount);
    for (int face = 0; face < faceCount; face++) {
        if (isGood(face)) {
            std::copy_n(faceNormals.data() + 3 * face, 3, items + 3 * face);
        } else {
            std::fill_n(items + 3 * face, 3, int(all.size()));
            all.push_back(getGeometricNormal(face));
        }
    }
    std::copy(all.begin(), all.end(), normals.alloc(int(all.size())));
    faceNormals = triples;
}

void DefMeshInfo::readChannels(ProgressCallback* sink, double t) {
    const int count = params.mapChannels ? params.mapChannels->getCount(t) : 0;
    bool smooth = true;
    IntList smoothOnes;
    if (KeloPluginParameter* param = params.smoothDerivatives) {
        // A count of -1 marks a single value, which then holds for all channels. A list instead
        // names the channel numbers that are smooth, and an empty one leaves the default, true.
        if (param->getCount(t) == -1) smooth = param->getBool(0, t);
        smoothOnes = readInts(param, t);
    }
    for (int position = 0; position < count; position++) {
        ::MapChannel& channel = channels.emplace_back();
        channel.channel = -1;
        const ListHandle list = params.mapChannels->openList(position);
        if (list) readChannel(sink, t, position, channel);
        params.mapChannels->closeList(list);
        if (!list) continue;
        channel.smoothDerivatives =
            smoothOnes ? std::count(smoothOnes.begin(), smoothOnes.end(), channel.channel) > 0 : smooth;
        if (!channel.name.empty()) channelNames.emplace(channel.name.c_str(), position);
    }
}

// Reads one channel, whose list the caller has opened.
void DefMeshInfo::readChannel(ProgressCallback* sink, double t, int position, ::MapChannel& channel) {
    KeloPluginParameter& param = *params.mapChannels;
    // In the opened list, item 0 is the channel's number, item 1 its uvws and item 2 its faces.
    // Each inner list is closed before the next is opened, since reads go to the list that is
    // open.
    channel.channel = param.getInt(0, t);
    if (params.mapChannelNames && params.mapChannelNames->getCount(t) > position)
        channel.name = params.mapChannelNames->getString(position, t);

    ListHandle list = param.openList(1);
    channel.vertexList = readVectors(&param, t);
    param.closeList(list);
    channel.vertices = channel.vertexList.data();
    channel.vertexCount = channel.vertexList.count();
    if (!channel.vertexCount) return;

    list = param.openList(2);
    channel.faceList = readTriples(&param, t);
    param.closeList(list);
    // Tested before the repair, which would hide what the warning reports. The repair itself does
    // not depend on the sink.
    const bool bad = hasBadIndex(channel.faceList, channel.vertexCount);
    channel.faceCount = channel.faceList.count() / 3;
    if (sink && channel.faceCount != faces.count() / 3)
        sink->WarningMsg("Texture face count (%i) doesn't match face count (%i) for mesh \"%s\"\n",
                         channel.faceCount, faces.count() / 3, params.meshName);
    if (sink && bad)
        sink->WarningMsg("Face texture vertex index out of range for mesh \"%s\".\n", params.meshName);
    if (bad) repairTriples(channel.faceList, channel.vertexCount);
    // Taken only now, because repairTriples puts a new list in place of the old one.
    channel.faces = channel.faceList.data();
}

// Vertices that lie within the threshold of the first of their group, on every axis, share its index.
void DefMeshInfo::weldVertices(float threshold) {
    // A negative threshold or NaN turns welding off. Zero still joins vertices at exactly the same
    // position.
    if (!(threshold >= 0) || !vertices) return;
    std::vector<int> order(size_t(vertices.count())), target;
    std::iota(order.begin(), order.end(), 0);

    // Sorts the indices along one axis and cuts them into runs, then visits the runs of two or
    // more. The distance counts from a run's first member, not from the neighbour: with threshold
    // 0.1, the values 0, 0.08 and 0.15 give {0, 0.08} and {0.15}. Equal values are ordered by
    // index, so the result is fixed. Sorting needs values without NaN, which dropInfinite has seen
    // to.
    const auto forGroups = [&](auto first, auto end, int axis, const auto& visit) {
        const auto at = [&](int i) { return vertices[i][axis]; };
        std::sort(first, end, [&](int a, int b) { return std::pair(at(a), a) < std::pair(at(b), b); });
        while (first != end) {
            auto next = first + 1;
            while (next != end && at(*next) - at(*first) <= threshold) ++next;
            if (next - first > 1) visit(first, next);
            first = next;
        }
    };
    // The y pass reorders indices inside one x group, and the z pass inside one y group, so the
    // outer runs keep their bounds.
    forGroups(order.begin(), order.end(), 0, [&](auto x, auto xEnd) {
        forGroups(x, xEnd, 1, [&](auto y, auto yEnd) {
            forGroups(y, yEnd, 2, [&](auto z, auto zEnd) {
                // Filled at the first group, so a mesh with nothing to weld keeps its faces as
                // they are.
                if (target.empty()) {
                    target.resize(order.size());
                    std::iota(target.begin(), target.end(), 0);
                }
                // A vertex lies in one innermost group at most, and the first of a group points to
                // itself. One lookup is therefore enough, without following chains.
                for (auto i = z + 1; i != zEnd; ++i) target[size_t(*i)] = *z;
            });
        });
    });
    if (target.empty()) return;
    // Holds the old indices while faces gets new memory. The vertices themselves stay in their
    // list; just the faces stop using the welded ones.
    const IntList old = faces;
    int* items = faces.alloc(old.count());
    for (int i = 0; i < old.count(); i++) items[i] = target[size_t(old[i])];
}
