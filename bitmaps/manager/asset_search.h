#pragma once

#include <string>

#include <vector>

namespace KUtils {

// Where files may be read while a stranger's scene renders. No folders: anywhere.
void setReadableFolders(std::vector<std::string>);
bool areAssetsConfined();
bool mayReadAsset(const std::string& path);

class AssetResolver;
class ProgressCallback;

// Where the file is: at its place, or by its name in one of the folders of KELO_ASSETS_PATH. If need be,
// letters may differ in case. References to environment variables are replaced also where there is no file.
bool findAssetFile(std::string& path, ProgressCallback*);

// Goes on to ask the resolver. Says what is missing when that ends the render.
bool reportMissingAsset(std::string& path, ProgressCallback*, AssetResolver*, bool abortOnMissing);

} // namespace KUtils
