/*
 * Lets Ruby scripts build lists of vectors and integers and turns them into the parameters of a
 * static mesh. Scripts fill the named lists and the plain vector tables element by element, then
 * pass them to createMesh. There the tables and the faces are first copied into map channels, and
 * then the named lists' storage moves into the mesh's parameters. A list that was handed over is
 * gone, and using its Ruby object raises an ArgumentError until it is initialised again. The
 * vector tables stay with their holders and can serve another mesh.
 */
#include "ruby/modules/lists.h"

#include "ruby/embedded/render_control.h"
#include "ruby/modules/modules.h"
#include "sdk/params/def_params.h"
#include "sdk/params/nested_params.h"

using namespace KUtils;
using ruby::Value;

// The single way to a list's elements for the methods below, so a holder that was never
// initialised, or whose list a mesh has taken, raises instead of reading an empty optional.
template<class T> Table<T>& ListHolder<T>::items() {
    if (!list) ruby::raise(rb_eArgError, "invalid self");
    return list->items;
}
// The member is defined in this file and not in the header, so the two element types in use are
// instantiated here for others to link to.
template struct ListHolder<Vector>;
template struct ListHolder<int>;

namespace {

template<class T> bool hasIndex(const Table<T>& table, int index) {
    return index >= 0 && index < table.count();
}

// Any index outside the table appends, whatever its value: with 3 elements, index 3, 10 or -1 all
// store the value as element 3.
template<class T> void setOrAppend(Table<T>& table, int index, const T& value) {
    if (hasIndex(table, index))
        table[index] = value;
    else
        table.append(value);
}

template<class T> void resize(Table<T>& table, int count) {
    if (count < 0) ruby::raise(rb_eArgError, "negative count");
    table.setCount(count);
}

template<class T> Value initializeList(ruby::Object<ListHolder<T>> self, std::string name) {
    // Calling `initialize` again replaces the earlier list with an empty one under the new name.
    self.content.list.emplace().name = std::move(name);
    return self.value;
}

// Only createMesh takes a list, and does so by itself: one that it has not taken is freed in any case.
template<class T> void releaseOwnership(ListHolder<T>& self) { self.items(); }
template<class T> void setListCount(ListHolder<T>& self, int count) { resize(self.items(), count); }

void setVector(VectorListHolder& self, int index, float x, float y, float z) {
    setOrAppend(self.items(), index, {x, y, z});
}
void appendVector(VectorListHolder& self, float x, float y, float z) { self.items().append({x, y, z}); }
void setInt(IntListHolder& self, int index, int value) { setOrAppend(self.items(), index, value); }
void appendInt(IntListHolder& self, int value) { self.items().append(value); }

Value initializeTable(ruby::Object<VectorTableHolder> self) { return self.value; }
void setTableVector(VectorTableHolder& self, int index, float x, float y, float z) {
    // Unlike the named lists, a table does not grow through its setter: a script must call
    // setCount or appendVector first.
    if (!hasIndex(self.items, index)) ruby::raise(rb_eIndexError, "index outside the table");
    self.items[index] = {x, y, z};
}
void appendTableVector(VectorTableHolder& self, float x, float y, float z) { self.items.append({x, y, z}); }
void setTableCount(VectorTableHolder& self, int count) { resize(self.items, count); }

// Takes over a table's storage.
template<class T> struct MyListParam : DefListParamBaseTyped<T> {
    MyListParam(const char* name, Table<T>&& table) : DefListParamBaseTyped<T>(name, true) {
        // The base class is built first and its items then replaced by the moved table, so the
        // elements are not copied.
        this->items = std::move(table);
    }
};

template<class T> void handOver(ListHolder<T>& holder, ParameterList& parameters) {
    // A holder without a list adds no parameter, which makes normals and material ids optional.
    if (!holder.list) return;
    parameters.push_back(
        std::make_unique<MyListParam<T>>(holder.list->name.c_str(), std::move(holder.list->items)));
    // Must follow the line above, which still reads the name and the items from the list.
    holder.list.reset();
}

void addMapChannel(MapChannelParam& channels, int number, const VectorTable& uvws, const IntTable& faces) {
    MapChannel empty;
    // Set before the channel is added, because it is fetched again by this number to be filled.
    empty.idx = number;
    channels.addChannel(empty); // filled where it lies: it is large
    channels.getChannel(number)->verts = uvws;
    channels.getChannel(number)->faces = faces;
}

void createMesh(std::wstring name, VectorListHolder& vertices, IntListHolder& faces,
                VectorListHolder& normals, VectorTableHolder& uvw1, VectorTableHolder& uvw2,
                IntListHolder& materialIds, Value dynamic) {
    // Raises before anything has been moved; the faces are checked the same way by the calls
    // below.
    vertices.items(); // there is no mesh without these two
    auto channels = std::make_unique<MapChannelParam>("map_channels");
    // Both channels copy the faces, so they have to be built before takeLists moves the faces
    // away.
    addMapChannel(*channels, 1, uvw1.items, faces.items());
    addMapChannel(*channels, 2, uvw2.items, faces.items());
    // The lists leave their holders only when this is called, so they stay with the script if
    // createStaticMeshPlugin never gets that far. It moves `channels` out and is therefore good
    // for one call.
    const auto takeLists = [&] {
        ParameterList parameters;
        handOver(vertices, parameters);
        handOver(faces, parameters);
        handOver(normals, parameters);
        parameters.push_back(std::move(channels));
        handOver(materialIds, parameters);
        return parameters;
    };
    createStaticMeshPlugin(name, takeLists, !dynamic.isFalse());
}

} // namespace

void defineLists(const ruby::Module& kelo) {
    ruby::Class<VectorListHolder>(kelo, "DefVectorListParam")
        .method<initializeList<Vector>>("initialize")
        .method<releaseOwnership<Vector>>("releaseOwnership")
        .method<setVector>("setVector")
        .method<appendVector>("appendVector")
        .method<setListCount<Vector>>("setCount");
    ruby::Class<IntListHolder>(kelo, "DefIntListParam")
        .method<initializeList<int>>("initialize")
        .method<releaseOwnership<int>>("releaseOwnership")
        .method<setInt>("setInt")
        .method<appendInt>("appendInt")
        .method<setListCount<int>>("setCount");
    ruby::Class<VectorTableHolder>(kelo, "VectorTable")
        .method<initializeTable>("initialize")
        .method<setTableVector>("setVector")
        .method<appendTableVector>("appendVector")
        .method<setTableCount>("setCount");
    kelo.function<createMesh>("createMesh");
}
