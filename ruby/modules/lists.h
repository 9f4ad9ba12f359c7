#pragma once

// The lists of a mesh, which Ruby fills element by element.

#include "sdk/types/table.h"

#include <optional>
#include <string>

constexpr int growByDoubling = -1;

// Holds no list before `initialize`, nor after a mesh has taken it.
template<class T> struct ListHolder {
    struct List {
        std::string name; // of the parameter that it will become
        KUtils::Table<T> items{growByDoubling};
    };
    std::optional<List> list;

    KUtils::Table<T>& items(); // raises without a list
};
using VectorListHolder = ListHolder<KUtils::Vector>;
using IntListHolder = ListHolder<int>;

struct VectorTableHolder {
    KUtils::VectorTable items{growByDoubling};
};
