#pragma once

#include <kelo/context.h>

namespace KUtils {

// For as long as it lives the context may be put at another place, where the textures' caches know nothing of
// it.
class MovedContext {
public:
    explicit MovedContext(KeloContext& ctx)
        : ctx(ctx),
          flags(ctx.rayFlags),
          point(ctx.hitPoint),
          data(ctx.shadeData),
          instance(ctx.shadeInstance) {
        ctx.rayFlags |= rayNoResultCache | rayNoMappingCache;
    }
    MovedContext(const MovedContext&) = delete;
    ~MovedContext() {
        ctx.rayFlags = flags;
        ctx.hitPoint = point;
        ctx.shadeData = data;
        ctx.shadeInstance = instance;
    }

private:
    KeloContext& ctx;
    uint32_t flags;
    TracePoint point;
    KeloShadeData* data;
    KeloShadeInstance* instance;
};

} // namespace KUtils
