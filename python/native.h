#pragma once

// Between native values and their Python objects, for code beside the generated bindings.

#include "sipAPIPyKelo.h"

// The native object, or null with a TypeError when the Python object is no such thing.
template<class T> T* toNative(PyObject* object, const sipTypeDef* type) {
    constexpr int flags = SIP_NOT_NONE | SIP_NO_CONVERTORS;
    int failed = 0;
    if (sipCanConvertToType(object, type, flags))
        return static_cast<T*>(sipConvertToType(object, type, nullptr, flags, nullptr, &failed));
    PyErr_Format(PyExc_TypeError, "must be %s, not %s", sipTypeName(type), Py_TYPE(object)->tp_name);
    return nullptr;
}

template<class T> bool assignNative(T& value, PyObject* object, const sipTypeDef* type) {
    const T* source = toNative<T>(object, type);
    if (source) value = *source;
    return source;
}
