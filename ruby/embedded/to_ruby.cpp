// The Python module ToRuby: the scripts' way back to Ruby, and what they ask about the modeller.

#include "host/python_path.h"
#include "ruby/embedded/python.h"
#include "ruby/embedded/render_control.h"
#include "ruby/extension.h"
#include "ruby/reply.h"
#include "ruby/spawner.h"
#include "rubycall/threads.h"
#include "sdk/text/wide_text.h"

#include <QGuiApplication>
#include <QWindow>

namespace {

PyObject* readHandler = nullptr;

PyObject* badArgument() {
    PyErr_BadArgument();
    return nullptr;
}

// Ruby may turn to another of its threads, which may want Python: the lock is free meanwhile.
template<class Call> bool callRuby(const Call& call) {
    if (!isRubyThread()) {
        PyErr_SetString(PyExc_RuntimeError, "Ruby cannot be called from this thread");
        return false;
    }
    InterpreterUnlock unlock;
    ruby::inside(call);
    return true;
}

// A str in UTF-8, or bytes as they are.
template<void (*deliver)(const std::string&)> PyObject* sendText(PyObject* arguments) {
    Py_buffer bytes;
    if (!PyArg_ParseTuple(arguments, "s*", &bytes)) return nullptr;
    const std::string text(static_cast<const char*>(bytes.buf), size_t(bytes.len));
    PyBuffer_Release(&bytes);
    return callRuby([&] { deliver(text); }) ? PyLong_FromLong(1) : nullptr;
}

PyObject* sendDirectMessage(PyObject* arguments) {
    PyObject *name = nullptr, *list = nullptr;
    if (!PyArg_ParseTuple(arguments, "O|O", &name, &list)) return badArgument();
    if (!PyUnicode_Check(name) && !PyBytes_Check(name)) return badArgument();
    const std::wstring method = PyBytes_Check(name) ? narrowToWide(PyBytes_AS_STRING(name)) : textOf(name);
    std::vector<std::wstring> texts;
    if (list && (PyList_Check(list) || PyTuple_Check(list)))
        for (Py_ssize_t i = 0; i < PySequence_Fast_GET_SIZE(list); i++)
            texts.push_back(textOf(PySequence_Fast_GET_ITEM(list, i)));
    std::wstring answer;
    return callRuby([&] { answer = callRubyCallback(method, texts); }) ? toPython(answer).release() : nullptr;
}

PyObject* addReadHandler(PyObject* arguments) {
    PyObject* handler = nullptr;
    if (!PyArg_ParseTuple(arguments, "O", &handler)) return nullptr;
    if (!PyCallable_Check(handler)) return PyErr_Format(PyExc_TypeError, "parameter must be callable");
    Py_XSETREF(readHandler, Py_NewRef(handler));
    Py_RETURN_NONE;
}

PyObject* mainFolder(PyObject*) { return toPython(getExtensionFolder() + L"/").release(); }
PyObject* commonAppData(PyObject*) { return toPython(getCommonDataFolder()).release(); }
PyObject* sitePackagesFolder(PyObject*) {
    return toPython(getPythonHome() + L"/Lib/site-packages").release();
}
PyObject* buildVersion(PyObject*) { return PyUnicode_FromString(getBuildVersion().c_str()); }

WId findHostWindow() {
    if (!qobject_cast<QGuiApplication*>(QCoreApplication::instance())) return 0;
    QWindowList windows = QGuiApplication::topLevelWindows();
    windows.removeIf([](const QWindow* window) { return !window->isVisible(); });
    if (windows.size() > 1)
        windows.removeIf(
            [](const QWindow* window) { return window->transientParent() || window->type() == Qt::Tool; });
    return windows.empty() ? 0 : windows.last()->winId();
}

PyObject* hostWindow(PyObject*) { return PyLong_FromUnsignedLongLong(findHostWindow()); }

// Windows of this system have no procedures and no icon handles: none is found, and none can be set.

PyObject* windowProcedure(PyObject* arguments) {
    unsigned long window = 0;
    return PyArg_ParseTuple(arguments, "k", &window) ? PyLong_FromLong(0) : nullptr;
}

PyObject* setWindowProcedure(PyObject* arguments) {
    unsigned long window = 0, procedure = 0;
    return PyArg_ParseTuple(arguments, "kk", &window, &procedure) ? Py_NewRef(Py_None) : nullptr;
}

PyObject* windowIcon(PyObject* arguments) {
    PyObject* none = windowProcedure(arguments);
    return none ? none : badArgument();
}

PyObject* setWindowIcon(PyObject* arguments) {
    PyObject* done = setWindowProcedure(arguments);
    return done ? done : badArgument();
}

PyObject* applicationIcon(PyObject*) { return PyLong_FromLong(0); }
PyObject* setFocus(PyObject*) { Py_RETURN_NONE; }

PyObject* initSpawner(PyObject* arguments) {
    int distributed = 0, engineMode = 0, withoutLocalhost = 0;
    if (!PyArg_ParseTuple(arguments, "iii", &distributed, &engineMode, &withoutLocalhost))
        return badArgument();
    prepareEngines(distributed, engineMode, withoutLocalhost);
    Py_RETURN_NONE;
}

PyObject* endSpawner(PyObject*) {
    killSpawner();
    Py_RETURN_NONE;
}

template<PyObject* (*body)(PyObject*)> constexpr PyMethodDef function(const char* name, const char* help) {
    const PyCFunction call = [](PyObject*, PyObject* arguments) {
        return enterFromPython([&] { return body(arguments); });
    };
    return {name, call, METH_VARARGS, help};
}

PyMethodDef functions[] = {
    function<sendText<sendToRubyReadHandler>>("send", "Send a message off to ruby."),
    function<sendDirectMessage>("send_direct_message",
                                "Send a message off to ruby, without needing any additional formatting."),
    function<addReadHandler>("add_read_handler", "Change the name of the read handler."),
    function<sendText<showRubyMessage>>("send_error", nullptr),
    function<mainFolder>("main_folder",
                         "Lets us know where our main folder is located ( where this shared library is)"),
    function<hostWindow>("dizuruze_window_id",
                         "This will try to find the main DizuruZe window id so we can parent our ui to it"),
    function<windowProcedure>("get_win_proc", "This will try to get the main DizuruZe window processing guy"),
    function<setWindowProcedure>("set_win_proc",
                                 "This will try to set the main DizuruZe window processing guy"),
    function<commonAppData>("get_common_appdata", "Grabs the application data folder"),
    function<windowIcon>("get_win_icon", "Gets icon for the specified hwnd"),
    function<setWindowIcon>("set_win_icon", "Sets icon for the specified hwnd"),
    function<applicationIcon>("get_app_icon", "Get native application icon"),
    function<sitePackagesFolder>("get_site_packages_folder",
                                 "This lets us know where our site-packages is located"),
    function<buildVersion>("get_build_version", "This lets us know our product version number"),
    function<initSpawner>("init_spawner",
                          "This will take care of some initialization stuff needed for DR and RT"),
    function<endSpawner>("kill_spawner", "Turns the spawner off"),
    function<setFocus>("set_focus_dizuruze", "This will set the keyboard focus to the DizuruZe window"),
    {}};

} // namespace

PyOwned getReadHandler() { return PyOwned(Py_XNewRef(readHandler)); }

PyObject* createToRubyModule() {
    PyOwned module(PyModule_New("ToRuby"));
    return module && PyModule_AddFunctions(module.get(), functions) == 0 ? module.release() : nullptr;
}
