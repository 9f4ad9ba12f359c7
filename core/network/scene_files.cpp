/*
 * Passes the files that a scene names from a workstation to a render server, part by part. On the
 * workstation, OfferedFiles::read checks a name against the scene, keeps a KnownFile for it and
 * answers with a size, a version and some bytes. On the server, FileCopies compares such a state
 * with a file of its own or an earlier copy, and otherwise names a path for a new one. Versions
 * come from KnownFile::open and agree only if the seeds do.
 */
#include "core/network/scene_files.h"

#include "bitmaps/manager/asset_search.h"
#include "bitmaps/manager/tile_names.h"
#include "core/network/message_link.h"
#include "platform/file.h"
#include "platform/paths.h"

#include <kelo/scene.h>
#include <kelo/sequence.h>

#include <algorithm>
#include <optional>
#include <span>

namespace KUtils {

namespace fs = std::filesystem;

// Files out of one archive can have the same name, size and time, so that only their contents tell them
// apart.
static std::optional<int64_t> hashContents(platform::File& file, uint64_t seed,
                                           const std::function<bool()>& isWanted) {
    uint64_t hash = seed;
    std::vector<uint64_t> words(MessageLink::scenePart / sizeof(uint64_t));
    for (int64_t left = file.size(); left > 0;) { // devices have no size, and may have no end
        unsigned count = 0;
        // The zeros pad a last incomplete word, so that its hash does not depend on the part
        // before: 9 bytes give (9 + 7) / 8 = 2 words.
        std::ranges::fill(words, 0);
        // A file that has shrunk yields no bytes before left reaches 0; without the test of count
        // the loop would not end.
        if (!isWanted() || file.read(words.data(), MessageLink::scenePart, count) || !count) return {};
        left -= count;
        for (const uint64_t word : std::span(words).first((count + 7) / 8)) {
            hash = (hash ^ word) * 0x9E3779B97F4A7C15; // an odd number: no two words give the same
            hash ^= hash >> 32;
        }
    }
    return int64_t(hash);
}

FileState KnownFile::open(platform::File& file, uint64_t seed, const std::function<bool()>& isWanted) {
    std::lock_guard lock(mutex);
    std::error_code error;
    // Taken before the contents are read: if the file changes meanwhile, the older time is kept
    // and the next call hashes again.
    const auto time = fs::last_write_time(path, error);
    if (error || file.open(path.c_str(), true, false, platform::File::existing)) return {};
    if (state.size != file.size() || changed != time) {
        const std::optional<int64_t> version = hashContents(file, seed, isWanted);
        if (!version) return {FileState::refused};
        state = {file.size(), *version};
        changed = time;
    }
    return state;
}

// --- workstation

OfferedFiles::OfferedFiles(KeloRenderer& renderer) : renderer(renderer) {
    auto* wanted = queryInterface<SequenceDataCapabilitiesNotification>(renderer.getSequenceData());
    isOn = wanted && wanted->transferAssets;
    if (wanted && !wanted->useCachedAssets) // new versions: servers fetch every file again
        seed = uint64_t(std::chrono::system_clock::now().time_since_epoch().count());
}

bool OfferedFiles::isInScene(const std::string& name) {
    auto* access = queryInterface<CommandQueueInterface>(&renderer);
    PluginManager* manager = renderer.getPluginManager();
    return access && manager &&
           std::ranges::any_of(access->getCommandQueue()->getTexts(*manager),
                               [&](const std::string& text) { return standsFor(text, name); });
}

FilePart OfferedFiles::read(const std::string& name, int64_t offset) {
    if (!isOn) return {{FileState::refused}};
    std::unique_lock lock(mutex);
    // A name is checked against the scene only until its file is found; a missing file is looked
    // for again at the next request.
    auto file = files.find(name);
    if (file == files.end()) {
        std::string path = name;
        if (!isInScene(name)) return {{FileState::refused}};
        if (!findAssetFile(path, nullptr)) return {};
        file = files.try_emplace(name, path).first;
    }
    // Map entries do not move and none is erased, so the reference outlives the lock, and others
    // get their files while this one is hashed.
    lock.unlock();
    return readPart(file->second, offset);
}

FilePart OfferedFiles::readPart(KnownFile& offered, int64_t offset) {
    platform::File file;
    FilePart part{offered.open(file, seed, [this] { return isOn.load(); })};
    // With 9 bytes and offset 2, 7 are left. A missing or refused file has a negative size and
    // thus no bytes.
    const int64_t length = std::min<int64_t>(MessageLink::scenePart, part.state.size - offset);
    if (offset < 0 || length <= 0) return part;
    part.bytes.resize(size_t(length));
    unsigned count = 0;
    const bool isRead = file.seek(offset, SEEK_SET) == 0 &&
                        file.read(part.bytes.data(), unsigned(length), count) == 0 && count == length;
    return isRead ? part : FilePart{{FileState::refused}};
}

// --- server

bool FileCopies::isSame(const std::string& own, const FileState& state,
                        const std::function<bool()>& isWanted) {
    std::error_code error;
    // On failure file_size gives the largest number, which becomes -1 here and would equal
    // FileState::missing, hence the test of error.
    if (int64_t(fs::file_size(own, error)) != state.size || error) return false;
    platform::File file;
    constexpr uint64_t seed = 0; // a workstation with another one wants every file to be fetched
    return ownFiles.try_emplace(own, own).first->second.open(file, seed, isWanted) == state;
}

std::string FileCopies::find(const std::string& name, const FileState& state) {
    const auto found = std::ranges::find_if(copies, [&](const Copy& copy) {
        // The system may have tidied up the temporary folder.
        return copy.name == name && copy.state == state && fs::exists(copy.path);
    });
    if (found == copies.end()) return {};
    // Moving the copy to the end while marking it with the current scene keeps the list sorted by
    // scene, so that dropOldest need only look at the front.
    copies.splice(copies.end(), copies, found);
    found->scene = scene;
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
    copies.push_back({name, state, path, scene});
}

bool FileCopies::dropOldest() {
    if (copies.empty() || copies.front().scene == scene) return false;
    std::error_code ignored;
    fs::remove(copies.front().path, ignored);
    fs::remove(copies.front().path + ".klimg", ignored); // the mip map that a texture may have on disk
    copies.pop_front();
    return true;
}

void FileCopies::endScene() {
    constexpr int64_t mostBytes = int64_t(4) << 30;
    // Counts up first, as dropOldest refuses copies of the current scene. With copies of 3, 2 and
    // 1 GiB, oldest first, only the first goes: 6 - 3 fits into 4.
    scene++;
    int64_t bytes = 0;
    for (const Copy& copy : copies) bytes += copy.state.size;
    while (bytes > mostBytes) {
        bytes -= copies.front().state.size;
        dropOldest();
    }
}

} // namespace KUtils
