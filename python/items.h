#pragma once

// How tables and lists answer Python's item operations: only indexes from 0 on, and an error without a
// message.

#include "host/interpreter.h"

#include <sstream>

template<class Items> bool hasItem(Items& items, int i) {
    if (i >= 0 && i < items.count()) return true;
    PyErr_SetNone(PyExc_IndexError);
    return false;
}

inline bool isCount(int count) {
    if (count < 0) PyErr_SetString(PyExc_ValueError, "a count cannot be negative");
    return count >= 0;
}

template<class Table> bool makeTable(Table*& made, int count) {
    if (!isCount(count)) return false;
    made = new Table;
    made->setCount(count);
    return true;
}

template<class List> bool makeList(List*& made, int count) {
    if (!isCount(count)) return false;
    made = new List;
    made->alloc(count);
    return true;
}

template<class T> PyObject* toPythonText(const T& value) {
    std::ostringstream out;
    out << value;
    return PyUnicode_FromString(out.str().c_str());
}
