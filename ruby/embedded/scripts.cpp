#include "ruby/embedded/scripts.h"

#include "ruby/embedded/python.h"
#include "ruby/reply.h"
#include "ruby/spawner.h"
#include "sdk/text/wide_text.h"

namespace {

const char rendererStartScript[] = R"(
import PyKelo
if not PyKelo.init_kelo(""):
    raise Exception("Error initializing PyKelo")
)";

PyOwned stringListToPython(const std::vector<std::wstring>& texts) {
    PyOwned list = checked(PyList_New(0));
    for (const std::wstring& text : texts) {
        const PyOwned element = toPython(text);
        if (!list || !element || PyList_Append(list.get(), element.get()) != 0) return checked(nullptr);
    }
    return list;
}

void writeToStderr(const std::wstring& line) {
    call(getAttribute(getAttribute(importModule("sys"), "stderr"), "write"), toPython(line + L"\n"));
}

// As the statement `import` would, in the main module.
bool importIntoMain(const std::string& name) {
    const PyOwned text = toPython(narrowToWide(name));
    if (!text || name.find('\0') != std::string::npos) return false;
    const PyOwned package =
        checked(PyImport_ImportModuleLevelObject(text.get(), nullptr, nullptr, nullptr, 0));
    const PyOwned main = importModule("__main__");
    if (!package || !main) return false;
    const std::string firstName = name.substr(0, name.find('.'));
    if (PyObject_SetAttrString(main.get(), firstName.c_str(), package.get()) != 0) printPythonError();
    return true;
}

void startRendererModule(ScopedGIL& gil) {
    if (!runPythonBlock(rendererStartScript, nullptr, nullptr)) {
        printPythonError();
        gil.endInterpreter();
    } else if (getCallbackDictionary()) {
        startSpawner();
    }
}

PyOwned getUtility(const char* name) { return getAttribute(importModule("Orlith.orlutils"), name); }
PyOwned getCallback(const char* name) { return getAttribute(importModule("pyCallbacks"), name); }

std::wstring createMaterial(const std::wstring& kind, const std::wstring& name) {
    return textOf(call(getUtility("create_material"), toPython(kind), toPython(name)).get());
}

} // namespace

std::wstring callPythonCallback(const std::wstring& name, const std::vector<std::wstring>& arguments) {
    ScopedGIL gil;
    if (!gil || !getCallbackDictionary()) return {};
    const PyOwned function(
        Py_XNewRef(PyDict_GetItemString(getCallbackDictionary(), wideToUtf8(name).c_str())));
    if (!function) writeToStderr(L"We could not find a callback called '" + name + L"'");
    return textOf(call(function, stringListToPython(arguments)).get());
}

std::wstring callReadHandler(const std::wstring& text) {
    ScopedGIL gil;
    if (!gil || !getCallbackDictionary()) return {};
    return textOf(call(getReadHandler(), toPython(text)).get());
}

void printToPythonStderr(const std::wstring& text) {
    if (ScopedGIL gil; gil && getCallbackDictionary()) writeToStderr(text);
}

void loadPythonModule(const std::string& name) {
    ScopedGIL gil;
    if (!gil) return;
    if (!importIntoMain(name)) {
        InterpreterUnlock unlock;
        showRubyMessage(
            "Kelo for Dizuruze was not able load, because it could not locate all dependent files");
    } else if (name == "init") {
        startRendererModule(gil);
    }
}

void initRenderer(const std::wstring& text) { callPythonCallback(L"init_renderer", {text}); }

std::optional<ProxyExportSettings> askProxyExportSettings() {
    ScopedGIL gil;
    const PyOwned tuple = gil ? call(getCallback("save_proxy_klmesh")) : nullptr;
    if (!tuple) return std::nullopt;
    ProxyExportSettings answer;
    PyObject* path = nullptr;
    if (!PyArg_ParseTuple(tuple.get(), "Oiiiii", &path, &answer.exportMethod, &answer.answersWithPath,
                          &answer.previewFaces, &answer.unused, &answer.fixesPreviewFaces)) {
        printPythonError();
        return std::nullopt;
    }
    answer.path = textOf(path);
    return answer;
}

std::wstring populateMultiMaterial(const std::wstring& name, const std::map<int, std::wstring>& slots) {
    ScopedGIL gil;
    const std::wstring multi = gil ? createMaterial(L"Multi Material", name) : L"";
    if (multi.empty()) return {};
    const PyOwned populate = getCallback("populate_multi_material");
    const PyOwned namesById = checked(PyDict_New());
    if (!populate || !namesById) return multi;
    for (const auto& [id, suffix] : slots) {
        const std::wstring made = createMaterial(L"Standard", multi + suffix);
        if (!made.empty()) call(getAttribute(namesById, "__setitem__"), toPython(id), toPython(made));
    }
    call(populate, checked(Py_BuildValue("[uOi]", multi.c_str(), namesById.get(), 1)));
    return multi;
}

std::wstring browseForFile(const FileDialog& dialog) {
    ScopedGIL gil;
    if (!gil) return {};
    const PyOwned parent(Py_NewRef(Py_None)), empty = toPython(L"");
    const PyOwned path =
        call(getUtility("BrowseForFile"), parent, toPython(dialog.title), empty, toPython(dialog.filter),
             empty, toPython(dialog.opens), empty, toPython(dialog.key));
    return textOf(path.get());
}
