#pragma once

#include <functional>
#include <string>
#include <vector>

namespace KUtils {

// The only folders from which files may be read while a stranger's scene renders. An empty list allows all.
void setReadableFolders(std::vector<std::string>);
bool mayReadAsset(const std::string& path);
std::string getFolderForCopies(); // the first readable folder: it receives copies of a stranger's files

// An AssetSource knows which file a stranger's scene means. It takes the name that the scene gives and the
// path of this machine's file of that name, which may be empty. It returns that path or the one of a copy; an
// empty one where there is no such file. Any thread may call it.
using AssetSource = std::function<std::string(const std::string& name, const std::string& own)>;
void setAssetSource(AssetSource);

class AssetResolver;
class ProgressCallback;

// Finds a file at its path, or by its name in one of the folders of KELO_ASSETS_PATH. If no name fits
// exactly, letters may differ in case. An AssetSource has the last word. path receives the place found.
bool findAssetFile(std::string& path, ProgressCallback*);

// Calls findAssetFile, and then asks the resolver. With abortOnMissing, a file that is not found ends the
// render with an error.
bool reportMissingAsset(std::string& path, ProgressCallback*, AssetResolver*, bool abortOnMissing);

} // namespace KUtils
