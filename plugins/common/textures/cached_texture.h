/*
 * Keeps the colour computed at a shading point, so that several materials or slots asking there
 * share one computation. The cache is sized for the threads when a render begins, emptied at every
 * frame and released at the end.
 */
#pragma once

#include "plugins/common/textures/shade_cache.h"
#include "plugins/common/textures/texture.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

// A plain colour texture that is computed once for all who ask at a shading point.
class KeloCachedTexture : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    // A derived class that overrides this or frameBegin has to call it, or the cache isn't set up.
    void renderBegin(KeloRenderer* renderer) override {
        cache.begin(renderer->getSequenceData()->numThreads);
    }
    void renderEnd(KeloRenderer*) override { cache.end(); }
    void frameBegin(KeloRenderer* renderer) override {
        KeloTexture::frameBegin(renderer);
        cache.clear();
    }

    AColor getTexColor(KeloContext& ctx) override {
        if (const AColor* known = cache.find(ctx)) return *known;
        const AColor color = computeColor(ctx);
        cache.store(ctx, color);
        return color;
    }

protected:
    // Runs on a miss only, so the result may depend on nothing but the shading point and the
    // frame.
    virtual AColor computeColor(KeloContext&) = 0;

private:
    ShadeCache<AColor, rayNoResultCache> cache;
};

} // namespace KUtils
