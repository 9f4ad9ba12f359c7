#pragma once

#include <kelo/context.h>

namespace KUtils {

// While a MovedContext lives, its context may be moved to another place: textures do not use their caches,
// and in the end the context is put back.
class MovedContext {
public:
    explicit MovedContext(KeloContext& ctx)
        : flags(ctx.rayFlags, ctx.rayFlags | rayNoResultCache | rayNoMappingCache),
          point(ctx.hitPoint),
          data(ctx.shadeData),
          instance(ctx.shadeInstance) {}

private:
    Temporarily<uint32_t> flags;
    Temporarily<TracePoint> point;
    Temporarily<KeloShadeData*> data;
    Temporarily<KeloShadeInstance*> instance;
};

} // namespace KUtils
