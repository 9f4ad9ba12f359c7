/*
 * Finds the temporary folder for shared scenes, and reads the pack of assets that follows a scene
 * in its archive. Both lean on Python scripts, which callPython calls by name, turning errors into
 * null. A packed zip is copied into the folder block by block, its names are looked through, and
 * only then does a script extract it. A search path is handed to the process's assets path and to
 * the scripts.
 */
#include "host/dr_assets.h"

#include "host/core_start.h"
#include "host/interpreter.h"
#include "platform/temporary_folder.h"
#include "sdk/files/folders.h"
#include "sdk/text/wide_text.h"

#include <QStringList>

#include <fstream>

using namespace OrlKeloCore;

// Null where there is no interpreter or no such function, and after an error.
static PythonReference callPython(const char* module, const char* function,
                                  const std::vector<std::wstring>& arguments) {
    if (!Py_IsInitialized()) return nullptr;
    InterpreterLock lock;
    PyObject* found = PyImport_ImportModule(module);
    // Follows a dotted name one attribute at a time: "FileFinder.addSearchPath" takes FileFinder
    // from the module and addSearchPath from that. Each step drops the reference before it, and
    // after a failure found stays null to the end.
    for (const QString& name : QString(function).split('.')) {
        PyObject* part = found ? PyObject_GetAttrString(found, name.toUtf8().constData()) : nullptr;
        Py_XSETREF(found, part);
    }
    PyObject* values = PyTuple_New(Py_ssize_t(arguments.size()));
    for (size_t i = 0; i < arguments.size(); i++)
        PyTuple_SET_ITEM(values, Py_ssize_t(i),
                         PyUnicode_FromWideChar(arguments[i].data(), Py_ssize_t(arguments[i].size())));
    PyObject* result = found ? PyObject_CallObject(found, values) : nullptr;
    // An exception left standing would turn up in some later, unrelated call into Python.
    if (!result) PyErr_Clear();
    const PythonReference kept = holdReference(result);
    Py_XDECREF(result);
    Py_XDECREF(values);
    Py_XDECREF(found);
    return kept;
}

static PythonReference callScripts(const char* function, const std::vector<std::wstring>& arguments) {
    return callPython("Orlith.orlutils", function, arguments);
}

const std::wstring& getDRTempFolder() {
    InterpreterUnlock unlock; // the script of a first call needs the lock while others wait for its folder
    static const std::wstring folder = [] {
        if (const PythonReference text = callScripts("getTempDir", {})) {
            InterpreterLock lock;
            return pythonToWide(text.get());
        }
        // Static like the path itself, so that the folder's owner is not destroyed while callers
        // still use the path.
        static const platform::TemporaryFolder own(findWritableTempDir() + "/KeloDR-");
        return narrowToWide(own.getPath());
    }();
    return folder;
}

// True for "a/../b", for "/etc/x", whose first part is empty, and for "C:\x", whose first part
// holds a colon. "textures/wood.png" stays inside. An empty name counts as leading out.
static bool leadsOut(const std::wstring& name) {
    const QStringList parts = QString::fromStdWString(name).replace('\\', '/').split('/');
    return parts.contains("..") || parts.first().isEmpty() || parts.first().contains(':');
}

// Unpacked, a name that leads out of the folder would write anywhere.
static bool staysInFolder(const std::wstring& zip) {
    const PythonReference file = callPython("zipfile", "ZipFile", {zip});
    if (!file) return false;
    InterpreterLock lock;
    PyObject* names = PyObject_CallMethod(file.get(), "namelist", nullptr);
    bool good = names;
    for (Py_ssize_t i = 0; good && i < PyList_Size(names); i++)
        good = !leadsOut(pythonToWide(PyList_GetItem(names, i)));
    PyErr_Clear();
    Py_XDECREF(names);
    return good;
}

std::optional<uint32_t> copyBlock(QuickArchive& archive, std::ostream& out, uint32_t longest) {
    if (archive.bytesLeft() == 0) return {};
    std::vector<char> block(longest);
    const uint32_t length = archive.readSizedBlock(block.data(), longest, false);
    // A length above the limit means that the block did not fit, and nothing is written. A length
    // of 0 is a block all the same, unlike the empty result.
    if (length > longest) return {};
    out.write(block.data(), std::streamsize(length));
    return length;
}

bool DRPackFile::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(2));
    return true;
}

bool DRPackFile::deserialize(QuickArchive& archive) {
    uint32_t version = 0;
    archive.readUInt(version);
    // serialize writes version 2 with nothing behind it, so for such a pack reading ends here and
    // succeeds.
    if (version != versionWord(1)) return true;
    enum { zipFile = 1, searchPath = 2 };
    int kind = 0;
    archive.readInt(kind);
    if (kind == zipFile) {
        const std::wstring folder = getDRTempFolder(), zip = folder + L"/packFile.zip";
        int blocks = 0;
        archive.readInt(blocks);
        if (blocks < 0) return false;
        std::ofstream out(wideToUtf8(zip), std::ios::binary);
        for (; blocks > 0; blocks--)
            if (!copyBlock(archive, out, 32768)) return false;
        // Closed before the check, so that a failure to write the last bytes shows in out, and so
        // that the scripts find the whole zip on disk.
        out.close();
        if (!out || !staysInFolder(zip)) return false;
        addAssetsFolder(wideToUtf8(folder));
        callScripts("extractPackFileTo", {zip, folder});
    } else if (kind == searchPath) {
        std::string path;
        archive.readString(path);
        if (path.empty()) return true;
        addAssetsFolder(path);
        callScripts("FileFinder.addSearchPath", {narrowToWide(path)});
    }
    return true;
}
