// Finds the files that scenes name, and says of each once in a render that it is missing.

#include "core/scene/asset_paths.h"

#include "bitmaps/manager/asset_search.h"
#include "sdk/progress/abort.h"
#include "sdk/progress/progress_callback.h"
#include "sdk/text/format.h"

#include <kelo/core.h>

#include <mutex>
#include <set>

namespace KUtils {

namespace {

std::mutex mutex;                                              // guards mentioned
std::set<std::pair<ProgressCallback*, std::string>> mentioned; // each render has a listener of its own

bool isFirstMention(ProgressCallback* progress, const std::string& name) {
    std::lock_guard lock(mutex);
    return mentioned.emplace(progress, name).second;
}

} // namespace

void forgetMissingAssets(ProgressCallback* progress) {
    std::lock_guard lock(mutex);
    std::erase_if(mentioned, [=](const auto& mention) { return mention.first == progress; });
}

void confineAssets(const std::vector<std::string>& folders) { setReadableFolders(folders); }

bool checkAssetPath(char* inout, int size, ProgressCallback* progress, bool abortOnMissing) {
    if (!inout || size <= 0) return false;
    std::string found(inout, size_t(boundedLength(inout, size)));
    if (findAssetFile(found, progress) && found.size() < size_t(size)) {
        copyString(inout, found.c_str(), size);
        return true;
    }
    if (progress && abortOnMissing) {
        progress->ErrorMsg("Missing asset \"%s\"; aborting render\n", inout);
        progress->SetAbort(abortFailed);
    } else if (progress && isFirstMention(progress, inout)) {
        progress->WarningMsg("Missing asset \"%s\"\n", inout);
    }
    return false;
}

} // namespace KUtils
