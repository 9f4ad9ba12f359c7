/*
 * Turns the file name in a scene into a file that this machine can read. The name is expanded,
 * tried at its own path and in the asset folders, first exactly and then ignoring case; the result
 * goes through the AssetSource, and a resolver may help if nothing came of it. The readable
 * folders and the source share one mutex, while the list of asset folders is cached behind
 * another. Set both before rendering, since searches consult them as they run.
 */
#include "bitmaps/manager/asset_search.h"

#include "bitmaps/manager/bitmap_manager.h"
#include "platform/environment.h"
#include "platform/paths.h"
#include "sdk/files/path_lists.h"
#include "sdk/files/paths.h"
#include "sdk/progress/abort.h"
#include "sdk/progress/progress_callback.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <strings.h>
#include <vector>

namespace KUtils {

namespace {

namespace fs = std::filesystem;
using std::chrono::steady_clock;

std::mutex strangerMutex; // guards readableFolders and assetSource
std::vector<std::string> readableFolders;
AssetSource assetSource;

// Permission is asked first, so a forbidden path looks the same whether or not it exists. Errors
// of the disk count as no file.
bool isFile(const fs::path& path) {
    std::error_code error;
    return mayReadAsset(path) && fs::exists(path, error) && !fs::is_directory(path, error);
}

// The path as the disk spells it, or an empty one.
fs::path findIgnoringCase(const fs::path& path) {
    // Walks down from the root one part at a time: /maps/Wood.PNG may become /Maps/wood.png. A
    // relative path starts out empty.
    fs::path found = path.root_path();
    for (const fs::path& part : path.relative_path()) {
        std::error_code error;
        // An exact name spares listing the folder, which can be slow.
        if (fs::exists(found / part, error)) {
            found /= part;
            continue;
        }
        fs::path match;
        // An empty path cannot be listed, so the current folder stands in. If several names differ
        // only in case, the last one listed is taken.
        for (fs::directory_iterator entry(found.empty() ? "." : found, error), end; !error && entry != end;
             entry.increment(error))
            if (const fs::path name = entry->path().filename(); !strcasecmp(name.c_str(), part.c_str()))
                match = name;
        if (match.empty()) return {};
        found /= match;
    }
    return isFile(found) ? found : fs::path();
}

// The folders in the list that exist. It can take minutes to learn that a network's folder is gone, hence the
// warnings.
std::vector<std::string> findFolders(const std::string& assetsPath, ProgressCallback* progress) {
    std::vector<std::string> folders;
    for (const std::string& entry : splitPaths(assetsPath)) {
        std::string folder = platform::nativePath(entry);
        std::error_code ignored;
        const auto start = steady_clock::now();
        const bool exists = std::filesystem::exists(folder, ignored);
        const double seconds = std::chrono::duration<double>(steady_clock::now() - start).count();
        if (seconds > 1 && progress) {
            progress->WarningMsg(
                "Time for checking KELO_ASSETS_PATH path \"%s\" : %.2f seconds! Path was %saccessible.\n",
                entry.c_str(), seconds, exists ? "" : "not ");
            progress->WarningMsg(
                "Removing \"%s\" from the KELO_ASSETS_PATH environment variable will speed up "
                "rendering!\n",
                entry.c_str());
        }
        // The closing slash lets findOnThisMachine append a file name directly.
        if (exists) folders.push_back(folder.ends_with('/') ? folder : folder + '/');
    }
    return folders;
}

// Looked up again when the variable has changed: received scenes add folders.
std::vector<std::string> getFolders(ProgressCallback* progress) {
    static std::mutex mutex;
    static std::string known;
    static std::vector<std::string> folders;
    const std::string assetsPath = platform::getEnvironment("KELO_ASSETS_PATH").value_or("");
    // Held during the search of the folders too, so other threads wait for one slow check and do
    // not repeat it.
    std::lock_guard lock(mutex);
    // Both start out empty, so an unset variable causes no search. Callers get a copy, as another
    // thread may replace the list.
    if (assetsPath != known) folders = findFolders(assetsPath, progress);
    known = assetsPath;
    return folders;
}

// On a render server names come from other machines: they expand only variables that hold a readable folder,
// since messages and searches would tell the value of any other.
std::string expandAssetName(const std::string& name) {
    return expandEnvironmentVariables(
        name, [](const std::string& folder) { return mayReadAsset(folder + "/file"); });
}

} // namespace

void setReadableFolders(std::vector<std::string> folders) {
    std::lock_guard lock(strangerMutex);
    readableFolders = std::move(folders);
}

std::string getFolderForCopies() {
    std::lock_guard lock(strangerMutex);
    return readableFolders.empty() ? "" : readableFolders.front();
}

void setAssetSource(AssetSource source) {
    std::lock_guard lock(strangerMutex);
    assetSource = std::move(source);
}

static std::string askAssetSource(const std::string& name, const std::string& own) {
    std::unique_lock lock(strangerMutex);
    // Copied and called without the lock: a source that calls mayReadAsset would otherwise wait
    // for itself forever.
    const AssetSource source = assetSource;
    lock.unlock();
    return source ? source(name, own) : own;
}

bool mayReadAsset(const std::string& path) {
    std::lock_guard lock(strangerMutex);
    return readableFolders.empty() || std::ranges::any_of(readableFolders, [&](const auto& folder) {
               return platform::isBelow(path, folder);
           });
}

static std::string findOnThisMachine(const std::string& path, ProgressCallback* progress) {
    const std::string expanded = expandAssetName(path);
    // For /proj/Wood.png and folders /a/ and /b/, the candidates are /proj/Wood.png, /a/Wood.png
    // and /b/Wood.png, in this order.
    std::vector<fs::path> candidates = {platform::nativePath(expanded)};
    const std::string name(platform::fileNameOf(expanded));
    for (const std::string& folder : getFolders(progress)) candidates.push_back(folder + name);
    // All candidates are tried exactly before any is tried loosely, so Wood.png in the last folder
    // beats wood.png in the first.
    for (const bool exactly : {true, false})
        for (const fs::path& candidate : candidates) {
            const fs::path found = !exactly            ? findIgnoringCase(candidate)
                                   : isFile(candidate) ? candidate
                                                       : fs::path();
            if (!found.empty()) return found;
        }
    return {};
}

bool findAssetFile(std::string& path, ProgressCallback* progress) {
    if (path.empty()) return false;
    // The source is asked even if nothing was found here, with the name as the scene gives it. On
    // failure path keeps that name, which the error message then shows.
    const std::string found = askAssetSource(path, findOnThisMachine(path, progress));
    if (!found.empty()) path = found;
    return !found.empty();
}

bool reportMissingAsset(std::string& path, ProgressCallback* progress, AssetResolver* resolver,
                        bool abortOnMissing) {
    if (findAssetFile(path, progress)) return true;
    if (resolver) {
        std::string found = expandAssetName(path);
        // The resolver writes its answer over the name, so it gets room to spare: 2048 characters,
        // or 3001 for a name of 3000. The added characters are zeros and end the string.
        found.resize(std::max<size_t>(2048, found.size() + 1));
        if (resolver->resolve(found.data(), int(found.size()), 0)) {
            // Goes through c_str to cut the answer at its first zero and drop the padding.
            path = found.c_str();
            return true;
        }
    }
    // Without a progress object there is nobody to tell, and the caller learns of the failure from
    // the result alone.
    if (abortOnMissing && progress) {
        progress->ErrorMsg("Missing asset \"%s\"; aborting render", path.c_str());
        progress->SetAbort(abortFailed);
    }
    return false;
}

} // namespace KUtils
