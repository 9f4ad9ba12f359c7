#pragma once

// The Python interpreter as native code meets it: its lock, and objects that outlive the call that gave them.

#include <Python.h>

#include <memory>
#include <optional>
#include <string>

// For calls into Python from any thread. Does nothing without an interpreter.
class InterpreterLock {
public:
    InterpreterLock();
    ~InterpreterLock();
    InterpreterLock(const InterpreterLock&) = delete;

    static bool isPossible() { return Py_IsInitialized() && !_Py_IsFinalizing(); }

private:
    std::optional<PyGILState_STATE> state;
};

// For whoever waits for a thread that may call Python. Does nothing where the lock is not held.
class InterpreterUnlock {
public:
    InterpreterUnlock() : held(Py_IsInitialized() && PyGILState_Check() ? PyEval_SaveThread() : nullptr) {}
    ~InterpreterUnlock();
    InterpreterUnlock(const InterpreterUnlock&) = delete;

private:
    PyThreadState* held;
};

// An interpreter that is ending unwinds every thread that asks for its lock, which C++ code does not survive.
// A thread that catches this unwinding (abi::__forced_unwind) waits here until the process ends.
[[noreturn]] void restForEver();

// A reference that any thread may let go. After the end of the interpreter it is simply forgotten.
using PythonReference = std::shared_ptr<PyObject>;
PythonReference holdReference(PyObject* borrowed); // with the lock held, as all that follows

// Prints the pending error with its traceback; SystemExit does not end the process.
void printPythonError();
void callAndReport(PyObject* callable); // no arguments; the result is not needed
std::wstring pythonToWide(PyObject* object);

// Runs the source in a dictionary of its own and gives back one of its variables: a new reference, null when
// there is none. False leaves the Python error set.
bool runPythonBlock(const char* source, const char* resultName, PyObject** result);
