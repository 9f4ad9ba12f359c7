#pragma once

// What the generated bindings are compiled against: the native classes, and the steps that only Python needs.

#include "host/basic_renderer.h"
#include "host/bitmap_wrapper.h"
#include "host/preview_renderer.h"
#include "python/items.h"
#include "python/lifetimes.h"
#include "python/lists.h"
#include "python/native.h"
#include "sdk/params/animated_params.h"
#include "sdk/plugin/plugin_manager.h"
#include "sdk/types/value_functions.h"

#include <kelo/bsdf.h>
#include <kelo/context.h>

#include <bit>
#include <limits>

// Called when the module has its types.
void finishModule(PyObject* names);

// Native errors as Python's: no memory, or the text of whatever else it was.
void raiseNative(const std::exception&);

// What generate.py puts into every function of the bindings.
void raiseWhatWasThrown();
inline bool requireText(const char* text) {
    if (!text) throw std::invalid_argument("a text is wanted, not None");
    return true;
}

// Calls the method with a text. Bytes that are no UTF-8 become U+FFFD: messages are cut at a count of bytes,
// and names may be in any code page.
bool callWithText(PyObject* method, const char* text);
bool callWithText(PyObject* method, int number, const char* text);

// Warns of a parameter that the plug-in, perhaps null, cannot use. False: the script wants an exception
// instead.
bool warnOfMisfit(KUtils::KeloPlugin*, KUtils::KeloPluginParameter&);

// Starts a render that keeps the script's progress object.
void startRender(BasicKeloRenderer&);

// The text for as long as the process lives: parameters keep output names by their address.
const char* keepText(const char*);

// Divides each component in double precision, so that it is rounded once.
template<class T> void divide(T& value, double divisor) {
    auto* components = reinterpret_cast<float*>(&value);
    for (size_t i = 0; i < sizeof(T) / sizeof(float); i++) components[i] = float(components[i] / divisor);
}
Py_hash_t hashColor(const KUtils::Color&);

inline KUtils::Matrix diagonal(const KUtils::Vector& v) { return {{v.x, 0, 0}, {0, v.y, 0}, {0, 0, v.z}}; }
inline bool isAxis(int i) {
    if (i >= 0 && i < 3) return true;
    PyErr_SetString(PyExc_IndexError, "a matrix has the columns and rows 0 to 2");
    return false;
}
// As a tuple of three vectors that show the matrix itself.
PyObject* getColumns(KUtils::Matrix*);
bool setColumns(KUtils::Matrix*, PyObject* tuple);
