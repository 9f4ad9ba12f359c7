#pragma once

// The two arrays that cross the plug-in interfaces: a Table owns its storage and only ever grows, a RefList
// shares an array by counting or merely views one.

#include "sdk/text/char_string.h"
#include "sdk/types/color.h"
#include "sdk/types/vector.h"

#include <cstdint>
#include <memory>
#include <utility>

class PluginBase;

namespace KUtils {

template<class T, int DefaultStep = 100> class Table {
public:
    explicit Table(int step = DefaultStep) : step(step) {}
    Table(const Table& other) : step(other.step) { *this = other; }
    Table(Table&& other) noexcept
        : used(std::exchange(other.used, 0)),
          step(other.step),
          capacity(std::exchange(other.capacity, 0)),
          items(std::exchange(other.items, nullptr)) {}
    ~Table() { freeMem(); }

    Table& operator=(const Table& other) {
        if (this == &other) return *this;
        setCount(0);
        setCount(other.used);
        std::copy_n(other.items, other.used, items);
        return *this;
    }
    Table& operator=(Table&& other) noexcept {
        std::swap(used, other.used);
        std::swap(capacity, other.capacity);
        std::swap(items, other.items);
        return *this;
    }

    int count() const { return used; }
    int getCapacity() const { return capacity; }
    T& operator[](int i) { return items[i]; }
    const T& operator[](int i) const { return items[i]; }
    T* data() { return items; }
    const T* data() const { return items; }
    T* begin() { return items; }
    T* end() { return items + used; }
    const T* begin() const { return items; }
    const T* end() const { return items + used; }

    // Elements up to n keep their values. exact takes just the room asked for instead of a whole step.
    void setCount(int n, int exact = 0) {
        if (n > capacity) grow(n, exact);
        used = n;
    }
    T& append() {
        setCount(used + 1);
        return items[used - 1];
    }
    T& append(const T& value) {
        T copy(value); // the value may lie in the storage that is about to move
        return append() = std::move(copy);
    }
    // Fills the gap with the last element.
    void removeUnordered(int i) {
        if (i != used - 1) items[i] = std::move(items[used - 1]);
        used--;
    }
    void freeMem() {
        delete[] items;
        items = nullptr;
        used = capacity = 0;
    }

private:
    void grow(int n, int exact) {
        int64_t room = n;
        if (!exact && step > 0)
            room = int64_t(n) + step - n % step;
        else if (!exact && capacity > 0)
            for (room = capacity; room < n; room *= 2) {
            }
        room = std::min<int64_t>(room, INT32_MAX);
        T* larger = new T[size_t(room)]();
        std::move(items, items + used, larger);
        delete[] items;
        items = larger;
        capacity = int(room);
    }

    int used = 0, step, capacity = 0;
    T* items = nullptr;
};

using IntTable = Table<int>;
using FloatTable = Table<float>;
using ColorTable = Table<Color>;
using AColorTable = Table<AColor>;
using VectorTable = Table<Vector>;
using MatrixTable = Table<Matrix>;
using TransformTable = Table<Transform>;
using PluginTable = Table<PluginBase*>;
using StringTable = Table<CharString>;

// One mapping channel of a mesh as a parameter carries it: three vertex indices a face.
struct MapChannel {
    VectorTable verts;
    IntTable faces;
    int idx = 0;
};
using MapChannelTable = Table<MapChannel>;

template<class T> class RefList {
public:
    RefList() = default;
    RefList(T* items, int count) : items(items), used(count) {} // a view: owns nothing

    T* alloc(int n) {
        array = std::make_shared<T[]>(size_t(n));
        items = array.get();
        used = n;
        return items;
    }
    void freeMem() { *this = RefList(); }

    int count() const { return used; }
    T& operator[](int i) { return items[i]; }
    const T& operator[](int i) const { return items[i]; }
    T* data() const { return items; }
    T* begin() const { return items; }
    T* end() const { return items + used; }
    explicit operator bool() const { return items; }

private:
    std::shared_ptr<T[]> array;
    T* items = nullptr;
    int used = 0;
};

using IntRefList = RefList<int>;
using FloatRefList = RefList<float>;
using VectorRefList = RefList<Vector>;
using ColorRefList = RefList<Color>;
using IntList = IntRefList;
using FloatList = FloatRefList;
using VectorList = VectorRefList;
using ColorList = ColorRefList;

} // namespace KUtils
