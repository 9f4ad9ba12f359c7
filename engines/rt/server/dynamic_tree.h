/*
 * Gives callers an empty tree, owned by them, behind its interface.
 */
#pragma once

#include "engines/common/gpu_scene.h"

namespace KUtils {

std::unique_ptr<OCLBVHTree> newDynamicTree();

} // namespace KUtils
