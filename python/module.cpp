// What the module does beside the bindings: the names it exports, and steps that need its objects' Python
// side.

#include "python/bindings.h"

#include <cstring>
#include <cxxabi.h>
#include <set>
#include <string>

#define EXPORTED extern "C" __attribute__((visibility("default")))

using namespace KUtils;

EXPORTED PyObject* PyInit_PyKelo();
EXPORTED PyObject* initPyKelo() { return PyInit_PyKelo(); }

// The native renderer behind a script's object, or null; nothing changes its owner. With the interpreter's
// lock.
EXPORTED void* ConvertBasicKeloRendererFromPython(PyObject* object) {
    // Null stays null without asking sip, and does not touch an error that is already set.
    if (!object) return nullptr;
    auto* renderer = toNative<BasicKeloRenderer>(object, sipType_BasicKeloRenderer);
    // The native caller learns of a failure by the null alone, so no Python error may stay pending
    // behind it.
    PyErr_Clear();
    return renderer;
}

// Without an owner to transfer to, the conversion leaves the renderer with whoever has it. Null
// becomes None.
EXPORTED PyObject* ConvertBasicKeloRendererToPython(void* renderer) {
    return sipConvertFromType(renderer, sipType_BasicKeloRenderer, nullptr);
}

// Scripts use the values of the parameter types as names of KUtils itself.
static void spreadParameterTypes() {
    auto* scope = reinterpret_cast<PyObject*>(sipTypeAsPyTypeObject(sipType_KUtils));
    // Each step runs if the one before succeeded, so after a failure the loop is skipped and the
    // releases below pass over the nulls.
    PyObject* types = PyObject_GetAttrString(scope, "KeloParameterType");
    PyObject* members = types ? PyObject_GetAttrString(types, "__members__") : nullptr;
    PyObject* items = members ? PyMapping_Items(members) : nullptr;
    for (Py_ssize_t i = 0; items && i < PyList_GET_SIZE(items); i++) {
        // The items are borrowed from the list, so the list has to be released after the loop and
        // they are not released at all.
        PyObject* item = PyList_GET_ITEM(items, i);
        PyObject_SetAttr(scope, PyTuple_GET_ITEM(item, 0), PyTuple_GET_ITEM(item, 1));
    }
    Py_XDECREF(items);
    Py_XDECREF(members);
    Py_XDECREF(types);
}

// Ends all renders before the interpreter ends, since they may call Python.
static void endRendersAtExit() {
    // Static, because the function object made from it keeps a pointer to this definition rather
    // than a copy.
    static PyMethodDef end = {"end_renders",
                              [](PyObject*, PyObject*) -> PyObject* {
                                  BasicKeloRenderer::endAllRenders();
                                  PreviewRenderer::endAllRenders();
                                  Py_RETURN_NONE;
                              },
                              METH_NOARGS, nullptr};
    PyObject* module = PyImport_ImportModule("atexit");
    PyObject* function = PyCFunction_New(&end, nullptr);
    // atexit takes a reference of its own to the function, so the local one can be released below.
    PyObject* result = module ? PyObject_CallMethod(module, "register", "O", function) : nullptr;
    Py_XDECREF(result);
    Py_XDECREF(function);
    Py_XDECREF(module);
}

void finishModule(PyObject* names) {
    PyDict_DelItemString(names, "exception"); // native errors come as Python's own
    // Of the two overloads, the type of pluginsGo picks the one that fits.
    AdvancedPluginManager::pluginsGo = forgetPlugins;
    AdvancedPluginRenderer::dropScriptParams = dropReplacedParameters;
    spreadParameterTypes();
    endRendersAtExit();
}

void raiseNative(const std::exception& error) {
    // Containers throw length_error when asked for more than they could ever hold, so it counts as
    // a lack of memory.
    if (dynamic_cast<const std::bad_alloc*>(&error) || dynamic_cast<const std::length_error*>(&error))
        PyErr_NoMemory();
    else
        PyErr_SetString(PyExc_RuntimeError, error.what());
}

// Rethrows the current exception to sort it by type, so it may be called from within a catch block
// only: elsewhere the bare throw ends the process.
void raiseWhatWasThrown() {
    try {
        throw;
    } catch (const abi::__forced_unwind&) {
        // The thread library unwinds a thread with this when it is cancelled or exits. It is no
        // error to report, and a handler that swallowed it would abort the process.
        restForEver();
    } catch (const std::invalid_argument& error) {
        // Has to be caught ahead of std::exception, its base. requireText() throws it, so None in
        // place of a text becomes a TypeError.
        PyErr_SetString(PyExc_TypeError, error.what());
    } catch (const std::exception& error) {
        raiseNative(error);
    } catch (const char* text) {
        PyErr_SetString(PyExc_RuntimeError, text);
    } catch (...) {
        PyErr_SetString(PyExc_RuntimeError, "unknown native error");
    }
}

static PyObject* decodeLeniently(const char* text) {
    return PyUnicode_DecodeUTF8(text, Py_ssize_t(std::strlen(text)), "replace");
}

// Takes over the reference to the result. Afterwards the pointer is compared with null and not
// followed, so it does not matter that the object may be gone.
static bool succeeded(PyObject* result) {
    Py_XDECREF(result);
    return result;
}

bool callWithText(PyObject* method, const char* text) {
    // "N" hands the new string over to the call, so it is not released here. If decoding failed,
    // the call fails too and its error stays set.
    return succeeded(PyObject_CallFunction(method, "N", decodeLeniently(text)));
}

bool callWithText(PyObject* method, int number, const char* text) {
    return succeeded(PyObject_CallFunction(method, "iN", number, decodeLeniently(text)));
}

void startRender(BasicKeloRenderer& renderer) {
    ThingsInUse used;
    // There is no Python object when the renderer has no callback from a script; the render then
    // holds nothing.
    if (PyObject* callback =
            sipGetPyObject(renderer.getScriptsCallback(), sipType_SimplifiedProgressCallback))
        used.push_back(holdReference(callback));
    // The reference travels with the render, so the script may drop its progress object while the
    // render still calls it.
    renderer.startRender(std::move(used));
}

const char* keepText(const char* text) {
    // The nodes of a set do not move when others are added, so addresses handed out earlier stay
    // good. Equal texts share one address.
    static std::set<std::string> texts;
    return text ? texts.emplace(text).first->c_str() : nullptr;
}

// --- values

Py_hash_t hashColor(const Color& c) {
    // Hashes like the tuple (r, g, b) of Python floats, so 0.0 and -0.0, which compare equal, hash
    // alike. A result of -1 means that an error is set.
    PyObject* components = Py_BuildValue("(fff)", double(c.r), double(c.g), double(c.b));
    const Py_hash_t hash = components ? PyObject_Hash(components) : -1;
    Py_XDECREF(components);
    return hash;
}

PyObject* getColumns(Matrix* matrix) {
    PyObject* owner = sipGetPyObject(matrix, sipType_KUtils_Matrix);
    PyObject* columns = PyTuple_New(3);
    for (int i = 0; columns && i < 3; i++) {
        PyObject* column = sipConvertFromType(&matrix->f[i], sipType_KUtils_Vector, nullptr);
        // The column is a view into the matrix, so it has to keep the matrix's object alive;
        // otherwise a script holding just the column would be left with freed memory.
        if (column && owner) sipKeepReference(column, -1, owner);
        // The tuple takes over the reference to the column, so it is not released here.
        PyTuple_SET_ITEM(columns, i, column);
    }
    return columns;
}

bool setColumns(Matrix* matrix, PyObject* tuple) {
    // Collected apart from the matrix, because the vectors may be its own columns from
    // getColumns(). When a script swaps columns 0 and 1, writing directly would overwrite column 0
    // before it is read for column 1. It also leaves the matrix unchanged if a later element is no
    // vector.
    Matrix columns;
    bool good = PyTuple_Check(tuple) && PyTuple_GET_SIZE(tuple) == 3;
    if (!good) PyErr_SetString(PyExc_TypeError, "the columns are a tuple of three vectors");
    for (int i = 0; good && i < 3; i++)
        good = assignNative(columns.f[i], PyTuple_GET_ITEM(tuple, i), sipType_KUtils_Vector);
    if (good) *matrix = columns;
    return good;
}
