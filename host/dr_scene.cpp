#include "host/dr_scene.h"

#include "host/advanced_plugin_renderer.h"
#include "host/core_start.h"
#include "host/interpreter.h"
#include "platform/environment.h"
#include "platform/paths.h"
#include "sdk/files/folders.h"
#include "sdk/text/format.h"
#include "sdk/text/wide_text.h"

#include <kelo/change_list.h>

#include <QTemporaryDir>

#include <algorithm>
#include <cstring>
#include <fstream>

using namespace KUtils;
using namespace OrlKeloCore;

namespace {

size_t sizeOf(const QuickArchive& archive) { return archive.getPageCount() * QuickArchive::pageSize; }

// Blocks of the full size, and a shorter one at the end. False: the archive holds something else.
template<class Last>
bool copyBlocks(QuickArchive& archive, std::ofstream& out, uint32_t blockSize, Last isLast) {
    std::vector<char> block(blockSize);
    for (size_t copied = 0; copied <= sizeOf(archive);) {
        const uint32_t length = archive.readSizedBlock(block.data(), blockSize, false);
        if (length > blockSize) return false;
        out.write(block.data(), std::streamsize(length));
        copied += length + sizeof length;
        if (isLast(length)) return bool(out);
    }
    return false;
}

// The numbers that light and sampling need, in the order of the archive.
template<class Visit> void forSettings(KeloParams& p, const Visit& visit) {
    const auto visitAll = [&](auto&... values) { (visit(values), ...); };
    auto& gi = p.gi;
    auto& map = p.irradianceMap;
    auto& cache = p.lightCache;
    auto& sampler = p.imageSampler;
    visitAll(gi.on, gi.refract_caustics, gi.saturation, gi.contrast, gi.contrast_base, gi.primary_engine,
             gi.secondary_engine, gi.primary_multiplier);
    visitAll(map.min_rate, map.max_rate, map.subdivs, map.interp_samples, map.mode, map.lookup_mode);
    visitAll(gi.secondary_multiplier, map.color_threshold, map.interpolation_mode, cache.mode, map.file,
             cache.file);
    visitAll(cache.subdivs, cache.depth, p.dmcGI.subdivs, p.dmcGI.depth, cache.sample_size,
             map.normal_threshold);
    visitAll(sampler.type, sampler.dmc_threshold, sampler.dmc_minSubdivs, sampler.dmc_maxSubdivs,
             sampler.subdivision_minRate, sampler.subdivision_maxRate, gi.reflect_caustics);
}

} // namespace

// --- scene

XMLDRScene::XMLDRScene(std::vector<std::wstring> files, AdvancedPluginRenderer* renderer)
    : files(std::move(files)), renderer(renderer) {
    if (!renderer || renderer->rt_engine_mode() != 0) return;
    CommandQueue& queue = *renderer->getCommandQueue();
    for (int position = 0; position < queue.getNumSceneChanges();) {
        int next = position;
        const int size = queue.copySceneChangesToBuffer(nullptr, position, &next);
        if (next <= position) break;
        ChangeBuffer& buffer = changes.emplace_back(size_t(size));
        queue.copySceneChangesToBuffer(buffer.data(), position, &next);
        position = next;
    }
}

XMLDRScene::XMLDRScene(std::wstring descriptionPath, AdvancedPluginRenderer* renderer)
    : descriptionPath(std::move(descriptionPath)), renderer(renderer) {}

bool XMLDRScene::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(4));
    archive.writeInt(int(changes.size()));
    for (const ChangeBuffer& buffer : changes) {
        archive.writeInt(int(buffer.size()));
        archive.writeSizedBlock(buffer.data(), buffer.size());
    }
    archive.writeInt(1);
    KeloParams defaults;
    KeloSequenceData* sequence = renderer ? renderer->getHostSequenceData() : nullptr;
    forSettings(sequence ? *sequence : defaults, [&](auto& value) {
        if constexpr (std::is_same_v<decltype(value), int&>)
            archive.writeInt(value);
        else if constexpr (std::is_same_v<decltype(value), float&>)
            archive.writeFloat(value);
        else
            archive.writeString(value ? value : "");
    });
    return true;
}

bool XMLDRScene::deserialize(QuickArchive& archive) {
    uint32_t version = 0;
    archive.readUInt(version);
    if (version & 0xffff) return true;
    switch (version >> 16) {
    case 1:
        return readDescription(archive, 1);
    case 2:
        return readDescription(archive, 2) && readChanges(archive);
    case 3:
        return readChanges(archive);
    case 4: {
        if (!readChanges(archive)) return false;
        int marker = 0;
        archive.readInt(marker);
        if (marker == 1) readSettings(archive);
        return true;
    }
    default:
        return true; // of a time to come: nothing in it is for us
    }
}

bool XMLDRScene::readDescription(QuickArchive& archive, int version) {
    std::ofstream out(wideToUtf8(descriptionPath), std::ios::binary);
    constexpr uint32_t blockSize = 2048;
    if (version == 2)
        return copyBlocks(archive, out, blockSize, [](uint32_t length) { return length < blockSize; });
    int size = 0;
    archive.readInt(size);
    if (size < 0 || size_t(size) > sizeOf(archive)) return false;
    std::vector<char> text(size_t(size), 0);
    archive.readBytes(text.data(), text.size());
    out.write(text.data(), std::streamsize(text.size()));
    return bool(out);
}

bool XMLDRScene::readChanges(QuickArchive& archive) {
    int count = 0;
    archive.readInt(count);
    if (count < 0 || size_t(count) > sizeOf(archive)) return false;
    for (int i = 0; i < count; i++) {
        int size = 0;
        archive.readInt(size);
        if (size < 0 || size_t(size) > sizeOf(archive)) return false;
        ChangeBuffer buffer(size_t(size), 0);
        if (archive.readSizedBlock(buffer.data(), uint32_t(size), false) != uint32_t(size)) return false;
        changes.push_back(std::move(buffer));
    }
    return true;
}

void XMLDRScene::readSettings(QuickArchive& archive) {
    SequenceData* sequence = renderer ? renderer->getHostSequenceData() : nullptr;
    if (!sequence) return;
    auto text = std::begin(sequence->receivedTexts);
    forSettings(*sequence, [&](auto& value) {
        if constexpr (std::is_same_v<decltype(value), int&>) {
            archive.readInt(value);
        } else if constexpr (std::is_same_v<decltype(value), float&>) {
            archive.readFloat(value);
        } else {
            archive.readString(*text);
            value = text++->c_str();
        }
    });
}

bool XMLDRScene::saveToFile(const std::wstring& path) {
    QuickArchive archive;
    return serialize(archive) && DRPackFile().serialize(archive) && archive.saveToFile(path);
}

bool XMLDRScene::LoadFromFile(const std::wstring& path) {
    QuickArchive archive;
    if (!archive.loadFromFile(path)) {
        debugPrintf("[XMLDRScene::LoadFromFile] - failed to load DR scene at path '%s'\n",
                    wideToUtf8(path).c_str());
        return false;
    }
    const bool isScene = deserialize(archive);
    if (!isScene) debugPrintf("[XMLDRScene::LoadFromFile] - failed to deserialize DR scene\n");
    // Behind a broken scene nobody knows where the assets begin.
    if (isScene && !DRPackFile().deserialize(archive))
        debugPrintf("[XMLDRScene::LoadFromFile] - failed to deserialize DR PackFile\n");
    return isScene;
}

bool writeDRSceneXml(const std::vector<std::wstring>& files, const std::wstring& path) {
    std::ofstream out(wideToUtf8(path), std::ios::binary);
    out << "<DRScene>\n";
    for (const std::wstring& file : files) {
        std::ifstream in(wideToUtf8(file), std::ios::binary);
        if (in.peek() != std::ifstream::traits_type::eof()) out << in.rdbuf();
    }
    out << "</DRScene>\n";
    return bool(out.flush());
}

// --- assets

// Calls a function of the product's scripts, where there are any.
static PythonReference callScripts(const char* function, const std::vector<std::wstring>& arguments) {
    if (!Py_IsInitialized()) return nullptr;
    InterpreterLock lock;
    PyObject* found = PyImport_ImportModule("Orlith.orlutils");
    for (const QString& name : QString(function).split('.')) {
        PyObject* part = found ? PyObject_GetAttrString(found, name.toUtf8().constData()) : nullptr;
        Py_XSETREF(found, part);
    }
    PyObject* values = PyTuple_New(Py_ssize_t(arguments.size()));
    for (size_t i = 0; i < arguments.size(); i++)
        PyTuple_SET_ITEM(values, Py_ssize_t(i),
                         PyUnicode_FromWideChar(arguments[i].data(), Py_ssize_t(arguments[i].size())));
    PyObject* result = found ? PyObject_CallObject(found, values) : nullptr;
    if (!result) PyErr_Clear();
    const PythonReference kept = holdReference(result);
    Py_XDECREF(result);
    Py_XDECREF(values);
    Py_XDECREF(found);
    return kept;
}

const std::wstring& getDRTempFolder() {
    static const std::wstring folder = [] {
        if (const PythonReference text = callScripts("getTempDir", {})) {
            InterpreterLock lock;
            return pythonToWide(text.get());
        }
        static QTemporaryDir own(QString::fromStdString(findWritableTempDir()) + "/KeloDR");
        return own.path().toStdWString();
    }();
    return folder;
}

// Names that lead out of the folder would write anywhere.
static bool staysInFolder(const std::wstring& zip) {
    if (!Py_IsInitialized()) return false;
    InterpreterLock lock;
    const std::string source = "import zipfile\n"
                               "names = zipfile.ZipFile(bytes.fromhex('" +
                               QByteArray::fromStdString(wideToUtf8(zip)).toHex().toStdString() +
                               "').decode()).namelist()\n"
                               "parts = [name.replace('\\\\', '/').split('/') for name in names]\n"
                               "res = not any('..' in p or p[0] == '' or ':' in p[0] for p in parts)\n";
    PyObject* result = nullptr;
    const bool good = runPythonBlock(source.c_str(), "res", &result) && result == Py_True;
    PyErr_Clear();
    Py_XDECREF(result);
    return good;
}

bool DRPackFile::serialize(QuickArchive& archive) {
    archive.writeUInt(versionWord(2));
    return true;
}

bool DRPackFile::deserialize(QuickArchive& archive) {
    uint32_t version = 0;
    archive.readUInt(version);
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
        if (blocks > 0 && !copyBlocks(archive, out, 32768, [&](uint32_t) { return --blocks == 0; }))
            return false;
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

// --- changes

namespace {

bool isInside(const std::string& path, const TrustedFolders& folders) {
    return std::ranges::any_of(folders,
                               [&](const std::string& folder) { return platform::isBelow(path, folder); });
}

} // namespace

int applySceneChanges(const XMLDRScene::ChangeBuffer& buffer, KeloScene* scene, const TrustedFolders& folders,
                      std::string* lack) {
    ChangeList list(buffer.data(), buffer.size());
    if (!scene || buffer.size() < 2 * sizeof(int)) return 0;
    std::printf("New data index is %i         \r", list.dataIndex);
    int ended = 0;
    const bool logging = scene->getLogSceneChanges();
    scene->setLogSceneChanges(false);
    for (ChangeRecord record; list.next(record);) {
        if (record.kind == ChangeRecord::createPlugin) {
            if (!scene->getPluginManager()->getPluginDesc(record.type) && lack)
                *lack = "There is no plug-in library for \"" + std::string(record.name) + "\" (type " +
                        std::to_string(record.type) + ")";
            scene->newPlugin(record.type, record.name, record.instance);
        } else if (record.kind == ChangeRecord::changeParam) {
            record.setParameter(*scene);
        } else if (record.kind == ChangeRecord::readFile) {
            if ((!isInside(record.name, folders) || scene->readFile(record.name, nullptr).error()) && lack)
                *lack = "The scene file \"" + std::string(record.name) + "\" cannot be read";
        } else if (record.kind == ChangeRecord::endOfSet) {
            ended = 1;
        }
    }
    scene->setLogSceneChanges(logging);
    return ended;
}

// --- control port

static const char controlPort[] = "KELO_DR_CONTROLPORT";
constexpr int defaultControlPort = 20204;

bool setDRControlPort(int port) {
    if (port == defaultControlPort || port == defaultControlPort + 1) return false;
    platform::setEnvironment(controlPort, std::to_string(port).c_str());
    return true;
}

int getDRControlPort() {
    const auto value = platform::getEnvironment(controlPort);
    return value ? std::atoi(value->c_str()) : defaultControlPort;
}
