#pragma once

// The embedded interpreter as the rest of this folder uses it.

#include "host/interpreter.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>

// The interpreter's lock for one entry into Python. False, and no lock, when there is no interpreter any
// more.
class ScopedGIL {
public:
    ScopedGIL();
    ~ScopedGIL();
    ScopedGIL(const ScopedGIL&) = delete;
    explicit operator bool() const { return state.has_value(); }

    void endInterpreter(); // nothing enters Python afterwards

private:
    std::optional<PyGILState_STATE> state;
};

// All that follows needs the lock.

struct ReleaseObject {
    void operator()(PyObject* object) const { Py_DECREF(object); }
};
using PyOwned = std::unique_ptr<PyObject, ReleaseObject>;

// A failure gives null, and its traceback goes to sys.stderr. Null gives null, so that steps can be chained.
PyOwned checked(PyObject* newReference);
PyOwned importModule(const char* name);
PyOwned getAttribute(const PyOwned& object, const char* name);
template<class... Arguments> PyOwned call(const PyOwned& function, const Arguments&... arguments) {
    if (!function || (!arguments || ...)) return nullptr;
    return checked(PyObject_CallFunctionObjArgs(function.get(), arguments.get()..., nullptr));
}

PyOwned toPython(std::wstring_view text);
PyOwned toPython(int number);
std::wstring textOf(PyObject*); // empty for all but str and bytes

// Around what Python calls: no exception may pass through its frames.
template<class Body> PyObject* enterFromPython(const Body& body) {
    try {
        return body();
    } catch (const std::bad_alloc&) {
        return PyErr_NoMemory();
    } catch (const std::exception& error) {
        return PyErr_Format(PyExc_RuntimeError, "%s", error.what());
    }
}

PyObject* getCallbackDictionary(); // of pyCallbacks; null when the scripts cannot be used
PyOwned getReadHandler();          // what ToRuby.add_read_handler was given

// New references, as the import system wants them.
PyObject* createToRubyModule();
PyObject* createKeloXMLModule();
