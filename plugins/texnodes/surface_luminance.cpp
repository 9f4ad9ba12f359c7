// How brightly a point is lit, as a white matt surface would show it.

#include "plugins/common/materials/diffuse_rays.h"
#include "plugins/common/textures/common_texture.h"
#include "plugins/common/textures/range.h"
#include "plugins/common/textures/texture.h"

#include <kelo/library.h>
#include <kelo/light_manager.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/white_brdf.h>

using namespace KUtils;

namespace {

// While a Measurement lives, no light goes into the pixel's channels, and textures that lights or shadows ask
// for start no measurement of their own.
class Measurement {
public:
    // Measurements must not be nested, because the end of the inner one would clear the flag while
    // the outer one still runs. getTexFloat tests the flag before it makes one.
    explicit Measurement(KeloContext& ctx) : colorAlone(ctx.result.fragment, nullptr) { underWay = true; }
    ~Measurement() { underWay = false; }

    // Each thread has its own flag, so a measurement on one does not turn the texture black on
    // another.
    static inline thread_local bool underWay = false;

private:
    Temporarily<Fragment*> colorAlone;
};

// Direct light comes from the light manager, and diffuse light from the GI or from rays sent here.
// Both are summed as colours and turned into one number at the end.
class TexSurfaceLuminance : public KeloTextureFloat {
public:
    using KeloTextureFloat::KeloTextureFloat;

    void describe(Parameters& table) {
        table.add("luminance_mode", mode, directLight,
                  "0: no luminance, 1: direct light, 2: diffuse light, 3: direct+diffuse light");
        table.add("samples", samples, 0, "Samples for diffuse lighting");
        table.add("contribute_to_gi", contributesToGI, false,
                  "If true, the direct light will contribute to the GI calculations. This have visual effect "
                  "only if the texture is used for diffuse calculation.");
        table.addOutput("luminance", *this, "The brightness of the light on the surface");
    }

    void renderBegin(KeloRenderer* renderer) override {
        sequence = renderer->getSequenceData();
        // Taken once for a render and then handed to the sampling service with each gathering.
        samplingId = sequence->samplingService->newSequenceID();
    }

    float getTexFloat(KeloContext& ctx) override {
        // Displacement reads this texture while the surface is being made. A ray sent now would wait for that
        // surface for ever.
        if (ctx.rayFlags & rayEvaluation) return 0;
        // Rays that collect indirect light read 0 unless contributesToGI is set, and even then
        // they get direct light only, since gathers stays false for them. Otherwise each diffuse
        // ray could start a further round of diffuse rays.
        const bool forGI = ctx.rayFlags & (rayGI | rayPhoton | rayPrepass) || ctx.isOnDiffusePath();
        if ((forGI && !contributesToGI) || Measurement::underWay) return 0;
        const Measurement measurement(ctx);
        const bool gathers = mode & diffuseLight && !forGI;
        Color light;
        if (mode & directLight) {
            WhiteBRDF white;
            // If diffuse rays follow, they can hit the lights as well. The BRDF is told so, so
            // that a light's contribution is split between the two ways and not counted twice.
            white.sharesWithDiffuseRays = gathers && sequence->globalLightManager->isGatheringPoint(ctx);
            light = sequence->globalLightManager->evalLight(ctx, white);
        }
        if (gathers) light += sequence->gi.on ? ctx.evalDiffuse() : gather(ctx);
        return luminance(light);
    }
    // Light has no upper limit that could be known here.
    void getTexFloatBounds(float& min, float& max) override { Range<float>::unbounded().get(min, max); }

private:
    enum Mode : int { directLight = 1, diffuseLight = 2 };

    // The sampler sums what its rays bring, and the result is read from it after sampling. The
    // mean that the service fills in is not used. The child context has to stay alive until the
    // sampling is done and is then given back.
    Color gather(KeloContext& ctx) const {
        DiffuseReflectionSampler rays;
        rays.init(ctx.normal, Color::white(), ctx.geomNormal);
        KeloContext* child = ctx.newSpawnContext(Color::white(), spawnDiffuse, ctx.normal);
        child->lobe = lobeIndirect;
        Color mean;
        sequence->samplingService->sample(mean, &rays, ctx, *child, samples, samplingId);
        child->release();
        return rays.getColor();
    }

    int mode, samples;
    bool contributesToGI;
    const KeloSequenceData* sequence = nullptr;
    int samplingId = 0;
};

} // namespace

KeloPluginDesc& texSurfaceLuminance() {
    static PluginType<TexSurfaceLuminance> type("TexSurfaceLuminance", 0x77DF49B5,
                                                {TextureFloatInterface::ID});
    return type;
}
