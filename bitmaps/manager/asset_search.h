#pragma once

#include <string>

namespace KUtils {

class AssetResolver;
class ProgressCallback;

// Where the file is: at its place, or by its name in one of the folders of KELO_ASSETS_PATH. References to
// environment variables are replaced in any case.
bool findAssetFile(std::string& path, ProgressCallback*);

// Goes on to ask the resolver. Says what is missing when that ends the render.
bool reportMissingAsset(std::string& path, ProgressCallback*, AssetResolver*, bool abortOnMissing);

} // namespace KUtils
