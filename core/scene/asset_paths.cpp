// Finds the files that scenes name, and says once of each that it is missing.

#include "bitmaps/manager/asset_search.h"
#include "sdk/progress/abort.h"
#include "sdk/progress/progress_callback.h"
#include "sdk/text/format.h"

#include <kelo/core.h>

#include <mutex>
#include <set>

namespace KUtils {

namespace {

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
    std::string found(inout, size_t(boundedLength(inout, size)));
    if (findAssetFile(found, progress) && found.size() < size_t(size)) {
        copyString(inout, found.c_str(), size);
        return true;
    }
    if (progress && abortOnMissing) {
        progress->ErrorMsg("Missing asset \"%s\"; aborting render\n", inout);
        progress->SetAbort(abortFailed);
    } else if (progress && isFirstMention(inout)) {
        progress->WarningMsg("Missing asset \"%s\"\n", inout);
    }
    return false;
}

} // namespace KUtils
