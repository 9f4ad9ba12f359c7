/*
 * Shades a hit through the exclusion handler that the sequence data offers for the sending
 * context, and through the core shader when there is no handler or it does not exclude the object.
 */
#include "host/intersection_shader.h"

#include <kelo/context.h>
#include <kelo/environment.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

using namespace KUtils;

static ObjectExclusionInterface* findExclusion(KeloContext& ctx) {
    const KeloContext* sender = ctx.parent;
    // The handler is looked up for the sender, so a context without a parent has none.
    if (!sender || !ctx.objectKey || sender->rayFlags & rayNoResultCache) return nullptr;
    auto* host = queryInterface<ObjectExclusionHostInterface>(ctx.renderer->getSequenceData());
    return host ? host->findExclusion(*sender) : nullptr;
}

void OrlithIntersectionShader::shade(KeloContext& ctx) {
    ObjectExclusionInterface* handler = findExclusion(ctx);
    if (handler && handler->isExcluded(ctx, ctx.objectKey))
        handler->shadeShortCircuit(ctx, ctx.objectKey);
    else
        KeloIntersectionShader::shade(ctx);
}
