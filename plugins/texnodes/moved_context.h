#pragma once

#include <kelo/context.h>

namespace KUtils {

// For as long as it lives the context may be put at another place, where the textures' caches know nothing of
// it.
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
