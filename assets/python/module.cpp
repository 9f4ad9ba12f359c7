// PyQuillix: material and option files as asset text, for Python.

#define PY_SSIZE_T_CLEAN
#include <Python.h>

#include "assets/files/asset_files.h"

#include <algorithm>
#include <array>

using namespace OrlKeloCore;

namespace {

// Never released: the library is unloaded after the interpreter has ended.
PyObject* errorClass = nullptr;

// Everything in which the two exported functions differ, so that getXml needs no branch on the
// kind of file.
struct FileKind {
    const char* name;
    std::array<std::wstring_view, 2> extensions;
    std::wstring (*toXml)(const std::wstring& path, std::vector<std::wstring>* warnings);
};
constexpr FileKind materialFile{"material", {L"orlmat", L"klmat"}, OrlMatFile::toXml};
// The list of warnings is ignored here, so getXml has none to report for option files.
constexpr FileKind optionsFile{"options", {L"orlopt", L"klopt"}, [](const std::wstring& path, auto*) {
                                   return OrlOptFile::getXml(path);
                               }};

// Just the part behind the last dot counts: "a.b.ORLMAT" passes, while "x.orlmat/file" gives
// "orlmat/file" and fails. A path without a dot is refused before matches is called.
bool hasExtension(std::wstring_view path, const FileKind& kind) {
    const size_t dot = path.rfind(L'.');
    const auto matches = [&](std::wstring_view wanted) {
        return equalIgnoringCase(path.substr(dot + 1), wanted);
    };
    return dot != path.npos && std::ranges::any_of(kind.extensions, matches);
}

// The kind is a template argument, not a parameter, so each instance keeps the signature that the
// method table asks for.
template<const FileKind& kind> PyObject* getXml(PyObject*, PyObject* arguments) {
    PyObject* name = nullptr;
    if (!PyArg_ParseTuple(arguments, "U", &name)) return nullptr;
    // PyUnicode_AsWideCharString refuses a name with a zero in it when it is given no place for the length.
    const std::unique_ptr<wchar_t, void (*)(void*)> path(PyUnicode_AsWideCharString(name, nullptr),
                                                         PyMem_Free);
    if (!path) return nullptr;
    if (!hasExtension(path.get(), kind))
        return PyErr_Format(errorClass, "%R is not named as %s files are", name, kind.name);

    // No C++ exception may pass through the C code of the interpreter, so each one ends here as a
    // Python error.
    try {
        std::vector<std::wstring> warnings;
        const std::wstring text = kind.toXml(path.get(), &warnings);
        // Where the user's filters turn warnings into errors, PyErr_WarnEx returns -1 with the
        // exception set, and the text is given up.
        for (const std::wstring& warning : warnings)
            if (PyErr_WarnEx(PyExc_UserWarning, wideToUtf8(warning).c_str(), 1) < 0) return nullptr;
        return PyUnicode_FromWideChar(text.c_str(), -1);
    } catch (const std::exception& error) {
        return PyErr_Format(errorClass, "%R could not be converted: %s", name, error.what());
    } catch (...) {
        return PyErr_Format(errorClass, "%R could not be converted", name);
    }
}

PyMethodDef functions[] = {
    {"getOrlmatXml", getXml<materialFile>, METH_VARARGS, "Gets the xml from a orlmat file."},
    {"getOrloptXml", getXml<optionsFile>, METH_VARARGS, "Gets the xml from a orlopt file."},
    {},
};

PyModuleDef definition = {PyModuleDef_HEAD_INIT, "PyQuillix", nullptr, -1, functions, {}, {}, {}, {}};

} // namespace

extern "C" [[gnu::visibility("default")]] PyObject* initPyQuillix() {
    PyObject* module = PyModule_Create(&definition);
    if (!module) return nullptr;
    errorClass = PyErr_NewException("PyQuillix.error", nullptr, nullptr);
    // The module takes a reference of its own, so errorClass keeps the first one. If the class
    // could not be made, the null fails here too, and Py_CLEAR leaves the null result that reports
    // the error.
    if (PyModule_AddObjectRef(module, "error", errorClass) < 0) Py_CLEAR(module);
    return module;
}

PyMODINIT_FUNC PyInit_PyQuillix() { return initPyQuillix(); }
