#include "core/params/names.h"

#include "bitmaps/manager/asset_search.h"
#include "platform/environment.h"
#include "platform/paths.h"

#include <kelo/core.h>
#include <sdk/files/path_lists.h>
#include <sdk/progress/progress_callback.h>
#include <sdk/text/format.h>

#include <filesystem>
#include <mutex>
#include <set>

namespace KUtils {

namespace {

namespace fs = std::filesystem;

bool isFile(const fs::path& path) {
    std::error_code error;
    return mayReadAsset(path) && fs::exists(path, error) && !fs::is_directory(path, error);
}

// The path as the disk spells it, or an empty one.
fs::path findIgnoringCase(const fs::path& path) {
    fs::path found = path.root_path();
    for (const fs::path& part : path.relative_path()) {
        std::error_code error;
        if (fs::exists(found / part, error)) {
            found /= part;
            continue;
        }
        const std::string wanted = part.string();
        const LessIgnoringCase less;
        fs::path match;
        for (fs::directory_iterator entry(found.empty() ? "." : found, error), end; !error && entry != end;
             entry.increment(error)) {
            const std::string name = entry->path().filename().string();
            if (!less(name, wanted) && !less(wanted, name)) match = name;
        }
        if (match.empty()) return {};
        found /= match;
    }
    return isFile(found) ? found : fs::path();
}

std::string findAsset(const std::string& path) {
    if (path.empty()) return {};
    std::vector<fs::path> candidates = {path};
    const std::string folders = platform::getEnvironment("KELO_ASSETS_PATH").value_or("");
    PathCollection list;
    for (const char* folder = list.first(folders.c_str()); folder; folder = list.next())
        candidates.push_back(fs::path(platform::nativePath(folder)) / platform::fileNameOf(path));
    for (const fs::path& candidate : candidates)
        if (isFile(candidate)) return candidate.string();
    for (const fs::path& candidate : candidates)
        if (fs::path found = findIgnoringCase(candidate); !found.empty()) return found.string();
    return {};
}

bool isFirstMention(const std::string& name) {
    static std::mutex mutex;
    static std::set<std::string> mentioned;
    std::lock_guard lock(mutex);
    return mentioned.insert(name).second;
}

} // namespace

void confineAssets(const std::vector<std::string>& folders) { setReadableFolders(folders); }

bool checkAssetPath(char* inout, int size, ProgressCallback* progress, bool abortOnMissing) {
    if (!inout || size <= 0) return false;
    const std::string found = findAsset(platform::nativePath({inout, size_t(boundedLength(inout, size))}));
    if (!found.empty() && found.size() < size_t(size)) {
        copyString(inout, found.c_str(), size);
        return true;
    }
    if (progress && areAssetsConfined()) { // the image would differ from the workstation's
        progress->ErrorMsg("Missing asset \"%s\"\n", inout);
        progress->SetAbort(1);
    } else if (progress) {
        if (isFirstMention(inout)) progress->WarningMsg("Missing asset \"%s\"\n", inout);
        if (abortOnMissing) progress->SetAbort(1);
    }
    return false;
}

} // namespace KUtils
