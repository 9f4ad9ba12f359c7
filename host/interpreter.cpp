/*
 * Takes and gives up Python's global lock, holds references across threads, and runs Python code
 * with its errors shown or left to the caller. The helpers that take no lock themselves need the
 * calling thread to hold it.
 */
#include "host/interpreter.h"

#include <cxxabi.h>
#include <thread>

InterpreterLock::InterpreterLock() {
    try {
        if (isPossible()) state = PyGILState_Ensure();
    } catch (const abi::__forced_unwind&) {
        // A thread that asks for the lock while Python shuts down may be ended by a forced unwind.
        // Swallowing that would abort the process, so the handler never returns.
        restForEver();
    }
}

InterpreterLock::~InterpreterLock() {
    if (state) PyGILState_Release(*state);
}

InterpreterUnlock::~InterpreterUnlock() {
    try {
        if (held) PyEval_RestoreThread(held);
    } catch (const abi::__forced_unwind&) {
        restForEver();
    }
}

void restForEver() {
    while (true) std::this_thread::sleep_for(std::chrono::hours(1));
}

PythonReference holdReference(PyObject* borrowed) {
    if (!borrowed) return nullptr;
    Py_INCREF(borrowed);
    return PythonReference(borrowed, [](PyObject* object) {
        // The last owner may be on any thread, so the lock is taken here; once Python is gone the
        // object is left alone.
        if (!InterpreterLock::isPossible()) return;
        InterpreterLock lock;
        Py_DECREF(object);
    });
}

void printPythonError() {
    PyObject *type, *value, *traceback;
    PyErr_Fetch(&type, &value, &traceback);
    if (!type) return;
    PyErr_NormalizeException(&type, &value, &traceback);
    if (traceback) PyException_SetTraceback(value, traceback);
    // Unlike PyErr_Print, this does not exit the process on a SystemExit.
    PyErr_Display(type, value, traceback);
    Py_XDECREF(type);
    Py_XDECREF(value);
    Py_XDECREF(traceback);
}

void callAndReport(PyObject* callable) {
    if (PyObject* result = PyObject_CallNoArgs(callable))
        Py_DECREF(result);
    else
        printPythonError();
}

std::wstring pythonToWide(PyObject* object) {
    if (!object || object == Py_None) return {};
    PyObject* text = PyBytes_Check(object)
                         ? PyUnicode_DecodeUTF8(PyBytes_AS_STRING(object), PyBytes_GET_SIZE(object), nullptr)
                         : PyObject_Str(object);
    Py_ssize_t length = 0;
    wchar_t* characters = text ? PyUnicode_AsWideCharString(text, &length) : nullptr;
    std::wstring result;
    if (characters)
        result.assign(characters, size_t(length));
    else
        PyErr_Clear();
    PyMem_Free(characters);
    Py_XDECREF(text);
    return result;
}

bool runPythonBlock(const char* source, const char* resultName, PyObject** result) {
    if (!source) return false;
    PyObject* code = Py_CompileString(source, "runPythonScript_codeBlock", Py_file_input);
    // The Python error stays set for the caller, here and when the evaluation fails.
    if (!code) return false;
    PyObject* names = PyDict_New();
    PyDict_SetItemString(names, "__builtins__", PyEval_GetBuiltins());
    PyObject* evaluated = PyEval_EvalCode(code, names, names);
    Py_DECREF(code);
    bool good = evaluated;
    Py_XDECREF(evaluated);
    if (good && resultName) {
        good = result;
        if (result) {
            // The reference is borrowed from names, so it is counted before names goes. *result
            // must hold null or an owned reference, which is released; a name not found gives null
            // and still true.
            PyObject* found = PyDict_GetItemString(names, resultName);
            Py_XINCREF(found);
            Py_XSETREF(*result, found);
        }
    }
    Py_DECREF(names);
    return good;
}
