// What the module does beside the bindings: the names it exports, and calls that need its objects' Python side.

#include "python/bindings.h"

#include "sipAPIPyKelo.h"

#define EXPORTED extern "C" __attribute__((visibility("default")))

EXPORTED PyObject* PyInit_PyKelo();
EXPORTED PyObject* initPyKelo() { return PyInit_PyKelo(); }

// The native renderer behind a script's object, or null; nothing changes its owner. With the interpreter's lock.
EXPORTED void* ConvertBasicKeloRendererFromPython(PyObject* object) {
    if (!object || object == Py_None) return nullptr;
    if (!sipCanConvertToType(object, sipType_BasicKeloRenderer, SIP_NOT_NONE | SIP_NO_CONVERTORS)) return nullptr;
    int failed = 0;
    void* renderer =
        sipConvertToType(object, sipType_BasicKeloRenderer, nullptr, SIP_NOT_NONE | SIP_NO_CONVERTORS, nullptr, &failed);
    PyErr_Clear();
    return failed ? nullptr : renderer;
}

EXPORTED PyObject* ConvertBasicKeloRendererToPython(void* renderer) {
    return sipConvertFromType(renderer, sipType_BasicKeloRenderer, nullptr);
}

void startRender(BasicKeloRenderer& renderer) {
    ThingsInUse used;
    // The script may let its callback go while the render reports to it.
    if (PyObject* callback = sipGetPyObject(renderer.get_progress_callback(), sipType_SimplifiedProgressCallback))
        used.push_back(holdReference(callback));
    renderer.startRender(std::move(used));
}
