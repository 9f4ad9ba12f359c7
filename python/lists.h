#pragma once

// Tables and lists as scripts have them.

#include "python/lifetimes.h"
#include "sdk/params/def_params.h"

#include <functional>

// Kinds name the element of tables and list parameters: "integer", "float", "color", ...
PyObject* hexToList(const char* text, const char* kind);
float hexToFloat(const char* text);
PyObject* createListParam(const char* name, const char* kind, PyObject* table);
PyObject* createListForType(const char* kind, int count);

namespace KUtils {

// Plug-ins by their script objects, which raise once a plug-in has gone.
using PluginObjectTable = Table<PythonReference>;

// A list with elements of its own, or a view of a table or parameter. A view looks anew at each access, since
// its owner may have moved its elements.
template<class T> class LiveList : public RefList<T> {
public:
    LiveList() = default;
    LiveList(PyObject* owner, std::function<RefList<T>()> look, KeloPluginParameter* parameter = nullptr)
        : RefList<T>(look()),
          owner(holdReference(owner)),
          look(std::move(look)),
          most(RefList<T>::count()),
          parameter(parameter) {}

    int count() {
        if (look) {
            const RefList<T> now = look();
            RefList<T>::operator=({now.data(), std::min(now.count(), most)});
        }
        return RefList<T>::count();
    }
    void set(int i, const T& value) {
        if (parameter) requireUnrendered(*parameter); // meshes are rendered from their parameters' own memory
        (*this)[i] = value;
    }
    void freeMem() { *this = LiveList(); }

private:
    PythonReference owner;
    std::function<RefList<T>()> look;
    int most = 0;
    KeloPluginParameter* parameter = nullptr; // the owner, if it is one
};

using LiveIntList = LiveList<int>;
using LiveFloatList = LiveList<float>;
using LiveColorList = LiveList<Color>;
using LiveVectorList = LiveList<Vector>;

template<class T> LiveList<T>* viewTable(PyObject* owner, Table<T>* table) {
    return new LiveList<T>(owner, [table] { return RefList<T>(table->data(), table->count()); });
}

template<class T> LiveList<T>* viewParameter(PyObject* owner, DefListParamBaseTyped<T>* list) {
    const auto look = [list] {
        const int count = std::max(list->getCount(0), 0);
        return RefList<T>(count ? list->elementAt(0) : nullptr, count);
    };
    return new LiveList<T>(owner, look, list);
}

} // namespace KUtils
