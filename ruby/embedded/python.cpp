#include "ruby/embedded/python.h"

#include "host/python_path.h"
#include "platform/debug.h"
#include "ruby/embedded/start.h"
#include "ruby/extension.h"
#include "sdk/text/wide_text.h"

#include <atomic>

namespace {

std::atomic<bool> running = false;
std::atomic<int> openEntries = 0;
PyObject* callbackModule = nullptr; // kept until the process ends

// Nobody sees what the scripts print. The last of it is kept, to be looked at when something fails.
const char startUpScript[] = R"(
import sys
from io import StringIO

class CollectedOutput(StringIO):
    KEPT = 1 << 20

    def write(self, text):
        if self.tell() > 2 * self.KEPT:
            self.__init__(self.getvalue()[-self.KEPT:])
            self.seek(0, 2)
        return super().write(text)

sys.stdout = sys.stderr = CollectedOutput()
)";

// Neither the environment nor another Python on PATH has a say, and the signals and the locale stay Ruby's.
// The standard library's own extensions find the interpreter's names because Ruby loads this library
// globally.
PyStatus startInterpreter() {
    PyPreConfig early;
    PyPreConfig_InitIsolatedConfig(&early);
    early.utf8_mode = 1;
    PyStatus status = Py_PreInitialize(&early);
    if (PyStatus_Exception(status)) return status;

    PyConfig config;
    PyConfig_InitIsolatedConfig(&config);
    config.site_import = 0;
    status = PyConfig_SetBytesString(&config, &config.program_name, PYTHON_PROGRAM);
    if (!PyStatus_Exception(status)) status = Py_InitializeFromConfig(&config);
    PyConfig_Clear(&config);
    return status;
}

void addModule(const char* name, PyObject* (*create)()) {
    if (const PyOwned module = checked(create()))
        PyDict_SetItemString(PyImport_GetModuleDict(), name, module.get());
}

void traceCollectedOutput() {
    const PyOwned output = call(getAttribute(getAttribute(importModule("sys"), "stdout"), "getvalue"));
    if (output) platform::debugOutput((wideToUtf8(textOf(output.get())) + "\r\n").c_str());
}

} // namespace

void initEmbeddedPython() {
    if (const PyStatus status = startInterpreter(); PyStatus_Exception(status)) {
        platform::debugOutput(status.err_msg ? status.err_msg : "Python does not start");
        return;
    }
    running = true;
    addModule("ToRuby", createToRubyModule);
    setupSysPath(nullptr, true, true, getExtensionHandle());
    addModule("KeloXML", createKeloXMLModule);
    PyRun_SimpleString(startUpScript);
    callbackModule = importModule("pyCallbacks").release();
    if (!callbackModule) traceCollectedOutput();
    PyEval_SaveThread();
}

void runPythonExitFunctions() {
    if (ScopedGIL gil; gil) call(getAttribute(importModule("atexit"), "_run_exitfuncs"));
}

ScopedGIL::ScopedGIL() {
    if (!running) return;
    state = PyGILState_Ensure();
    openEntries++;
}

ScopedGIL::~ScopedGIL() {
    if (!state) return;
    openEntries--;
    PyGILState_Release(*state);
}

void ScopedGIL::endInterpreter() {
    running = false;
    callbackModule = nullptr;
    if (openEntries > 1) return; // another call from a script is still open
    state.reset();
    Py_Finalize();
}

PyOwned checked(PyObject* newReference) {
    if (!newReference) printPythonError();
    return PyOwned(newReference);
}

PyOwned importModule(const char* name) { return checked(PyImport_ImportModule(name)); }

PyOwned getAttribute(const PyOwned& object, const char* name) {
    return object ? checked(PyObject_GetAttrString(object.get(), name)) : nullptr;
}

PyOwned toPython(std::wstring_view text) {
    return checked(PyUnicode_FromWideChar(text.data(), Py_ssize_t(text.size())));
}

PyOwned toPython(int number) { return checked(PyLong_FromLong(number)); }

std::wstring textOf(PyObject* object) {
    return object && (PyUnicode_Check(object) || PyBytes_Check(object)) ? pythonToWide(object)
                                                                        : std::wstring();
}

PyObject* getCallbackDictionary() {
    return callbackModule && PyModule_Check(callbackModule) ? PyModule_GetDict(callbackModule) : nullptr;
}
