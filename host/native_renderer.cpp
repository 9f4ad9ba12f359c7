/*
 * Finds the PyKelo extension by a short search run in Python, loads it as a library and converts a
 * script's object through a function that it exports.
 */
#include "host/native_renderer.h"

#include "platform/shared_library.h"
#include "sdk/text/wide_text.h"

std::wstring findModuleFile() {
    static const char source[] = "import os, sys\n"
                                 "res = None\n"
                                 "name = 'PyKelo%s' % ('.pyd' if sys.platform == 'win32' else '.so')\n"
                                 "for entry in sys.path:\n"
                                 "    path = os.path.join(entry, name)\n"
                                 "    if os.path.exists(path):\n"
                                 "        res = path\n"
                                 "        break\n";
    PyObject* found = nullptr;
    // A failed block leaves its error set, which would otherwise surface in a later, unrelated
    // Python call.
    if (!runPythonBlock(source, "res", &found)) PyErr_Clear();
    const std::wstring path = pythonToWide(found);
    Py_XDECREF(found);
    return path;
}

BasicKeloRenderer* getNativeRenderer(PyObject* object) {
    using Convert = void* (*)(PyObject*);
    // Kept once found. A failure is not remembered, so the next call searches again, for instance
    // after a script has extended sys.path.
    static Convert convert = nullptr;
    if (!convert) {
        const std::wstring path = findModuleFile();
        std::string error;
        void* module = path.empty() ? nullptr : platform::loadLibrary(wideToUtf8(path), error);
        if (module)
            convert =
                reinterpret_cast<Convert>(platform::findSymbol(module, "ConvertBasicKeloRendererFromPython"));
    }
    return convert ? static_cast<BasicKeloRenderer*>(convert(object)) : nullptr;
}
