// Another material, with lines along its outline and its creases as in a drawing.

#include "plugins/common/materials/wrapping.h"
#include "plugins/common/textures/shade_cache.h"
#include "plugins/materials/mtl_toon/edge_probes.h"

#include <kelo/fragment.h>
#include <kelo/library.h>

using namespace KUtils;

namespace {

// A texture that takes the place of a value, unless its multiplier is 0.
template<class Interface> struct Replacement {
    explicit operator bool() const { return texture && mult != 0; }
    Interface* texture = nullptr;
    float mult = 1;
};

// The map's sample is held to 0 to 1 before the multiplier goes on, so the multiplier alone can
// take the answer past 1: a sample of 3 with a multiplier of 2 gives 2, not 6. The plain value
// plays no part as soon as the map is in force.
float toonTexValue(const Replacement<TextureFloatInterface>& map, KeloContext& ctx, float plain) {
    return map ? map.mult * saturated(map.texture->getTexFloat(ctx)) : plain;
}

// MtlToon draws its lines when this sampler comes back: only then is the point shaded.
struct ToonSampler : BSDFSampler {
    // Both questions go straight to the base sampler, so light is gathered as for the base
    // material alone. The ink is added only in finish().
    BRDFSampler* getBRDF(int side) override { return base->getBRDF(side); }
    KeloVolume* getVolume(KeloContext& ctx) override { return base->getVolume(ctx); }
    BSDFSampler* base = nullptr;
};

// Wraps the sampler of the base material in a ToonSampler and lays ink over the finished result
// when that sampler is given back. Whether a point lies on a line is found by EdgeProbes and
// remembered in `edges`.
class MtlToon : public WithSamplers<WithInterfaces<NumberedMaterial, ToonMaterialInterface>, ToonSampler> {
public:
    using WithSamplers::WithSamplers;

    void describe(Parameters& table) {
        table.add("base_mtl", base.plugin, MaterialInterface::ID,
                  "The material that should have toon lines added to it");
        // The corners of the probes' square lie at width / sqrt 2 from the point: 10 / 1.414 =
        // 7.07 pixels straight across. Its slanted sides are nearer by the same factor, 7.07 /
        // 1.414 = 5 pixels.
        table.add("lineWidth", lineWidth, 1,
                  "The width of the lines; at 10 they are 7 pixels wide, and 5 where they run aslant");
        table.add("lineWidthTex", widthMap.texture, noDefault,
                  "A texture that multiplies the width of the lines (0 to 1)");
        table.add("lineWidthTexMult", widthMap.mult, 1, "Multiplies lineWidthTex; 0 turns it off");
        table.add("opacity", opacity, 1, "The opacity of the lines (0 to 1)");
        table.add("opacityTex", opacityMap.texture, noDefault,
                  "A float texture that if present will override the opacity parameter (0 to 1)");
        table.add("opacityTexMult", opacityMap.mult, 1, "Multiplies opacityTex; 0 turns it off");
        table.add("distort", distort, 0, "How far the lines are shifted, in pixels");
        table.add("distortTex", distortMap.texture, noDefault,
                  "A texture whose slopes shift the lines, in place of distort");
        table.add("distortTexMult", distortMap.mult, 1,
                  "Multiplies the shift by distortTex, which shows from some thousands on");
        table.add("lineColor", lineColor, Color(), "The color of the lines");
        table.add("lineColorTex", colorMap.texture, noDefault,
                  "A texture that if present will override the lineColor parameter");
        table.add("lineColorTexMult", colorMap.mult, 1, "Multiplies lineColorTex; 0 turns it off");
        table.add("zThreshold", limits.zThreshold, 0.01f,
                  "How steep a step within an object must be to get a line (0 to 1)");
        table.add("traceBias", limits.traceBias, 0.01f,
                  "How far from the camera the search for lines begins, in scene units");
        table.add("normalThreshold", limits.normalThreshold, 0.01f,
                  "A fold gets a line where the cosine of its angle is below this (-1 to 1)");
        table.add("doSecondary", doSecondary, true, "true to draw lines in reflections and refractions too");
        table.add("divideByDist", divideByDist, false,
                  "true for lines that get thinner with distance; lineWidth is then ignored");
        table.add("doSilhouetteMult", doSilhouetteMult, false,
                  "true to multiply the width of outlines by silhouetteMult");
        table.add("silhouetteMult", silhouetteMult, 1.5f,
                  "How much wider outlines are than the lines within an object");
        table.add("compensateExposure", compensates, false, "Compensate for Kelo physical camera exposure");
    }

    void frameBegin(KeloRenderer* renderer) override {
        NumberedMaterial::frameBegin(renderer);
        base.frameBegin();
        edges.begin(renderer->getSequenceData()->numThreads);
    }

    // The tag is left in the context that asks, which for meetsToon() is a probe. It is set only
    // where there is a base to shade, so a toon material without one does not claim a line from
    // the object behind it.
    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        if (base.bsdf) ctx.toonTag = toonTag;
        return wrap(ctx, base.newBSDF(ctx, flags));
    }
    bool blocksAllLight() override { return base.blocksAllLight(); }

    void applyToon(KeloContext& ctx) override {
        // The cheap test of the ray comes first, because isEdge() may send up to eight probes,
        // each of which can pass several surfaces.
        if (!canTest(ctx) || !isEdge(ctx)) return;
        const float cover = toonTexValue(opacityMap, ctx, opacity);
        Color ink = colorMap ? colorMap.texture->getTexColor(ctx).color * colorMap.mult : lineColor;
        if (compensates) ink = compensateExposure(ctx, ink);
        ctx.result.transparency = Color(1 - cover);
        // With a cover of 0.25 the colour becomes three quarters shading and one quarter ink, and
        // the backdrop below keeps 0.75 of itself.
        ctx.result.color = mix(ctx.result.color, ink, cover);
        ctx.result.backdrop *= 1 - cover;
        Fragment* const fragment = ctx.result.fragment;
        if (!fragment) return;
        // This hands on the colour with the ink already in it, so it has to follow the mix above.
        fragment->setValue(channelAtmosphere, &ctx.result.color);
        // Mattes keep the background apart from the colour.
        if (auto* background = static_cast<Color*>(fragment->getValuePtr(channelBackgroundColor)))
            *background *= 1 - cover;
    }

private:
    std::vector<SubMaterial> getParts() const override { return {base}; }
    // The sampler that newBSDF() took from the base is given back here, after the lines are drawn,
    // so that each one taken is also returned.
    void finish(KeloContext& ctx, ToonSampler& sampler) override {
        applyToon(ctx);
        giveBack(ctx, sampler.base);
    }

    // Leaving out shadow and GI rays also keeps probes from breeding: isUnseen() marks its probe
    // with rayGI and meetsToon() with rayShadow, so a toon material that a probe meets sends no
    // probes of its own.
    bool canTest(const KeloContext& ctx) const {
        return ctx.hasHit() && !ctx.isOnDiffusePath() && !(ctx.rayFlags & (rayShadow | rayGI | rayPhoton)) &&
               (doSecondary || ctx.depth == 0);
    }

    bool isEdge(KeloContext& ctx) {
        if (const bool* known = edges.find(ctx)) return *known;
        // With divideByDist an image 1000 pixels wide gives 0.5 * 1000 / 50 = 10 pixels at a
        // distance of 50, and 5 pixels at 100.
        const float pixels =
            divideByDist ? float(0.5 * ctx.renderer->getFrameData()->imgWidth / ctx.camDistance) : lineWidth;
        const float width = toonTexValue(widthMap, ctx, 1) * pixels;
        const EdgeProbes probes(ctx, limits, getShift(ctx, ctx.dPdx, &KeloContext::imageX),
                                getShift(ctx, ctx.dPdy, &KeloContext::imageY));
        // A camera distance of 0 makes the width infinite, or not a number if the map is 0 there,
        // and no probe could be aimed with it; such a point gets no line. Creases are searched
        // only if no outline was found, and silhouetteMult does not touch their width.
        const bool edge = std::isfinite(width) &&
                          (probes.probeSilhouette(doSilhouetteMult ? width * silhouetteMult : width) ||
                           probes.probeCrease(width));
        // A negative answer is stored as well, since most of the cost lies in probes that find
        // nothing.
        edges.store(ctx, edge);
        return edge;
    }

    // How far lines are shifted along one axis of the image: by the slope of a texture there, or everywhere
    // alike.
    float getShift(KeloContext& ctx, const Vector& pixel, double ContextFields::*axis) const {
        // This asks for the texture and not for the multiplier: a texture whose multiplier is 0
        // gives a shift of 0, and does not bring `distort` back.
        if (!distortMap.texture) return distort;
        // The texture is read through a copy of the context, moved along one axis in the image and
        // in space alike, so that ctx itself stays where it is. The copy is released before the
        // value is returned.
        auto valueAt = [&](float step) {
            KeloContext* beside = ctx.newSameContext();
            beside->*axis += step;
            beside->hitPoint = ctx.hitPoint + pixel * float(step / ctx.camDistance);
            const float value = distortMap.texture->getTexFloat(*beside);
            beside->release();
            return value;
        };
        // The two samples lie 0.2 pixels apart. A texture that rises by 0.1 per pixel differs by
        // 0.02 between them, and with a multiplier of 5000 the shift is 0.02 * 5000 * 0.05 = 5
        // pixels.
        return distortMap ? (valueAt(0.1f) - valueAt(-0.1f)) * distortMap.mult * 0.05f : 0;
    }

    SubMaterial base;
    float lineWidth, opacity, distort, silhouetteMult;
    Color lineColor;
    Replacement<TextureFloatInterface> widthMap, opacityMap, distortMap;
    Replacement<TextureInterface> colorMap;
    EdgeLimits limits;
    bool doSecondary, divideByDist, doSilhouetteMult, compensates;
    ShadeCache<bool, rayNoResultCache> edges;
};

KeloPluginDesc& mtlToon() {
    static PluginType<MtlToon> type("MtlToon", 0x2EC119D6F1, {MaterialInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("MtlToon", "A material that applies toon shading to another scene material", mtlToon)
