#include "core/network/scene_files.h"

#include "bitmaps/manager/asset_search.h"
#include "bitmaps/manager/tile_names.h"
#include "core/network/message_link.h"
#include "platform/file.h"
#include "platform/paths.h"

#include <kelo/scene.h>
#include <kelo/sequence.h>

#include <algorithm>
#include <filesystem>

namespace KUtils {

namespace fs = std::filesystem;

// --- workstation

OfferedFiles::OfferedFiles(KeloRenderer& renderer) : renderer(renderer) {
    auto* wanted = queryInterface<SequenceDataCapabilitiesNotification>(renderer.getSequenceData());
    isOn = wanted && wanted->transferAssets;
    if (wanted && !wanted->useCachedAssets) // new versions: servers fetch every file again
        firstVersion = std::chrono::system_clock::now().time_since_epoch().count();
}

std::optional<std::string> OfferedFiles::findPath(const std::string& name) {
    std::lock_guard lock(mutex);
    if (const auto known = paths.find(name); known != paths.end()) return known->second;
    auto* access = queryInterface<CommandQueueInterface>(&renderer);
    PluginManager* manager = renderer.getPluginManager();
    if (!access || !manager ||
        std::ranges::none_of(access->getCommandQueue()->getTexts(*manager),
                             [&](const std::string& text) { return standsFor(text, name); }))
        return {};
    std::string path = name;
    if (!findAssetFile(path, nullptr)) return "";
    return paths[name] = path;
}

FilePart OfferedFiles::read(const std::string& name, int64_t offset) {
    const std::optional<std::string> path = isOn ? findPath(name) : std::nullopt;
    if (!path) return {{FileState::refused}};
    return path->empty() ? FilePart() : readPart(*path, offset);
}

FilePart OfferedFiles::readPart(const std::string& path, int64_t offset) const {
    std::error_code error;
    const auto changed = fs::last_write_time(path, error).time_since_epoch().count();
    platform::File file;
    if (error || file.open(path.c_str(), true, false, platform::File::existing)) return {};
    FilePart part{{file.size(), firstVersion + changed}};
    const int64_t length = std::min<int64_t>(MessageLink::scenePart, part.state.size - offset);
    if (offset < 0 || length <= 0) return part;
    part.bytes.resize(size_t(length));
    unsigned count = 0;
    const bool isRead = file.seek(offset, SEEK_SET) == 0 &&
                        file.read(part.bytes.data(), unsigned(length), count) == 0 && count == length;
    return isRead ? part : FilePart{{FileState::refused}};
}

// --- server

std::string FileCopies::find(const std::string& name, const FileState& state) {
    const auto found = std::ranges::find_if(copies, [&](const Copy& copy) {
        return copy.name == name && copy.state == state &&
               fs::exists(copy.path); // the system may have tidied up the temporary folder
    });
    if (found == copies.end()) return {};
    copies.splice(copies.end(), copies, found);
    return found->path;
}

// The path keeps the extension of the name: image readers go by it.
std::string FileCopies::newPath(const std::string& name) {
    const std::string folder = getFolderForCopies() + "/files";
    fs::create_directories(folder);
    std::string extension = fs::path(platform::fileNameOf(name)).extension();
    const auto isPlain = [](unsigned char c) { return c < 128 && std::isalnum(c); };
    if (extension.empty() || !std::all_of(extension.begin() + 1, extension.end(), isPlain)) extension.clear();
    return folder + "/" + std::to_string(++made) + extension.substr(0, 16);
}

void FileCopies::add(const std::string& name, const FileState& state, const std::string& path) {
    copies.push_back({name, state, path});
}

void FileCopies::dropOldest() {
    constexpr int64_t mostBytes = int64_t(4) << 30;
    int64_t bytes = 0;
    for (const Copy& copy : copies) bytes += copy.state.size;
    for (; bytes > mostBytes; copies.pop_front()) {
        std::error_code ignored;
        fs::remove(copies.front().path, ignored);
        fs::remove(copies.front().path + ".klimg", ignored); // the mip map that a texture may have on disk
        bytes -= copies.front().state.size;
    }
}

} // namespace KUtils
