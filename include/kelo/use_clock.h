#pragma once

// The clock of a resource manager's memory: by it the manager knows which resources have long been unused.

#include "kelo/resource.h"

#include <atomic>

namespace KUtils {

// What touchParent stamps resources with. It stands still for long: whoever has touched a resource need not
// do so again before it moves.
KELO_API const std::atomic<int64_t>& getUseClock(const ResourceManager&);

} // namespace KUtils
