/*
 * Builds sys.path for an embedded Python: the home is derived from the data folder, setupSysPath
 * collects the entries in order, and setSysPath turns them into a Python list.
 */
#include "host/python_path.h"

#include "host/interpreter.h"
#include "platform/environment.h"
#include "platform/paths.h"
#include "platform/shared_library.h"
#include "sdk/files/folders.h"
#include "sdk/text/wide_text.h"

std::wstring getCommonDataFolder() {
    return narrowToWide(platform::getEnvironment("KELO_DATA_PATH").value_or("/usr/local/share"));
}

std::wstring getPythonHome() { return getCommonDataFolder() + L"/Orlith/Common/x86/vc8/Python26"; }

std::wstring getModuleFolder(void* module) {
    return getDriveAndFolder(
        narrowToWide(module ? platform::libraryPath(module) : platform::executablePath()));
}

void setSysPath(const std::vector<std::wstring>& entries, bool replace) {
    PyObject* path = replace ? PyList_New(0) : PySys_GetObject("path");
    if (!path) return;
    // PyList_New gives a new reference, PySys_GetObject a borrowed one. This evens them out, so
    // that the one release at the end fits both.
    if (!replace) Py_INCREF(path);
    for (const std::wstring& entry : entries) {
        PyObject* text = PyUnicode_FromWideChar(entry.data(), Py_ssize_t(entry.size()));
        PyList_Append(path, text);
        // PyList_Append takes a reference of its own, so this one must go.
        Py_XDECREF(text);
    }
    PySys_SetObject("path", path);
    Py_DECREF(path);
}

void setupSysPath(const std::vector<std::wstring>* extraEntries, bool addCurrentFolder, bool addModuleFolder,
                  void* module) {
    const std::wstring home = getPythonHome();
    std::vector<std::wstring> entries{home, home + L"/lib", home + L"/DLLs", home + L"/lib/site-packages"};
    if (extraEntries) entries.insert(entries.end(), extraEntries->begin(), extraEntries->end());
    if (addModuleFolder) entries.push_back(getModuleFolder(module));
    // Last, so that a module of the same name in an earlier folder wins.
    if (addCurrentFolder) entries.push_back(L".");
    setSysPath(entries, true);
}
