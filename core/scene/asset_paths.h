#pragma once

class ProgressCallback;

namespace KUtils {

void forgetMissingAssets(ProgressCallback*); // checkAssetPath will tell this listener of them again

} // namespace KUtils
