#pragma once

#include <functional>
#include <string>
#include <vector>

namespace KUtils {

// The only folders from which files may be read while a stranger's scene renders. An empty list allows all.
void setReadableFolders(std::vector<std::string>);
bool mayReadAsset(const std::string& path);
std::string getFolderForCopies(); // the first readable folder: it receives copies of a stranger's files

// An AssetSource is asked for files that are found nowhere else. It takes the name that the scene gives, and
// returns the path of a copy, or an empty one. Any thread may call it.
using AssetSource = std::function<std::string(const std::string& name)>;
void setAssetSource(AssetSource);

class AssetResolver;
class ProgressCallback;

// Finds a file at its path, or by its name in one of the folders of KELO_ASSETS_PATH, or else asks the
// AssetSource. If no name fits exactly, letters may differ in case. path receives the place found.
bool findAssetFile(std::string& path, ProgressCallback*);

// Calls findAssetFile, and then asks the resolver. With abortOnMissing, a file that is not found ends the
// render with an error.
bool reportMissingAsset(std::string& path, ProgressCallback*, AssetResolver*, bool abortOnMissing);

} // namespace KUtils
