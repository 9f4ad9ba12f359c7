/*
 * Shades objects that stand before the background and adds the background behind them. Each
 * objectAdded call raises a count, and the call that reaches the expected number builds the
 * accelerators of a separate ray server. From then until reset, shadeEnvironment can send a ray
 * through that server, where SeeThrough gathers the hits until too little shows behind them. The
 * environment color is then added, weighted by the transparency that is left. reset frees the
 * server's memory and starts the count again, so the objects have to be added anew for each frame.
 */
#include "plugins/settings/environment_geometry.h"

#include <kelo/fragment.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <atomic>

namespace KUtils {

namespace {

// Shades a ray's hits one after the other, for as long as something shows behind them.
class SeeThrough : public IntersectCallback {
public:
    // Starting out transparent lets the first hit count in full, and a ray without hits leave the
    // background as it is.
    SeeThrough(KeloContext& ctx, const KeloParams::OptionsParams& options) : ctx(ctx), options(options) {
        total.setTransparent();
    }

    // Returns true to go on to the next hit and false to end the ray; a null hit ends it too.
    bool onHit(RayQuery& ray, GenericPrimitive* hit, int) override {
        if (!hit) return false;
        const IntersectionData data = getIntersectionData(ray, *hit);
        ctx.setRayResult(hitSurface, &data);
        ctx.renderer->shadeRayResult(ctx);
        total.composite(ctx.result);
        ctx.transpDepth++;
        // The larger of the two decides, so the ray ends only when both have sunk to the cutoff.
        const float shown = std::max(total.transparency.intensity(), total.alphaTransparency.intensity());
        return ctx.canContinue() && shown > options.mtl_transpCutoff;
    }

    ShadeResult total;

private:
    KeloContext& ctx;
    const KeloParams::OptionsParams& options;
};

class EnvironmentGeometry : public SequenceDataEnvironmentGeometry {
public:
    EnvironmentGeometry(int objectCount, KeloSequenceData& sequence)
        : sequence(sequence), objectCount(objectCount) {
        server->setParams({.maxDepth = 60});
    }
    PluginBase* getPlugin() override { return nullptr; }

    RayServerInterface2* getRayServer() override { return server.get(); }
    void objectAdded() override {
        // The atomic increment gives each caller a different number, so exactly one thread sees
        // objectCount and builds. With three objects that is the third call, whichever thread
        // makes it.
        if (++added == objectCount)
            server->buildAccelerators(sequence.numThreads, sequence.resourceManager, nullptr,
                                      sequence.threadManager);
    }
    void reset() override {
        // Otherwise the next frame would count on past objectCount, never equal it, and build no
        // accelerators.
        added = 0;
        server->freeMem();
    }

    void shadeEnvironment(KeloContext& ctx) override {
        // at 1 the shutter is closed, and moving geometry isn't there
        constexpr float beforeOne = 0x1.fffffep-1f;
        // The hits are shaded in a context of their own, which leaves the ray of `ctx` untouched;
        // it has to be released after its last use below.
        KeloContext* seen = ctx.newSameContext();
        seen->rayFlags &= ~rayEnvironment; // a matte among the objects shows the sky alone
        SeeThrough through(*seen, sequence.options);
        RayQuery ray;
        ray.set(&ctx.rayOrigin.x, &ctx.traceVector.x, 1e-6, unlimited, std::min(float(ctx.time), beforeOne));
        ray.context = seen;
        server->intersect(ray, ctx.threadIndex, &through, 0);

        Color color = through.total.color;
        // Clears the last surface that was hit, so that the environment is looked up as for a ray
        // that met nothing.
        seen->setRayResult(hitNothing, nullptr);
        // If the objects let 0.25 through and the environment is 0.8, this adds 0.2.
        if (auto* background = queryInterface<SequenceDataBgMap>(&sequence))
            color += background->getEnvironmentColor(*seen) * through.total.transparency;
        seen->release();
        ctx.result.set(color, Color::white(), Color(), Color::white());
        // Rays of indirect light are left out, as the channel is for the background seen in the
        // image.
        if (ctx.result.fragment && !(ctx.rayFlags & rayGI))
            ctx.result.fragment->setValue(channelBackground, &color);
    }

private:
    // The server comes from a factory function and has to go back through its counterpart instead
    // of a plain delete.
    struct Delete {
        void operator()(DefaultRayServer* s) const { deleteDefaultRayServer(s); }
    };
    std::unique_ptr<DefaultRayServer, Delete> server{newDefaultRayServer()};
    // Only a reference, so the sequence has to outlive this object.
    KeloSequenceData& sequence;
    const int objectCount;
    std::atomic<int> added = 0; // geometry may compile on several threads
};

} // namespace

std::unique_ptr<SequenceDataEnvironmentGeometry> newEnvironmentGeometry(int objectCount,
                                                                        KeloSequenceData& sequence) {
    return std::make_unique<EnvironmentGeometry>(objectCount, sequence);
}

} // namespace KUtils
